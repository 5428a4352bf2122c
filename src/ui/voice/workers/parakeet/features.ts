/*
 * Turns samples into a table of log-mel values, one row for each band and one column for each step
 * of 160 samples. `computeFeatures` sharpens and pads the audio, then windows and transforms each
 * frame, sums its power into bands and takes the logarithm; each band is normalized at the end,
 * since that needs all its frames. The tables are built by the first call and shared by later
 * ones, so they must not be changed after that.
 */
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { Samples } from '../messages.ts'

export const melBands = 128

/**
 * Must be a power of two, because `transform` doubles its block size until it gets here.
 */
const fftSize = 512
const hop = 160
const windowSize = 400
/**
 * The spectrum of real input is mirrored, so 257 of the 512 values say everything.
 */
const bins = fftSize / 2 + 1
const preEmphasis = 0.97
/** Added before the logarithm, so that silence stays finite. */
const logGuard = 2 ** -24
/**
 * Keeps a band that never changes from being divided by zero; its values become 0.
 */
const deviationGuard = 1e-5

export interface Features {
  /** The values of the first band, then those of the next. */
  values: Float32Array<ArrayBuffer>
  frames: number
}

interface Filter {
  /**
   * Just the stretch of bins that count for the band; the first weight belongs to `firstBin`.
   */
  weights: Float32Array
  firstBin: number
}

interface Tables {
  window: Float64Array
  cosines: Float64Array
  sines: Float64Array
  reversed: Uint16Array
  filters: Filter[]
}

let built: Tables | undefined

function buildTables(): Tables {
  const window = new Float64Array(fftSize)
  // Centres the 400 samples of the window in the 512 of the transform, with 56 zeros on each side.
  const offset = (fftSize - windowSize) / 2
  for (let n = 0; n < windowSize; n++) window[offset + n] = 0.5 - 0.5 * Math.cos((2 * Math.PI * n) / (windowSize - 1))
  const angles = Float64Array.from({ length: fftSize / 2 }, (_, n) => (-2 * Math.PI * n) / fftSize)
  const bits = Math.log2(fftSize)
  // Mirrors the nine bits of an index: 1 is 000000001 and becomes 100000000, which is 256. Without
  // the padding, 1 would stay 1.
  const reverse = (value: number) =>
    Number.parseInt(value.toString(2).padStart(bits, '0').split('').reverse().join(''), 2)
  return {
    window,
    cosines: angles.map(Math.cos),
    sines: angles.map(Math.sin),
    reversed: Uint16Array.from({ length: fftSize }, (_, index) => reverse(index)),
    filters: buildFilters(),
  }
}

// The mel scale is even up to 1 kHz, and logarithmic above.
const melPerHertz = 3 / 200
const bendHertz = 1000
const bendMel = bendHertz * melPerHertz
/**
 * 27 steps lead from 1000 to 6400 Hz, so 6400 Hz is 15 + 27 = 42 mel.
 */
const logStep = Math.log(6.4) / 27

const toMel = (hertz: number) =>
  hertz < bendHertz ? hertz * melPerHertz : bendMel + Math.log(hertz / bendHertz) / logStep
const toHertz = (mel: number) => (mel < bendMel ? mel / melPerHertz : bendHertz * Math.exp(logStep * (mel - bendMel)))

