/** A pinned file of a voice model. */
export interface VoiceModelFile {
  /** Relative to the pinned revision. */
  path: string
  /** The exact size. */
  bytes: number
  /** The content's SHA-256 in lower-case hexadecimal. Null while it isn't pinned: such a file must not be used. */
  sha256: string | null
}

/** In the order in which they are offered. The first letter is the accent, the second the gender. */
export const kokoroVoiceIds = [
  'af_heart',
  'af_alloy',
  'af_aoede',
  'af_bella',
  'af_jessica',
  'af_kore',
  'af_nicole',
  'af_nova',
  'af_river',
  'af_sarah',
  'af_sky',
  'am_adam',
  'am_echo',
  'am_eric',
  'am_fenrir',
  'am_liam',
  'am_michael',
  'am_onyx',
  'am_puck',
  'am_santa',
  'bf_alice',
  'bf_emma',
  'bf_isabella',
  'bf_lily',
  'bm_daniel',
  'bm_fable',
  'bm_george',
  'bm_lewis',
] as const

export type KokoroVoiceId = (typeof kokoroVoiceIds)[number]

/** Digests by path, taken from files of the pinned revision. They change together with `revision`. */
const digests: Readonly<Record<string, string>> = {}

const pinnedFile = (path: string, bytes: number): VoiceModelFile => ({ path, bytes, sha256: digests[path] ?? null })

/** 510 style vectors of 256 single-precision floats. */
const voiceBytes = 510 * 256 * 4

/** The text-to-speech model that read-aloud downloads and runs in the pages. */
export const VoiceModelCatalog = {
  /** Where the files come from on the public model hub. */
  repo: 'onnx-community/Kokoro-82M-v1.0-ONNX',
  /** Where our file host serves the pinned copies. */
  prefix: 'voice-models/kokoro-82m',
  revision: '1939ad2a8e416c0acfeecc08a694d14ef25f2231',
  license: 'Apache-2.0',
  models: {
    fp16: pinnedFile('onnx/model_fp16.onnx', 163_234_740),
    fp32: pinnedFile('onnx/model.onnx', 325_532_232),
  },
  voices: Object.fromEntries(kokoroVoiceIds.map((id) => [id, pinnedFile(`voices/${id}.bin`, voiceBytes)])) as Readonly<
    Record<KokoroVoiceId, VoiceModelFile>
  >,
} as const
