import type { SpeechBackend } from '#common/records/speech-model.ts'
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import type { DownloadFailure } from '#ui/voice/models/download-files.ts'
import type { Samples } from '#ui/voice/workers/messages.ts'

export interface SpokenText {
  /** Empty when nobody spoke. */
  text: string
  language?: string
  backend: SpeechBackend
  elapsedMs: number
}

/** Work that is under way in a worker. `cancel` makes `result` fail with a `VoiceCancelledError`. */
export interface VoiceRequest<Result> {
  requestId: string
  result: Promise<Result>
  cancel(): void
}

export interface TranscribeOptions {
  /** Two or three lower-case letters, or the one that is heard. */
  language?: string | undefined
  /** What stands in the prompt already. */
  draft: string
  /** All that was heard so far, each time anew. */
  onPartial?: (text: string) => void
}

/** What a dictation talks to while its run holds the engine. Takes speech at 16 kHz. */
export interface EngineClient {
  engine: VoiceEngineChoice
  transcribe(audio: Samples, options: TranscribeOptions): VoiceRequest<SpokenText>
  /** Segments are transcribed in the order in which they were spoken. */
  startStream(options: Omit<TranscribeOptions, 'onPartial'> & StreamCallbacks): SpeechStream
}

export interface StreamCallbacks {
  onPartial: (segmentIndex: number, text: string) => void
  onSegment: (segmentIndex: number, result: SpokenText) => void
  onFailed: (segmentIndex: number, error: Error) => void
  /** So much speech waits that no more should be recorded; or it no longer does. */
  onBackpressure: (paused: boolean) => void
}

export interface SpeechStream {
  started: Promise<void>
  enqueue(segmentIndex: number, audio: Samples): void
  /** Resolves when all that was enqueued is answered. */
  finish(): Promise<void>
  cancel(): void
}

/** Somebody stopped it, or something newer took its place: no error to show. */
export class VoiceCancelledError extends Error {
  override name = 'VoiceCancelledError'
}

/** What a worker answers in place of a result. */
export class VoiceWorkerError extends Error {
  override name = 'VoiceWorkerError'
  /** Of a model that could not be fetched. */
  readonly reason: DownloadFailure | undefined

  constructor(message: string, reason?: DownloadFailure) {
    super(message)
    this.reason = reason
  }
}

/** The worker has said nothing for too long. */
export class VoiceTimeoutError extends Error {
  override name = 'VoiceTimeoutError'
}

/** Another window has the engine, or it is being removed. */
export class EngineBusyError extends Error {
  override name = 'EngineBusyError'
}
