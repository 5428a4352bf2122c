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

/** Silence, noise and clicks give nothing, so that no recognizer invents words for them. */
export async function gateRecordedSpeech(
  samples: Samples,
  sampleRate: number,
  options: SpeechGateOptions,
): Promise<Samples | undefined> {
  const toSample = (ms: number) => Math.round((ms * sampleRate) / 1000)
  const parts = await detectSpeech(samples, sampleRate, options, ({ start, end }) => {
    const from = Math.max(0, toSample(start - options.preSpeechPadMs))
    return samples.subarray(from, Math.min(samples.length, toSample(end)))
  })
  if (parts.length === 0) return undefined
  const speech = joinSegments(parts, toSample(options.separatorMs))
  return hasSpeechEnergy(speech, sampleRate, options) ? speech : undefined
}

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

/** Lets the first dictation find the detector compiled. */
export async function warmRecordedSpeechDetector(vadBaseUrl: string): Promise<void> {
  await detectSpeech(new Float32Array(8000), 16_000, { ...recordedSpeechGate, vadBaseUrl }, () => {})
}

const detectors = new Map<string, Promise<NonRealTimeVAD>>()
let lastRun: Promise<unknown> = Promise.resolve()

/** Loading a detector takes longer than running it, so it is kept. It takes one recording at a time. */
function detectSpeech<Part>(
  samples: Samples,
  sampleRate: number,
  options: SpeechGateOptions,
  toPart: (segment: { start: number; end: number }) => Part,
): Promise<Part[]> {
  const key = JSON.stringify(options)
  const created = detectors.get(key) ?? createRecordedDetector(options)
  detectors.set(key, created)
  const run = lastRun.then(async () => {
    try {
      return await Array.fromAsync((await created).run(samples, sampleRate), toPart)
    } catch (err) {
      detectors.delete(key)
      throw err
    }
  })
  lastRun = run.catch(() => {})
  return run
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