function buildFilters(): Filter[] {
  const highest = toMel(speechSampleRate / 2)
  // Neighbouring bands share two of these 130 points, so each triangle begins at the middle of the
  // one before it.
  const points = Array.from({ length: melBands + 2 }, (_, n) => toHertz((highest * n) / (melBands + 1)))
  return Array.from({ length: melBands }, (_, band) => {
    const [low, middle, high] = points.slice(band, band + 3) as [number, number, number]
    const weightAt = (bin: number) => {
      const frequency = (bin * speechSampleRate) / fftSize
      const slope = Math.min((frequency - low) / (middle - low), (high - frequency) / (high - middle))
      // Dividing by the width gives each triangle an area of 1, so that wide bands don't weigh
      // more.
      return (Math.max(0, slope) * 2) / (high - low)
    }
    const weights = Array.from({ length: bins }, (_, bin) => weightAt(bin))
    // `findIndex` gives -1 when no bin lies within the triangle. The weights are then empty, and
    // the band's sum is 0.
    const firstBin = Math.max(
      0,
      weights.findIndex((weight) => weight > 0),
    )
    const endBin = weights.findLastIndex((weight) => weight > 0) + 1
    return { firstBin, weights: Float32Array.from(weights.slice(firstBin, endBin)) }
  })
}

/** A fast Fourier transform in place; the input is ordered by `reversed`. */
function transform(real: Float64Array, imaginary: Float64Array, { cosines, sines }: Tables): void {
  for (let size = 2; size <= fftSize; size *= 2) {
    const [half, step] = [size / 2, fftSize / size]
    for (let start = 0; start < fftSize; start += size) {
      for (let k = 0; k < half; k++) {
        const [even, odd, cosine, sine] = [start + k, start + k + half, cosines[k * step]!, sines[k * step]!]
        const re = real[odd]! * cosine - imaginary[odd]! * sine
        const im = real[odd]! * sine + imaginary[odd]! * cosine
        // The odd half is written first, because it needs the even value from before the addition.
        real[odd] = real[even]! - re
        imaginary[odd] = imaginary[even]! - im
        real[even]! += re
        imaginary[even]! += im
      }
    }
  }
}

/** The log-mel features on which the model was trained: each band has a mean of 0 and a deviation of 1. */
export function computeFeatures(audio: Samples): Features {
  const tables = (built ??= buildTables())
  const padded = new Float32Array(audio.length + fftSize)
  // Half a transform of zeros on either side puts the middle of frame `n` at sample `n * 160`. The
  // first sample has no predecessor and is kept whole.
  for (let n = 0; n < audio.length; n++) padded[fftSize / 2 + n] = audio[n]! - preEmphasis * (audio[n - 1] ?? 0)

  // Fewer than 160 samples give no frames and an empty table.
  const frames = Math.floor(audio.length / hop)
  const values = new Float32Array(melBands * frames)
  const [real, imaginary, power] = [new Float64Array(fftSize), new Float64Array(fftSize), new Float32Array(bins)]
  for (let frame = 0; frame < frames; frame++) {
    for (let n = 0; n < fftSize; n++) {
      const source = tables.reversed[n]!
      real[n] = padded[frame * hop + source]! * tables.window[source]!
    }
    // The transform left the last frame's results here.
    imaginary.fill(0)
    transform(real, imaginary, tables)
    for (let bin = 0; bin < bins; bin++) power[bin] = real[bin]! ** 2 + imaginary[bin]! ** 2
    for (let band = 0; band < melBands; band++) {
      const { weights, firstBin } = tables.filters[band]!
      let sum = 0
      for (let n = 0; n < weights.length; n++) sum += weights[n]! * power[firstBin + n]!
      values[band * frames + frame] = Math.log(Math.fround(Math.fround(sum) + logGuard))
    }
  }
  for (let band = 0; band < melBands; band++) {
    // `subarray` shares its memory with `values`, so the band is normalized in place.
    normalize(values.subarray(band * frames, (band + 1) * frames))
  }
  return { values, frames }
}

function normalize(band: Float32Array): void {
  const mean = band.reduce((sum, value) => sum + value, 0) / band.length
  const squares = band.reduce((sum, value) => sum + (value - mean) ** 2, 0)
  // The divisor is one less than the number of frames, but at least 1, so that a single frame
  // gives 0 instead of NaN.
  const deviation = Math.sqrt(squares / Math.max(1, band.length - 1)) + deviationGuard
  for (let n = 0; n < band.length; n++) band[n] = (band[n]! - mean) / deviation
}
