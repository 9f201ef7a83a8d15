import { randomFrom } from "../../test/fixtures/random";

const TOPICS = 400;

/**
 * Imitates a model's vectors: they share a common bias, texts on one topic are close together, and a few
 * directions carry most of the information. The same text always gets the same vector.
 */
export function madeUpVectors(dimensions: number): (text: string) => number[] {
  const weight = Array.from({ length: dimensions }, (_, i) => 1 / Math.sqrt(1 + i / 60));
  const scattered = (random: () => number, strength: number) =>
    weight.map((size) => size * strength * (random() + random() + random() + random() - 2));
  const random = randomFrom(1);
  const common = scattered(random, 1.5);
  const topics = Array.from({ length: TOPICS }, () => scattered(random, 1));
  return (text) => {
    const own = randomFrom(hashOf(text));
    const topic = topics[Math.floor(own() * TOPICS)]!;
    const detail = scattered(own, 0.8);
    return spread(common.map((value, i) => value + topic[i]! + detail[i]!));
  };
}

function hashOf(text: string): number {
  let hash = 2166136261;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return hash;
}

/** Applies the same rotation (Hadamard) to every vector, so that no component matters more than another. */
function spread(vector: number[]): number[] {
  for (let start = 0; start < vector.length; start += 256) {
    for (let half = 1; half < 256; half *= 2) {
      for (let i = 0; i < 256; i++) {
        if (i & half) continue;
        const [a, b] = [vector[start + i]!, vector[start + i + half]!];
        vector[start + i] = a + b;
        vector[start + i + half] = a - b;
      }
    }
  }
  return vector;
}
