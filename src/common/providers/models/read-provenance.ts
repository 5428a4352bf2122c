/** Which capture a read result came from. Results with one `captureId` were read together. */
export interface ReadProvenance {
  /** Milliseconds since the epoch. */
  readonly capturedAt: number
  readonly captureId: string
}

/** Under a symbol the record survives a spread and stays out of JSON. */
const provenanceKey = Symbol('readProvenance')

const provenanceOfFrozen = new WeakMap<object, ReadProvenance>()

/** To be taken just before a request is sent. */
export const captureReadProvenance = (): ReadProvenance => ({ capturedAt: Date.now(), captureId: crypto.randomUUID() })

export function readProvenanceOf(value: unknown): ReadProvenance | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  return (value as { [provenanceKey]?: ReadProvenance })[provenanceKey] ?? provenanceOfFrozen.get(value)
}

/** Marks the result and every object in it. The first stamp of an object wins. */
export function stampReadProvenance<Result>(result: Result, { capturedAt, captureId }: ReadProvenance): Result {
  const provenance = Object.freeze({ capturedAt, captureId })
  const visited = new Set<object>()
  const stack: unknown[] = [result]
  while (stack.length > 0) {
    const value = stack.pop()
    if (typeof value !== 'object' || value === null || visited.has(value)) continue
    visited.add(value)
    attach(value, provenance)
    if (ArrayBuffer.isView(value)) continue
    for (const member of Array.isArray(value) ? value : Object.values(value)) {
      if (typeof member === 'object' && member !== null) stack.push(member)
    }
  }
  return result
}

/** Gives a model the provenance of the raw record that it was built from, and answers the model. */
export function carryReadProvenance<Model extends object>(model: Model, raw: unknown): Model {
  const provenance = readProvenanceOf(raw)
  if (provenance) attach(model, provenance)
  return model
}

function attach(value: object, provenance: ReadProvenance): void {
  if (readProvenanceOf(value)) return
  if (Object.isExtensible(value)) Object.defineProperty(value, provenanceKey, { value: provenance, enumerable: true })
  else provenanceOfFrozen.set(value, provenance)
}
