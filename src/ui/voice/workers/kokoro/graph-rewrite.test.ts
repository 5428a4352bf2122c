/*
 * Checks graph rewriting on a tiny model: what the reader finds, what the runtime computes before
 * and after a rewrite, and which errors malformed bytes raise.
 */
import * as runtime from 'onnxruntime-web'
import { expect, test } from 'vitest'
import { encodeGraph } from '#test/kit/voice/graph.ts'
import {
  readGraph,
  rewriteForGpu,
  writeConstant,
  writeIntAttribute,
  writeIntsAttribute,
  writeNode,
} from './graph-rewrite.ts'

/**
 * For x = [[1, 2], [3, 4]] this transposes to [[1, 3], [2, 4]], doubles to [[2, 6], [4, 8]] and
 * stacks that twice along axis 0.
 */
const model = Uint8Array.from(
  encodeGraph({
    inputs: [{ name: 'x', type: 'int64', dims: [2, 2] }],
    outputs: [{ name: 'y', type: 'int64', dims: ['a', 'b'] }],
    nodes: [
      { op: 'Transpose', inputs: ['x'], outputs: ['t'], attributes: { perm: [1, 0] } },
      { op: 'Add', inputs: ['t', 't'], outputs: ['s'] },
      { op: 'Concat', inputs: ['s', 's'], outputs: ['y'], attributes: { axis: 0 } },
    ],
  }),
)

async function run(bytes: Uint8Array): Promise<number[]> {
  const session = await runtime.InferenceSession.create(bytes)
  const x = new runtime.Tensor('int64', BigInt64Array.from([1, 2, 3, 4], BigInt), [2, 2])
  const { y } = await session.run({ x })
  return Array.from(y!.data as BigInt64Array, Number)
}

test('nodes of a model are replaced, and the runtime runs what comes of it', async () => {
  const { nodes, outputs } = readGraph(model)
  expect([outputs, nodes.map(({ operator }) => operator)]).toEqual([['y'], ['Transpose', 'Add', 'Concat']])
  expect(nodes[0]).toMatchObject({ inputs: ['x'], outputs: ['t'], attributes: { perm: { ints: [1, 0] } } })
  expect(nodes[2]!.attributes.axis).toEqual({ int: 0, ints: [] })
  expect(await run(model)).toEqual([2, 6, 4, 8, 2, 6, 4, 8])

  // The map lists the nodes out of file order, so the rebuild has to sort them. Now perm [0, 1]
  // leaves x as it is, 10 is added instead of doubling, and axis 1 joins the copies side by side.
  // The second step answers null and must keep the bytes of the first.
  const rewritten = rewriteForGpu(model, [
    ({ nodes: [transpose, add, concat] }) => ({
      replacements: new Map([
        [concat!, writeNode(concat!, [writeIntAttribute('axis', 1)])],
        [transpose!, writeNode(transpose!, [writeIntsAttribute('perm', [0, 1])])],
        [add!, writeNode({ ...add!, inputs: ['t', 'ten'] })],
      ]),
      additions: [writeConstant('ten', [10])],
    }),
    () => null,
  ])
  expect(await run(rewritten)).toEqual([11, 12, 11, 12, 13, 14, 13, 14])
})

// 0x80 announces a further byte that doesn't come, 0x0b is 11 and so field 1 with wire type 3, and
// 0x08 0x01 is a whole field 1 with no field 7 after it.
test.each([
  ['Truncated varint', [0x80]],
  ['Unsupported protobuf wire type 3', [0x0b]],
  ['Model has no graph', [0x08, 0x01]],
])('%s', (message, bytes) => expect(() => readGraph(Uint8Array.from(bytes))).toThrow(message))
