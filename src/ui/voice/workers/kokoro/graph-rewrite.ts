/**
 * Changes nodes of an ONNX model by splicing its protobuf bytes, without decoding the whole
 * message. The reader walks the fields and keeps the nodes with their byte positions; the writers
 * encode new nodes and constants; rebuildModel puts these between copied stretches of the old
 * bytes. Positions are offsets into the whole model, not into the graph, and hold just for the
 * bytes they were read from. That is why rewriteForGpu reads the graph again for each step.
 */
type Bytes = Uint8Array<ArrayBuffer>

/** One field of a protocol-buffer message. `start` is where its tag begins. */
interface Field {
  number: number
  start: number
  /**
   * Where the content begins: after the tag, or after the length too if the field has one. `end`
   * is exclusive.
   */
  valueStart: number
  end: number
}

export interface GraphNode {
  inputs: string[]
  outputs: string[]
  name: string
  operator: string
  /**
   * Holds integers and integer lists. An attribute of another kind appears with an empty `ints`
   * and no `int`, so its value can't be written back from here.
   */
  attributes: Readonly<Record<string, { int?: number; ints: number[] }>>
  start: number
  end: number
}

export interface ModelGraph {
  nodes: GraphNode[]
  outputs: string[]
}

/** The nodes of a graph to replace, and those to add at its end. */
export interface GraphChange {
  /**
   * The keys must be node objects from the graph being changed, because their `start` and `end`
   * say which bytes to leave out.
   */
  replacements: ReadonlyMap<GraphNode, Bytes>
  additions: readonly Bytes[]
}

const graphField = 7
const text = new TextDecoder()
const encoder = new TextEncoder()

/**
 * Reads a number of variable length, and answers where it ends. Numbers above 2^53 lose their last digits; no node has
 * one.
 */
function readVarint(bytes: Uint8Array, start: number): [value: number, end: number] {
  let [value, factor, offset] = [0, 1, start]
  for (;;) {
    const byte = bytes[offset++]
    if (byte === undefined) throw new Error('Truncated varint')
    // Each byte carries seven bits, lowest first: 0xAC 0x02 gives 44 + 2 * 128 = 300. Multiplying
    // instead of shifting keeps values beyond 32 bits intact.
    value += (byte & 127) * factor
    if (byte < 128) return [value, offset]
    factor *= 128
  }
}

function* readFields(bytes: Uint8Array, from: number, to: number): Generator<Field> {
  for (let start = from; start < to;) {
    const [tag, afterTag] = readVarint(bytes, start)
    let [valueStart, end] = [afterTag, afterTag]
    // A tag is the field number times 8 plus the wire type: 58 is field 7 with type 2, a value
    // preceded by its length. The other types have no length, so their value starts right after
    // the tag.
    const wireType = tag % 8
    if (wireType === 0) [, end] = readVarint(bytes, afterTag)
    else if (wireType === 1) end += 8
    else if (wireType === 5) end += 4
    else if (wireType === 2) {
      const [length, afterLength] = readVarint(bytes, afterTag)
      valueStart = afterLength
      end = afterLength + length
    } else throw new Error(`Unsupported protobuf wire type ${wireType}`)
    yield { number: Math.floor(tag / 8), start, valueStart, end }
    start = end
  }
}

/**
 * Looks at the top level of the model only and stops at the first graph.
 */
function findGraph(model: Uint8Array): Field {
  for (const field of readFields(model, 0, model.length)) if (field.number === graphField) return field
  throw new Error('Model has no graph')
}

export function readGraph(model: Uint8Array): ModelGraph {
  const textOf = ({ valueStart, end }: Field) => text.decode(model.subarray(valueStart, end))
  const graph = findGraph(model)
  const [nodes, outputs]: [GraphNode[], string[]] = [[], []]
  for (const field of readFields(model, graph.valueStart, graph.end)) {
    if (field.number === 1) nodes.push(readNode(model, field, textOf))
    // Field 12 is an output of the graph, itself a message whose field 1 is the name. Its type and
    // shape are passed over.
    if (field.number !== 12) continue
    for (const part of readFields(model, field.valueStart, field.end)) if (part.number === 1) outputs.push(textOf(part))
  }
  return { nodes, outputs }
}

/**
 * Keeps the position of the node's tag, not of its content, because writeNode produces a tag and
 * length of its own.
 */
function readNode(model: Uint8Array, { start, valueStart, end }: Field, textOf: (field: Field) => string): GraphNode {
  const attributes: Record<string, { int?: number; ints: number[] }> = {}
  const node: GraphNode = { inputs: [], outputs: [], name: '', operator: '', attributes, start, end }
  for (const field of readFields(model, valueStart, end)) {
    if (field.number === 1) node.inputs.push(textOf(field))
    else if (field.number === 2) node.outputs.push(textOf(field))
    else if (field.number === 3) node.name = textOf(field)
    else if (field.number === 4) node.operator = textOf(field)
    else if (field.number === 5) {
      // The name becomes the key, and what remains is the value.
      const { name, ...value } = readAttribute(model, field, textOf)
      attributes[name] = value
    }
  }
  return node
}

