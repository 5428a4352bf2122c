import type { NonRealTimeVAD } from '@ricky0123/vad-web'
import type { Samples } from '#ui/voice/workers/messages.ts'

/** Of the detector, which says how likely each frame is speech. */
export interface SpeechThresholds {
  positiveSpeechThreshold: number
  negativeSpeechThreshold: number
  /** So long may a speaker pause within a segment. */
  redemptionMs: number
  minSpeechMs: number
  /** Kept before the first frame of speech, or its first syllable would be cut. */
  preSpeechPadMs: number
}

export interface SpeechGateOptions extends SpeechThresholds {
  /** Where the detector's model and runtime are served. */
  vadBaseUrl: string
  /** The silence between two segments that are joined. */
  separatorMs: number
  frameMs: number
  minFrameRms: number
  minActiveMs: number
  /** Above it, the sound is a click. */
  maxPeakToRmsRatio: number
}

export const speechThresholds: SpeechThresholds = {
  positiveSpeechThreshold: 0.5,
  negativeSpeechThreshold: 0.35,
  redemptionMs: 800,
  minSpeechMs: 250,
  preSpeechPadMs: 300,
}

export const recordedSpeechGate: Omit<SpeechGateOptions, 'vadBaseUrl'> = {
  ...speechThresholds,
  separatorMs: 200,
  frameMs: 20,
  minFrameRms: 0.004,
  minActiveMs: 120,
  maxPeakToRmsRatio: 40,
}

export interface SpeechGate {
  /** What was recorded since the last call. */
  push: (samples: Samples) => void
  /** Answers the speech of the whole recording. Silence, noise and clicks give nothing, so that nobody invents words for them. */
  finish(recording: Samples): Promise<Samples | undefined>
  /** The recording isn't wanted any more. */
  close(): void
}

/** Whoever speaks next has their own turn at the detector, which keeps what it has heard. */
let lastGate: Promise<unknown> = Promise.resolve()

/** Listens along to a recording at 16 kHz, so that at its end only the last moment is left to be looked at. */
export function gateRecordedSpeech(options: Promise<SpeechGateOptions>): SpeechGate {
  const turn = lastGate
  const { promise: isOver, resolve: close } = Promise.withResolvers<void>()
  lastGate = Promise.all([turn, isOver])
  const spoken: { start: number; end: number }[] = []
  let [pushed, heard, start] = [0, 0, 0]
  let rest: Samples = new Float32Array()
  let hearing: Promise<unknown> = turn
  let failure: unknown
  let isFinished = false
  // Whoever gave them hears of it too.
  options.catch(() => {})

  async function hear(samples: Samples): Promise<void> {
    const { frameProcessor, frameSamples } = await getRecordedDetector(await options)
    rest = joinSegments([rest, samples], 0)
    while (rest.length >= frameSamples) {
      const frame = rest.slice(0, frameSamples)
      rest = rest.subarray(frameSamples)
      await frameProcessor.process(frame, ({ msg }) => note(msg, heard, heard + frameSamples))
      heard += frameSamples
    }
  }
  function note(event: string, from: number, to: number): void {
    if (event === 'SPEECH_START') start = from
    else if (event === 'SPEECH_END') spoken.push({ start, end: to })
  }
  const push = (samples: Samples) => {
    pushed += samples.length
    hearing = hearing
      .then(() => (failure === undefined ? hear(samples) : undefined))
      .catch((err: unknown) => (failure ??= err))
  }

  return {
    push,
    async finish(recording) {
      isFinished = true
      push(recording.subarray(pushed))
      try {
        await hearing
        if (failure !== undefined) throw failure
        const given = await options
        const { frameProcessor } = await getRecordedDetector(given)
        frameProcessor.endSegment(({ msg }) => note(msg, heard, heard))
        const pad = toSample(given.preSpeechPadMs)
        const parts = spoken.map(({ start: from, end }) => recording.subarray(Math.max(0, from - pad), end))
        const speech = joinSegments(parts, toSample(given.separatorMs))
        return hasSpeechEnergy(speech, speechSampleRate, given) ? speech : undefined
      } finally {
        close()
      }
    },
    close() {
      // The detector may be listening to somebody else by now.
      if (isFinished) return
      isFinished = true
      // What it has heard must not count for the next recording.
      void Promise.all([options, hearing])
        .then(async ([given]) => (await getRecordedDetector(given)).frameProcessor.endSegment(() => {}))
        .catch(() => {})
        .finally(close)
    },
  }
}

