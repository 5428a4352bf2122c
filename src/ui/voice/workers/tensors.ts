import { runtime, type InferenceSession, type Tensor } from './runtime.ts'

/** The type and size that a graph declares for one of its inputs. */
interface InputFacts {
  type: string
  /** A size that differs from run to run is given as 1. */
  dims: number[]
}

export function describeInput(session: InferenceSession, name: string): InputFacts {
  const input = session.inputMetadata.find((each) => each.name === name)
  if (!input?.isTensor) throw new Error(`The model has no input ${name}`)
  return { type: input.type, dims: input.shape.map((size) => (typeof size === 'number' && size > 0 ? size : 1)) }
}

export function createFloatTensor(type: string, values: Float32Array, dims: readonly number[]): Tensor {
  if (type === 'float32') return new runtime.Tensor('float32', values, dims)
  if (type !== 'float16') throw new Error(`Unsupported float input type ${type}`)
  return new runtime.Tensor('float16', toHalfPrecision(values), dims)
}

export function createIntegerTensor(type: string, values: readonly number[], dims: readonly number[]): Tensor {
  if (type === 'int64') return new runtime.Tensor('int64', BigInt64Array.from(values, BigInt), dims)
  return new runtime.Tensor('int32', Int32Array.from(values), dims)
}

/** Converts to half precision, rounded to the nearest value; halfway values go to the even one. */
const toHalfPrecision = (values: Float32Array): Uint16Array => new Uint16Array(new Float16Array(values).buffer)