function readAttribute(model: Uint8Array, attribute: Field, textOf: (field: Field) => string) {
  const found: { name: string; int?: number; ints: number[] } = { name: '', ints: [] }
  for (const field of readFields(model, attribute.valueStart, attribute.end)) {
    if (field.number === 1) found.name = textOf(field)
    else if (field.number === 3) [found.int] = readVarint(model, field.valueStart)
    else if (field.number === 8) {
      // The file holds a list either packed into one field or with a field for each value.
      for (let offset = field.valueStart; offset < field.end;) {
        // A value with a field of its own fills it exactly, so the loop runs once. A packed 01 00
        // takes two rounds and gives [1, 0].
        const [value, next] = readVarint(model, offset)
        found.ints.push(value)
        offset = next
      }
    }
  }
  return found
}

/**
 * The reverse of readVarint, for whole numbers from 0 up: 300 gives 300 % 128 + 128 = 172, then 2.
 * The high bit marks that another byte follows.
 */
function writeVarint(value: number): number[] {
  const bytes: number[] = []
  let rest = value
  for (; rest > 127; rest = Math.floor(rest / 128)) bytes.push((rest % 128) + 128)
  return [...bytes, rest]
}

function join(parts: readonly (Uint8Array | readonly number[])[]): Bytes {
  // The total length comes first, since a typed array can't grow. The result is a copy that shares
  // no memory with the parts.
  const joined = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let offset = 0
  for (const part of parts) {
    joined.set(part, offset)
    offset += part.length
  }
  return joined
}

const lengthDelimited = (field: number, value: Uint8Array): Bytes =>
  join([writeVarint(field * 8 + 2), writeVarint(value.length), value])
/**
 * Encoding comes before measuring, because the length counts UTF-8 bytes, not characters.
 */
const textField = (field: number, value: string): Bytes => lengthDelimited(field, encoder.encode(value))
const numberField = (field: number, value: number): Bytes => join([writeVarint(field * 8), writeVarint(value)])

/** @uncalled */
export const writeIntAttribute = (name: string, value: number): Bytes =>
  join([textField(1, name), numberField(3, value), numberField(20, 2)])

/** @uncalled */
export const writeIntsAttribute = (name: string, values: readonly number[]): Bytes =>
  join([textField(1, name), ...values.map((value) => numberField(8, value)), numberField(20, 7)])

/** @uncalled */
export const writeNode = (
  { inputs, outputs, name, operator }: Pick<GraphNode, 'inputs' | 'outputs' | 'name' | 'operator'>,
  attributes: readonly Bytes[] = [],
): Bytes =>
  lengthDelimited(
    1,
    join([
      ...inputs.map((input) => textField(1, input)),
      ...outputs.map((output) => textField(2, output)),
      textField(3, name),
      textField(4, operator),
      ...attributes.map((attribute) => lengthDelimited(5, attribute)),
    ]),
  )

/** Writes a constant: a list of 64-bit integers that nodes can name as an input. @uncalled */
export function writeConstant(name: string, values: readonly number[]): Bytes {
  const raw = new Uint8Array(values.length * 8)
  const view = new DataView(raw.buffer)
  // ONNX stores raw tensor data in little-endian order, hence `true`. BigInt throws for a value
  // with a fraction.
  values.forEach((value, index) => view.setBigInt64(index * 8, BigInt(value), true))
  // One dimension as long as the list, element type 7 for 64-bit integers, then name and data. The
  // result is field 5 of the graph, where ONNX keeps its constants.
  const tensor = [numberField(1, values.length), numberField(2, 7), textField(8, name), lengthDelimited(9, raw)]
  return lengthDelimited(5, join(tensor))
}

/** Writes the model with the changed graph, and copies everything around the graph. */
export function rebuildModel(model: Bytes, { replacements, additions }: GraphChange): Bytes {
  const graph = findGraph(model)
  const parts: Uint8Array[] = []
  // Everything before this position is already in `parts` or replaced.
  let copied = graph.valueStart
  // A map keeps the order of insertion, but the copying moves forward only. Without sorting, a
  // later node listed first would put stretches of the model in the wrong order or twice.
  for (const [node, replacement] of [...replacements].toSorted(([a], [b]) => a.start - b.start)) {
    parts.push(model.subarray(copied, node.start), replacement)
    copied = node.end
  }
  parts.push(model.subarray(copied, graph.end), ...additions)
  // The graph's length stands before its content, so it is counted anew after the changes. The old
  // tag and length, from graph.start to graph.valueStart, are left out for the same reason.
  const length = parts.reduce((sum, part) => sum + part.length, 0)
  const tag = [graphField * 8 + 2, ...writeVarint(length)]
  return join([model.subarray(0, graph.start), tag, ...parts, model.subarray(graph.end)])
}

/** Answers the changes that a graph needs to run on the graphics processor, or null for none. */
type GraphRewrite = (graph: ModelGraph) => GraphChange | null

/** Empty, because the current model runs on the graphics processor as it is. */
const rewrites: readonly GraphRewrite[] = []

/**
 * Each step sees the result of the one before. With no steps, or where all answer null, the caller
 * gets the same array back, not a copy.
 */
export function rewriteForGpu(model: Bytes, steps: readonly GraphRewrite[] = rewrites): Bytes {
  return steps.reduce((current, rewrite) => {
    const change = rewrite(readGraph(current))
    return change ? rebuildModel(current, change) : current
  }, model)
}
