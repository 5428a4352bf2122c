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
  /** A code of two or three lower-case letters; undefined lets the engine detect the language. */
  language?: string | undefined
  /** The text that is in the prompt already, as context. */
  draft: string
  /** Gets the whole text so far, each time from its start. */
  onPartial?: (text: string) => void
}

/** How a dictation talks to a loaded engine. Speech is given at 16 kHz. */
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
  /** `paused` is true when too much speech waits, so that recording should pause, and false when it can go on. */
  onBackpressure: (paused: boolean) => void
}

export interface SpeechStream {
  started: Promise<void>
  enqueue(segmentIndex: number, audio: Samples): void
  /** Resolves when all that was enqueued is answered. */
  finish(): Promise<void>
  cancel(): void
}

/** A request was cancelled, or replaced by a newer one. It is no error to show. */
export class VoiceCancelledError extends Error {
  override name = 'VoiceCancelledError'
}

/** The error that a worker answered with. */
export class VoiceWorkerError extends Error {
  override name = 'VoiceWorkerError'
  /** Why the model could not be downloaded, if that was the cause. */
  readonly reason: DownloadFailure | undefined

  constructor(message: string, reason?: DownloadFailure) {
    super(message)
    this.reason = reason
  }
}

/** The worker has sent nothing for too long. */
export class VoiceTimeoutError extends Error {
  override name = 'VoiceTimeoutError'
}

/** Another window uses the engine, or it is being removed. */
export class EngineBusyError extends Error {
  override name = 'EngineBusyError'
}
