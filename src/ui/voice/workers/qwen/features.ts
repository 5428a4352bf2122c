/*
 * Computes scaled log-mel features from sound, with filters that are read from JSON. The sound is
 * mirrored at its edges; then each frame is windowed, turned into a power spectrum by a plain
 * Fourier sum and weighed into bands. The loudest value of the whole sound decides where quiet
 * values are cut off, so the scaling waits until all frames are done. Padding is left to the
 * caller, and the sine, cosine and window tables are built once and shared.
 */
import { recordOf } from '#common/json/read.ts'

const windowSize = 400
const hop = 160
/**
 * Half the window plus one: the other bins of a real signal only mirror these.
 */
const bins = 201
/**
 * Half a window, which puts the middle of frame `index` on sample `index * hop` of the sound.
 */
const edge = 200
/** Shorter speech is padded with silence to this many samples, so that all short inputs have one shape. */
const shortestAudio = 8000
/**
 * Keeps the logarithm finite: a silent band becomes -10.
 */
const guard = 1e-10
/** Values that are this many powers of ten below the loudest one are cut off. */
const range = 8

export interface MelFilters {
  nMels: number
  /** One row of 201 bins for each band. */
  weights: Float32Array
}

export interface MelFeatures {
  values: Float32Array<ArrayBuffer>
  frames: number
}

export function parseMelFilters(text: string): MelFilters {
  const { n_mels: nMels, filters } = recordOf(JSON.parse(text)) ?? {}
  const weights = Float32Array.from(Array.isArray(filters) ? (filters.flat() as number[]) : [])
  // 128 bands, for example, need 128 * 201 = 25,728 weights.
  if (!Number.isInteger(nMels) || weights.length !== (nMels as number) * bins) {
    throw new Error('The mel filters of the Qwen model are damaged')
  }
  return { nMels: nMels as number, weights }
}

interface Tables {
  window: Float64Array
  cosines: Float64Array
  sines: Float64Array
}

let built: Tables | undefined

const buildTables = (): Tables => {
  const table = (valueOf: (angle: number) => number) =>
    Float64Array.from({ length: windowSize }, (_, n) => valueOf((2 * Math.PI * n) / windowSize))
  return { window: table((angle) => 0.5 - 0.5 * Math.cos(angle)), cosines: table(Math.cos), sines: table(Math.sin) }
}

export function padSpeech(audio: Float32Array): Float32Array {
  if (audio.length >= shortestAudio) return audio
  const padded = new Float32Array(shortestAudio)
  padded.set(audio)
  return padded
}

/** Mirrors the sound at both ends, so that the first and the last frame are as loud as the others. */
function mirrorEdges(audio: Float32Array): Float32Array {
  const padded = new Float32Array(audio.length + 2 * edge)
  padded.set(audio, edge)
  // The end samples themselves are not repeated: `audio[1]` lands just before `audio[0]`. The loop
  // reads up to `audio[200]`, which is why `computeMel` wants more than 200 samples.
  for (let n = 1; n <= edge; n++) {
    padded[edge - n] = audio[n]!
    padded[edge + audio.length - 1 + n] = audio[audio.length - 1 - n]!
  }
  return padded
}

export function computeMel(audio: Float32Array, { nMels, weights }: MelFilters): MelFeatures {
  if (audio.length <= edge) throw new Error('Audio is too short to transcribe')
  const { window, cosines, sines } = (built ??= buildTables())
  const padded = mirrorEdges(audio)
  const frames = Math.floor(audio.length / hop)
  const values = new Float32Array(nMels * frames)
  const [frame, power] = [new Float64Array(windowSize), new Float64Array(bins)]
  let highest = -Infinity
  for (let index = 0; index < frames; index++) {
    for (let n = 0; n < windowSize; n++) frame[n] = padded[index * hop + n]! * window[n]!
    for (let bin = 0; bin < bins; bin++) {
      let [real, imaginary, turn] = [0, 0, 0]
      for (let n = 0; n < windowSize; n++) {
        real += frame[n]! * cosines[turn]!
        imaginary -= frame[n]! * sines[turn]!
        // `turn` is `bin * n` modulo 400; bin 150 goes 0, 150, 300, 50. One subtraction is enough,
        // because a bin is at most 200.
        turn += bin
        if (turn >= windowSize) turn -= windowSize
      }
      power[bin] = real * real + imaginary * imaginary
    }
    for (let band = 0; band < nMels; band++) {
      let sum = 0
      for (let bin = 0; bin < bins; bin++) sum += weights[band * bins + bin]! * power[bin]!
      const value = Math.log10(Math.max(sum, guard))
      values[band * frames + index] = value
      highest = Math.max(highest, value)
    }
  }
  // With a highest value of 1.5, all below -6.5 is raised to it, and the result runs from -0.625
  // to 1.375.
  return { frames, values: values.map((value) => (Math.max(value, highest - range) + 4) / 4) }
}
