import type { SpeechBackend, SpeechPrecision } from '#common/records/speech-model.ts'
import type { QwenEngine, QwenVariant } from '#contract/voice-models/engines.ts'
import type { DownloadFailure, DownloadProgress } from '../models/download-files.ts'

/** Mono samples between -1 and 1. */
export type Samples = Float32Array<ArrayBuffer>

interface Request {
  requestId: string
}

/** Stops `targetRequestId`, which then answers `cancelled`. */
interface Cancel {
  type: 'cancel'
  targetRequestId: string
}

interface Failed extends Request {
  type: 'error'
  message: string
  /** Why a model could not be downloaded. */
  reason?: DownloadFailure
}

interface Cancelled extends Request {
  type: 'cancelled'
}

/** Says that the worker is still busy, so that the page's timeout starts again. */
interface Heartbeat extends Request {
  type: 'heartbeat'
  /** The partial answer so far is void. */
  restart: boolean
}

/** The progress of a download into the page's cache. */
interface FileProgressReply extends Request, DownloadProgress {
  type: 'progress'
}

// Whisper.

export interface WhisperModelFields {
  size: string
  modelId: string
  revision: string
  webgpuDtype?: SpeechPrecision | undefined
}

interface Speech {
  audio: Samples
  sampleRate: number
}

interface SpeechHints {
  /** A code of two or three lower-case letters. */
  language?: string | undefined
  /** Use `language` even when another one is detected. */
  forceLanguage?: boolean | undefined
  promptContext?: string | undefined
}

export type WhisperRequest =
  | (Request & { type: 'status' | 'clear-loaded-model' | 'benchmark-gpu' })
  | (Request & WhisperModelFields & { type: 'prefetch-model' | 'ensure-model' })
  | (Request & WhisperModelFields & { type: 'prewarm'; streaming: boolean })
  | (Request & WhisperModelFields & Speech & SpeechHints & { type: 'transcribe' })
  | (Request & WhisperModelFields & SpeechHints & { type: 'start-stream'; streamId: string })
  | (Speech & { type: 'enqueue-stream-segment'; streamId: string; segmentIndex: number })
  | { type: 'stop-stream'; streamId: string }
  | (Request & Cancel)

export interface WhisperProgress {
  phase: 'initiate' | 'download' | 'progress' | 'done' | 'initializing'
  file?: string
  loaded: number
  total?: number
  /** A whole number that never falls. */
  percent: number
}

export interface WhisperResult {
  /** Empty when nobody spoke. */
  text: string
  runtimeBackend: SpeechBackend
  elapsedMs: number
}

export interface WhisperLoaded {
  bytes: number
  runtimeBackend: SpeechBackend
  dtype: SpeechPrecision
}

export interface GpuBenchmark {
  fingerprint: { vendor: string; architecture: string; device: string }
  tinyMsPerSecondOfAudio: number | null
  candidates: readonly { dtype: SpeechPrecision; backend: SpeechBackend; msPerSecondOfAudio: number }[]
}

interface Segment {
  streamId: string
  segmentIndex: number
}

export type WhisperReply =
  | (Request & { type: 'status'; webgpuAvailable: boolean })
  | (Request & { type: 'progress'; progress: WhisperProgress })
  | (Request & { type: 'prefetch-model:done'; bytes: number })
  | (Request & { type: 'ensure-model:done'; model: WhisperLoaded })
  | (Request & { type: 'benchmark-gpu:done'; benchmark: GpuBenchmark })
  | (Request & { type: 'prewarm:done' | 'cleared' })
  | (Request & { type: 'transcribe:done'; result: WhisperResult })
  | (Request & { type: 'stream-started'; streamId: string })
  | (Segment & { type: 'segment-transcription-partial'; text: string })
  | (Segment & { type: 'segment-transcription'; result: WhisperResult })
  | (Segment & { type: 'segment-failed'; message: string })
  /** `paused` is true when too much speech waits, so that recording should pause, and false when it can go on. */
  | { type: 'stream-backpressure'; streamId: string; paused: boolean; queuedMs: number }
  | { type: 'stream-stopped'; streamId: string }
  | Cancelled
  | Failed

// Qwen3-ASR.

export type QwenRequest =
  | (Request & { type: 'probe' | 'unload' })
  | (Request & {
      type: 'load'
      model: QwenEngine
      variant: QwenVariant
      backend: 'webgpu'
      options: { offlineOnly: true; revision: string }
    })
  | (Request & { type: 'cache'; model: QwenEngine; variant: QwenVariant })
  | (Request & {
      type: 'transcribe'
      audio: Samples
      context?: string | undefined
      language?: string | undefined
      prefixIds?: readonly number[] | undefined
    })
  | (Request & { type: 'detect-language'; audio: Samples; candidates: readonly string[] })
  | Cancel

