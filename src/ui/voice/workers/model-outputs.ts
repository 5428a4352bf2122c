import type { Tensor } from 'onnxruntime-web/webgpu'

/** Some browsers hand out half-precision values as bare patterns of 16 bits. */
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

/** The first of several that are equally high. */
export function indexOfHighest(values: Float32Array, from = 0, to: number = values.length): number {
  let best = from
  for (let index = from + 1; index < to; index++) if (values[index]! > values[best]!) best = index
  return best
}
