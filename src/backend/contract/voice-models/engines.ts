import type { SpeechPrecision } from '#common/records/speech-model.ts'
import type { PinnedFile } from './pinned-file.ts'

export const qwenEngines = ['qwen3-asr-0.6b', 'qwen3-asr-1.7b'] as const
export type QwenEngine = (typeof qwenEngines)[number]

/** What can turn speech into text. The names stand in stored settings. */
export const voiceEngines = ['whisper', ...qwenEngines, 'parakeet'] as const
export type VoiceEngineChoice = (typeof voiceEngines)[number]

export const qwenVariants = ['q4', 'q4f16'] as const
export type QwenVariant = (typeof qwenVariants)[number]

/** A revision of a recognizer whose files are pinned one by one. */
export interface PinnedRevision {
  /** 40 hexadecimal digits. */
  id: string
  /** What every variant needs. */
  shared: readonly PinnedFile[]
}

export interface QwenRevision extends PinnedRevision {
  variants: Readonly<
    Record<QwenVariant, Readonly<Record<'encoder' | 'decoderInit' | 'decoderStep' | 'weights', PinnedFile>>>
  >
  /** Published beside the model, and not needed to run it. */
  extra: readonly PinnedFile[]
}

/** A size of Whisper, which the model library fetches by its revision. */
export interface WhisperModel {
  size: 'tiny' | 'base' | 'small'
  modelId: string
  revision: string
  availableDtypes: readonly SpeechPrecision[]
  /** Of all files, for each precision that is known. */
  bytes: Readonly<Partial<Record<SpeechPrecision, number>>>
}
