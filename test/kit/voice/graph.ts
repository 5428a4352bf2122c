/*
 * Turns a plain description of a network into the bytes of an ONNX model. Nodes have no links of
 * their own: an input is joined by name to whatever bears that name, be it a node's output, a
 * graph input or a constant. `encodeGraph` maps all of these to the protobuf's fields and encodes
 * them. Names and shapes aren't checked against each other here, so a mismatch first shows when a
 * runtime takes the model.
 */
import onnxProto from 'onnx-proto'

const { onnx } = onnxProto

/**
 * The numbers are those of ONNX's `TensorProto.DataType`.
 */
const dataTypes = { float32: 1, int32: 6, int64: 7, bool: 9, float16: 10 } as const
export type DataType = keyof typeof dataTypes

/** A name stands for a size that differs from run to run. */
export interface Port {
  name: string
  type: DataType
  dims: readonly (number | string)[]
}

/**
 * Whole numbers only, as they are stored as ONNX's INT (2) or INTS (7).
 */
type Attribute = number | readonly number[]

/**
 * A node must be listed after those whose outputs it uses, as ONNX demands.
 */
export interface Node {
  op: string
  inputs: readonly string[]
  outputs: readonly string[]
  attributes?: Record<string, Attribute>
}

export interface Constant {
  name: string
  type: 'float32' | 'int64'
  dims: readonly number[]
  values: readonly number[]
  /** The values lie in this file beside the graph, from `offset` on. */
  external?: { file: string; offset: number }
}

export interface Graph {
  inputs: readonly Port[]
  outputs: readonly Port[]
  nodes: readonly Node[]
  constants?: readonly Constant[]
}

/** Writes a model file that the real runtime runs. */
export function encodeGraph({ inputs, outputs, nodes, constants = [] }: Graph): Uint8Array {
  // Opset 17 still takes the axes of `ReduceMax` as an attribute; from 18 on they are an input.
  const model = onnx.ModelProto.fromObject({
    irVersion: 8,
    opsetImport: [{ domain: '', version: 17 }],
    graph: {
      name: 'test',
      input: inputs.map(describePort),
      output: outputs.map(describePort),
      node: nodes.map(({ op, attributes = {}, ...names }, index) => ({
        name: `${op}_${index}`,
        opType: op,
        input: names.inputs,
        output: names.outputs,
        attribute: Object.entries(attributes).map(([name, value]) =>
          typeof value === 'number' ? { name, type: 2, i: value } : { name, type: 7, ints: value },
        ),
      })),
      initializer: constants.map(describeConstant),
    },
  })
  return onnx.ModelProto.encode(model).finish()
}

const describePort = ({ name, type, dims }: Port) => ({
  name,
  type: {
    tensorType: {
      elemType: dataTypes[type],
      shape: { dim: dims.map((size) => (typeof size === 'number' ? { dimValue: size } : { dimParam: size })) },
    },
  },
})

function describeConstant({ name, type, dims, values, external }: Constant) {
  // External values need this too, for their length. The caller has to put the same bytes into the
  // file at `offset`.
  const content = constantBytes({ type, values })
  return {
    name,
    dataType: dataTypes[type],
    dims,
    ...(external
      ? {
          dataLocation: 1,
          externalData: Object.entries({
            location: external.file,
            offset: external.offset,
            length: content.length,
          }).map(([key, value]) => ({ key, value: String(value) })),
        }
      : { rawData: content }),
  }
}

/**
 * An int64 takes eight bytes and a float32 four, so [1, -1] as int64 makes 16. `BigInt` throws on
 * a fraction.
 */
export function constantBytes({ type, values }: Pick<Constant, 'type' | 'values'>): Uint8Array {
  const array = type === 'int64' ? BigInt64Array.from(values, BigInt) : Float32Array.from(values)
  return new Uint8Array(array.buffer)
}
