/** The models that can be downloaded. What they are for is decided in `modelChoice.ts`. */

interface ModelFile {
  /** Also the name of the installed file. */
  file: string;
  sizeBytes: number;
  sha256: string;
  quant: string;
}

export interface LocalModelSpec extends ModelFile {
  /** Identifies the model in settings and requests. */
  id: string;
  kind: "chat" | "embed";
  name: string;
  /** The file's repository on the model host. */
  repo: string;
  ramGb: number;
  params: string;
  license: string;
  licenseUrl: string;
  licenseNote?: string;
  recommended?: boolean;
  small?: boolean;
  /** From an earlier version of the program: listed only while it is installed or downloading. */
  legacy?: boolean;
  /** The prefixes that the model expects before a document and before a search query. */
  prefixes?: { document: string; query: string };
}

export const MODEL_HOST = "https://huggingface.co";
const licenseUrlOf = (model: string) => `${MODEL_HOST}/${model}/blob/main/LICENSE`;

export const DEFAULT_CHAT_MODEL = "qwen3-4b-instruct";
export const SMALL_CHAT_MODEL = "lfm2-1.2b";
export const LEGACY_SMALL_MODEL = "qwen2.5-1.5b-instruct";
export const EMBED_MODEL = "nomic-embed-text-v1.5";

/** `arm64` is an alternative file that runs faster on those processors. */
const CATALOG: (LocalModelSpec & { arm64?: ModelFile })[] = [
  {
    id: DEFAULT_CHAT_MODEL,
    kind: "chat",
    name: "Qwen3 4B Instruct (2507)",
    repo: "unsloth/Qwen3-4B-Instruct-2507-GGUF",
    file: "Qwen3-4B-Instruct-2507-Q4_K_M.gguf",
    sizeBytes: 2_497_281_120,
    sha256: "3605803b982cb64aead44f6c1b2ae36e3acdb41d8e46c8a94c6533bc4c67e597",
    quant: "Q4_K_M",
    arm64: {
      file: "Qwen3-4B-Instruct-2507-Q4_0.gguf",
      sizeBytes: 2_375_773_280,
      sha256: "e0ba675d86ab277c61701c6793659b2ae801d95e3be791464c321e6fbf613be2",
      quant: "Q4_0",
    },
    ramGb: 4,
    params: "4B",
    license: "Apache-2.0",
    licenseUrl: licenseUrlOf("Qwen/Qwen3-4B-Instruct-2507"),
    recommended: true,
  },
  {
    id: SMALL_CHAT_MODEL,
    kind: "chat",
    name: "LFM2 1.2B",
    repo: "LiquidAI/LFM2-1.2B-GGUF",
    file: "LFM2-1.2B-Q4_0.gguf",
    sizeBytes: 695_749_568,
    sha256: "2cd9650c6ca71dca428cccb552b65ebc027f6c86c48e530a9d414fd67b33530b",
    quant: "Q4_0",
    ramGb: 2,
    params: "1.2B",
    license: "LFM Open License v1.0",
    licenseUrl: licenseUrlOf("LiquidAI/LFM2-1.2B"),
    licenseNote:
      "Free for commercial use by organisations with under US$10 million annual revenue; larger organisations need a licence from Liquid AI.",
    small: true,
  },
  {
    id: LEGACY_SMALL_MODEL,
    kind: "chat",
    name: "Qwen2.5 1.5B Instruct",
    repo: "Qwen/Qwen2.5-1.5B-Instruct-GGUF",
    file: "qwen2.5-1.5b-instruct-q4_k_m.gguf",
    sizeBytes: 1_117_320_736,
    sha256: "6a1a2eb6d15622bf3c96857206351ba97e1af16c30d7a74ee38970e434e9407e",
    quant: "Q4_K_M",
    ramGb: 2,
    params: "1.5B",
    license: "Apache-2.0",
    licenseUrl: licenseUrlOf("Qwen/Qwen2.5-1.5B-Instruct"),
    legacy: true,
  },
  {
    id: EMBED_MODEL,
    kind: "embed",
    name: "Nomic Embed Text v1.5",
    repo: "nomic-ai/nomic-embed-text-v1.5-GGUF",
    file: "nomic-embed-text-v1.5.Q8_0.gguf",
    sizeBytes: 146_146_432,
    sha256: "3e24342164b3d94991ba9692fdc0dd08e3fd7362e0aacc396a9a5c54a544c3b7",
    quant: "Q8_0",
    ramGb: 1,
    params: "137M",
    license: "Apache-2.0",
    licenseUrl: licenseUrlOf("nomic-ai/nomic-embed-text-v1.5"),
    recommended: true,
    prefixes: { document: "search_document: ", query: "search_query: " },
  },
];

/** The catalogue for one processor architecture. */
export const modelsFor = (arch: string): LocalModelSpec[] =>
  CATALOG.map(({ arm64, ...model }) => (arch === "arm64" ? { ...model, ...arm64 } : model));
