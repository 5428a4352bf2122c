/** The model's token embeddings: for each token a row of whole numbers from -127 to 127, and a scale. */
export interface Embeddings {
  /**
   * Row after row: token `id` begins at `id * size`.
   */
  values: Int8Array
  scales: Float32Array
  size: number
}

export function readEmbeddings(values: ArrayBuffer, scales: ArrayBuffer): Embeddings {
  // A scale takes four bytes and a value one, so 40 bytes of scales mean 10 tokens, and 80 bytes
  // of values then make rows of 8. Without scales the division gives no whole number and is
  // refused.
  const tokens = scales.byteLength / 4
  const size = values.byteLength / tokens
  if (!Number.isInteger(size) || size === 0) throw new Error('The token embeddings of the Qwen model are damaged')
  return { values: new Int8Array(values), scales: new Float32Array(scales), size }
}

export function embedTokens(ids: readonly number[], { values, scales, size }: Embeddings): Float32Array<ArrayBuffer> {
  const embedded = new Float32Array(ids.length * size)
  for (const [row, id] of ids.entries()) {
    // An id outside the table finds no scale.
    const scale = scales[id]
    if (scale === undefined) throw new Error(`The Qwen model has no token ${id}`)
    for (let n = 0; n < size; n++) embedded[row * size + n] = values[id * size + n]! * scale
  }
  return embedded
}