/** Lets the first recording find the detector loaded: it hears half a second of silence. */
export async function warmRecordedSpeechDetector(vadBaseUrl: string): Promise<void> {
  await gateRecordedSpeech(Promise.resolve({ ...recordedSpeechGate, vadBaseUrl })).finish(new Float32Array(8000))
}

/** What speech models take. */
export const speechSampleRate = 16_000
const toSample = (ms: number) => Math.round((ms * speechSampleRate) / 1000)

export function joinSegments(parts: readonly Samples[], separator: number): Samples {
  const length = parts.reduce((sum, part) => sum + part.length, 0) + separator * Math.max(0, parts.length - 1)
  const joined = new Float32Array(length)
  let at = 0
  for (const part of parts) {
    joined.set(part, at)
    at += part.length + separator
  }
  return joined
}

type EnergyLimits = Pick<SpeechGateOptions, 'frameMs' | 'minFrameRms' | 'minActiveMs' | 'maxPeakToRmsRatio'>

export function hasSpeechEnergy(
  samples: Samples,
  sampleRate: number,
  { frameMs, minFrameRms, minActiveMs, maxPeakToRmsRatio }: EnergyLimits,
): boolean {
  if (samples.length === 0) return false
  const frame = Math.max(1, Math.round((frameMs * sampleRate) / 1000))
  let [peak, total, active] = [0, 0, 0]
  for (let start = 0; start < samples.length; start += frame) {
    const end = Math.min(start + frame, samples.length)
    let sum = 0
    for (let at = start; at < end; at++) {
      const value = samples[at]!
      sum += value * value
      peak = Math.max(peak, Math.abs(value))
    }
    total += sum
    if (Math.sqrt(sum / (end - start)) >= minFrameRms) active += end - start
  }
  const rms = Math.sqrt(total / samples.length)
  const peakToRms = rms === 0 ? Infinity : peak / rms
  return (active / sampleRate) * 1000 >= minActiveMs && peakToRms <= maxPeakToRmsRatio
}

const detectors = new Map<string, Promise<NonRealTimeVAD>>()

/** Loading a detector takes longer than running it, so it is kept. */
function getRecordedDetector(options: SpeechGateOptions): Promise<NonRealTimeVAD> {
  const known = detectors.get(options.vadBaseUrl)
  if (known) return known
  const created = createRecordedDetector(options)
  detectors.set(options.vadBaseUrl, created)
  created.catch(() => detectors.delete(options.vadBaseUrl))
  return created
}

async function createRecordedDetector({
  vadBaseUrl,
  positiveSpeechThreshold,
  negativeSpeechThreshold,
  redemptionMs,
  minSpeechMs,
  preSpeechPadMs,
}: SpeechGateOptions): Promise<NonRealTimeVAD> {
  const { NonRealTimeVAD: Detector } = await import('@ricky0123/vad-web')
  return Detector.new({
    modelURL: `${vadBaseUrl}silero_vad_legacy.onnx`,
    positiveSpeechThreshold,
    negativeSpeechThreshold,
    redemptionMs,
    minSpeechMs,
    preSpeechPadMs,
    submitUserSpeechOnPause: true,
    ortConfig: (runtime) => configureDetectorRuntime(runtime, vadBaseUrl),
  })
}

interface DetectorRuntime {
  env: { logLevel?: string; wasm: { wasmPaths?: unknown; numThreads?: number } }
}

/** Threads need a page that is isolated from other origins. */
export function configureDetectorRuntime({ env }: DetectorRuntime, vadBaseUrl: string): void {
  env.logLevel = 'error'
  env.wasm.wasmPaths = vadBaseUrl
  if (!crossOriginIsolated) env.wasm.numThreads = 1
}
