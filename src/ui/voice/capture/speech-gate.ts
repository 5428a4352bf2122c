import { createWorkerClient } from '#ui/voice/engine/worker-client.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type {
  DetectorOptions,
  DetectorReply,
  DetectorRequest,
  Samples,
  SpeechThresholds,
} from '#ui/voice/workers/messages.ts'

export interface SpeechGateOptions extends DetectorOptions {
  /** The silence between two segments that are joined. */
  separatorMs: number
  frameMs: number
  minFrameRms: number
  minActiveMs: number
  /** A sound whose peak is louder than this multiple of its average is a click. */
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
  /** Takes the samples that were recorded since the last call. */
  push: (samples: Samples) => void
  /** Answers the speech of the whole recording. Silence, noise and clicks give nothing, so that nobody invents words for them. */
  finish(recording: Samples): Promise<Samples | undefined>
  /** The recording isn't wanted any more. */
  close(): void
}

/**
 * Speech detection runs in a worker, so that the page stays quick while its model loads: on a slow machine that takes
 * many seconds.
 */
const detector = createWorkerClient<DetectorRequest, DetectorReply>('detector')

/**
 * Resolves when the recording before is done. The detector keeps state between requests, so recordings take turns at
 * it.
 */
let lastGate: Promise<unknown> = Promise.resolve()

/**
 * Finds the speech in a recording at 16 kHz while it is still being recorded, so that little is left to do at its end.
 */
export function gateRecordedSpeech(given: Promise<SpeechGateOptions>): SpeechGate {
  const turn = lastGate
  const { promise: isOver, resolve: close } = Promise.withResolvers<void>()
  lastGate = Promise.all([turn, isOver])
  let pushed = 0
  let hearing: Promise<unknown> = turn
  let failure: unknown
  let isFinished = false
  // The caller that passed `given` handles its failure.
  given.catch(() => {})

  const hear = async (samples: Samples) => detector.ask({ type: 'hear', options: await given, samples }, 'heard').result
  const push = (samples: Samples) => {
    pushed += samples.length
    hearing = hearing
      .then(() => (failure === undefined ? hear(samples) : undefined))
      .catch((err: unknown) => (failure ??= err))
  }
  const finish = async () => (await detector.ask({ type: 'finish' }, 'finished').result).spoken

  return {
    push,
    async finish(recording) {
      isFinished = true
      // `slice` copies the rest: with a view of the buffer, the worker would be sent the whole recording again.
      push(recording.slice(pushed))
      try {
        await hearing
        const spoken = await finish()
        if (failure !== undefined) throw failure
        const options = await given
        const pad = toSample(options.preSpeechPadMs)
        const parts = spoken.map(({ start, end }) => recording.subarray(Math.max(0, start - pad), end))
        const speech = joinSegments(parts, toSample(options.separatorMs))
        return hasSpeechEnergy(speech, speechSampleRate, options) ? speech : undefined
      } finally {
        close()
      }
    },
    close() {
      // The detector may be listening to another recording by now.
      if (isFinished) return
      isFinished = true
      void hearing
        .then(() => (pushed > 0 ? finish() : undefined))
        .catch(() => {})
        .finally(close)
    },
  }
}

/** Loads the detector ahead of the first recording, by letting it hear half a second of silence. */
export async function warmRecordedSpeechDetector(vadBaseUrl: string): Promise<void> {
  await gateRecordedSpeech(Promise.resolve({ ...recordedSpeechGate, vadBaseUrl })).finish(new Float32Array(8000))
}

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
