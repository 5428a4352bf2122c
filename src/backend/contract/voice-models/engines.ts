import type { SpeechPrecision } from '#common/records/speech-model.ts'
import type { PinnedFile } from './pinned-file.ts'

export const qwenEngines = ['qwen3-asr-0.6b', 'qwen3-asr-1.7b'] as const
export type QwenEngine = (typeof qwenEngines)[number]

/** The engines that turn speech into text. Their names are stored in settings. */
export const voiceEngines = ['whisper', ...qwenEngines, 'parakeet'] as const
export type VoiceEngineChoice = (typeof voiceEngines)[number]

export const qwenVariants = ['q4', 'q4f16'] as const
export type QwenVariant = (typeof qwenVariants)[number]

/** A revision of a recognizer whose files are pinned one by one. */
export interface PinnedRevision {
  /** The revision's id, which has 40 hexadecimal digits. */
  id: string
  /** The files that every variant needs. */
  shared: readonly PinnedFile[]
}

export interface QwenRevision extends PinnedRevision {
  variants: Readonly<
    Record<QwenVariant, Readonly<Record<'encoder' | 'decoderInit' | 'decoderStep' | 'weights', PinnedFile>>>
  >
  /** Files that are published beside the model, and not needed to run it. */
  extra: readonly PinnedFile[]
}

/** A size of Whisper. The model library fetches it by its revision. */
export interface WhisperModel {
  size: 'tiny' | 'base' | 'small'
  modelId: string
  revision: string
  availableDtypes: readonly SpeechPrecision[]
  /** The size of all files together, for each precision for which it is known. */
  bytes: Readonly<Partial<Record<SpeechPrecision, number>>>
}
