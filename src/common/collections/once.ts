/** Reads at the first call, and answers the same from then on. */
export function once<Value>(read: () => Value): () => Value {
  let known: { value: Value } | undefined
  return () => (known ??= { value: read() }).value
}
