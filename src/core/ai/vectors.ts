/** Vectors that represent the meaning of texts, as bytes and as the signs of their numbers. */

/** Packs a vector as 32-bit floats, little-endian as on all current computers. */
export const packVector = (vector: readonly number[]): Uint8Array =>
  new Uint8Array(Float32Array.from(vector).buffer);

/** Makes a copy, since the bytes may not be aligned for 32-bit floats. */
export const unpackVector = (bytes: Uint8Array): Float32Array =>
  new Float32Array(bytes.buffer.slice(bytes.byteOffset, bytes.byteOffset + (bytes.byteLength & ~3)));

/** One bit per number: whether it is above zero. */
export function signsOf(vector: ArrayLike<number>): Uint8Array {
  const signs = new Uint8Array(Math.ceil(vector.length / 8));
  for (let i = 0; i < vector.length; i++) if (vector[i]! > 0) signs[i >> 3]! |= 1 << (i & 7);
  return signs;
}

/** A rough similarity score, used to choose which of a great many vectors to compare exactly. */
export function createSignScorer(vector: ArrayLike<number>): (signs: Uint8Array) => number {
  const length = Math.ceil(vector.length / 8);
  // Precomputes the score of each byte of signs for each of its possible values.
  const sums = new Float32Array(length * 256);
  for (let at = 0; at < length; at++) {
    for (let byte = 0; byte < 256; byte++) {
      for (let bit = 0; bit < 8; bit++) {
        const value = vector[at * 8 + bit] ?? 0;
        sums[at * 256 + byte]! += byte & (1 << bit) ? value : -value;
      }
    }
  }
  return (signs) => {
    let score = 0;
    const end = Math.min(length, signs.length);
    for (let at = 0; at < end; at++) score += sums[at * 256 + signs[at]!]!;
    return score;
  };
}

/** From -1 to 1; 0 when one of them has no direction. */
export function cosine(a: ArrayLike<number>, b: ArrayLike<number>): number {
  let [product, normA, normB] = [0, 0, 0];
  for (let i = 0; i < Math.min(a.length, b.length); i++) {
    product += a[i]! * b[i]!;
    normA += a[i]! ** 2;
    normB += b[i]! ** 2;
  }
  return normA && normB ? product / Math.sqrt(normA * normB) : 0;
}
