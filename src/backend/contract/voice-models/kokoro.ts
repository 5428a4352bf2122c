import { pinnedFile, type PinnedFile } from './pinned-file.ts'

/**
 * The voices in the order in which they are offered. The first letter of an id is the accent, the second is the gender.
 */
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

/** The text-to-speech model that read-aloud downloads and runs in the pages. */
export const VoiceModelCatalog = {
  /** The model's place on the public model hub. */
  repo: 'onnx-community/Kokoro-82M-v1.0-ONNX',
  /** The folder of the pinned copies on our file host. */
  prefix: 'voice-models/kokoro-82m',
  revision: '1939ad2a8e416c0acfeecc08a694d14ef25f2231',
  license: 'Apache-2.0',
  models: {
    fp16: pinnedFile('kokoro', 'onnx/model_fp16.onnx'),
    fp32: pinnedFile('kokoro', 'onnx/model.onnx'),
  },
  /** The file that says which sounds the model knows, and by which numbers. */
  tokenizer: pinnedFile('kokoro', 'tokenizer.json'),
  voices: Object.fromEntries(kokoroVoiceIds.map((id) => [id, pinnedFile('kokoro', `voices/${id}.bin`)])) as Readonly<
    Record<KokoroVoiceId, PinnedFile>
  >,
} as const