/** The duration of each stage, in milliseconds. */
export type StageTimes = Readonly<Record<string, number>>

export interface QwenResult {
  text: string
  /** The language as the model names it; empty when the request named one. */
  language: string
  noSpeech: boolean
  timings: { totalMs: number }
  stages: StageTimes
  contextEchoRetried?: boolean
}

export interface DetectedLanguage {
  /** The detected language; missing when none stands out. */
  language?: string
  /** The detected language's lead over the next one. */
  margin: number
}

export interface QwenProbeReport {
  isSecureContext: boolean
  crossOriginIsolated: boolean
  hardwareConcurrency: number
  webgpu: {
    api: boolean
    adapter: boolean
    vendor?: string
    architecture?: string
    device?: string
    description?: string
    shaderF16?: boolean
    maxBufferSize?: number
    maxStorageBufferBindingSize?: number
    deviceCreated: boolean
    error?: string
  }
  storage: { quota?: number; usage?: number; persisted?: boolean }
}

export type QwenReply =
  | (Request & { type: 'probe:done'; report: QwenProbeReport })
  | (Request & { type: 'load:done' | 'cached' | 'unloaded' })
  | FileProgressReply
  | (Request & { type: 'partial'; text: string })
  | Heartbeat
  | (Request & { type: 'transcribe:done'; result: QwenResult })
  | (Request & DetectedLanguage & { type: 'detect-language:done'; stages: StageTimes })
  | Cancelled
  | Failed

// Parakeet.

export type ParakeetRequest =
  | (Request & { type: 'cache' | 'release' })
  | (Request & { type: 'load'; revision?: string | undefined })
  | (Request & { type: 'transcribe'; audio: Samples })
  | Cancel

export interface ParakeetResult {
  text: string
  melMs: number
  encoderMs: number
  decoderMs: number
  decoderSteps: number
  audioMs: number
  totalMs: number
  queueMs: number
}

export type ParakeetReply =
  | FileProgressReply
  | Heartbeat
  | (Request & { type: 'cached' | 'released' })
  | (Request & { type: 'load:done'; result: { readMs: number; sessionMs: number; warmupMs: number } })
  | (Request & { type: 'transcribe:done'; result: ParakeetResult })
  | Cancelled
  | Failed

// Kokoro.

export type KokoroPrecision = 'fp32' | 'fp16'

export type KokoroRequest =
  | (Request & { type: 'load'; precision: KokoroPrecision })
  /** Downloads and checks the model and these voices. `load` never downloads. */
  | (Request & { type: 'cache'; precision: KokoroPrecision; voiceIds: readonly string[] })
  | (Request & { type: 'synthesize'; text: string; voiceId: string; speed: number })
  | (Request & { type: 'unload' })
  | Cancel

export type KokoroReply =
  | FileProgressReply
  | (Request & { type: 'load:done' | 'cached' | 'unloaded' })
  /** The samples' buffer is transferred, not copied. */
  | (Request & { type: 'synthesize:done'; waveform: Samples })
  | Cancelled
  | Failed

// The detector of speech.

/** The detector says for each frame how likely it is speech; these thresholds make segments of that. */
export interface SpeechThresholds {
  positiveSpeechThreshold: number
  negativeSpeechThreshold: number
  /** The longest pause within a segment. */
  redemptionMs: number
  minSpeechMs: number
  /** How much is kept from before the first frame of speech, so that its first syllable isn't cut. */
  preSpeechPadMs: number
}

export interface DetectorOptions extends SpeechThresholds {
  /** Where the detector's model and runtime are served. */
  vadBaseUrl: string
}

/** A part of a recording, counted in samples. */
export interface SpeechSpan {
  start: number
  end: number
}

/** What the detector reports while somebody is being recorded. */
export type SpeechNews =
  | { type: 'frame'; samples: Samples }
  | { type: 'speech-start' }
  /** The started segment is long enough to be speech. */
  | { type: 'speech-confirmed' }
  /** The started segment was too short to be speech. */
  | { type: 'misfire' }
  | { type: 'speech-end'; samples: Samples }

export type DetectorRequest =
  /** The samples since the last request, at 16 kHz, for a recording that is transcribed at its end. */
  | (Request & { type: 'hear'; options: DetectorOptions; samples: Samples })
  /** Ends the recording: the next request begins another one. */
  | (Request & { type: 'finish' })
  /** The samples since the last request, for a dictation that is transcribed while somebody speaks. */
  | (Request & { type: 'follow'; options: DetectorOptions; samples: Samples })
  /** Ends the following. A sentence that is still being spoken is reported first. */
  | (Request & { type: 'stop-following' })

export type DetectorReply =
  | (Request & { type: 'followed'; news: readonly SpeechNews[] })
  | (Request & { type: 'heard' })
  | (Request & { type: 'finished'; spoken: readonly SpeechSpan[] })
  | Cancelled
  | Failed
