import type { Tensor } from 'onnxruntime-web/webgpu'

/**
 * Reads a tensor's values. Some browsers give half-precision values as plain 16-bit patterns, which are decoded here.
 */
export function readFloats({ type, data }: Pick<Tensor, 'type' | 'data'>): Float32Array {
  if (type === 'float32') return data as Float32Array
  if (type !== 'float16') throw new Error(`Unexpected ${type} output`)
  const patterns = data as Uint16Array | Float16Array
  const halves =
    patterns instanceof Uint16Array
      ? new Float16Array(patterns.buffer as ArrayBuffer, patterns.byteOffset, patterns.length)
      : patterns
  return Float32Array.from(halves)
}

/** The index of the highest value; of several equal ones, the first. */
export function indexOfHighest(values: Float32Array, from = 0, to: number = values.length): number {
  let best = from
  for (let index = from + 1; index < to; index++) if (values[index]! > values[best]!) best = index
  return best
}
