/** Which capture a read result came from. Results with one `captureId` were read together. */
export interface ReadProvenance {
  /** Milliseconds since the epoch. */
  readonly capturedAt: number
  readonly captureId: string
}

/** Under a symbol the record survives a spread and stays out of JSON. */
const provenanceKey = Symbol('readProvenance')

type Stamped = { [provenanceKey]?: ReadProvenance }

const provenanceOfFrozen = new WeakMap<object, ReadProvenance>()

/** Notes when a read was made. To be taken just before its request is sent. */
export const captureReadProvenance = (): ReadProvenance => ({ capturedAt: Date.now(), captureId: crypto.randomUUID() })

export function readProvenanceOf(value: unknown): ReadProvenance | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  return (value as Stamped)[provenanceKey] ?? (Object.isExtensible(value) ? undefined : provenanceOfFrozen.get(value))
}

/** Marks the result and every object in it. The first stamp of an object wins. */
export function stampReadProvenance<Result>(result: Result, { capturedAt, captureId }: ReadProvenance): Result {
  const provenance = Object.freeze({ capturedAt, captureId })
  // This call's own stamp marks an object as visited, so only those stamped earlier need remembering.
  const stampedEarlier = new Set<object>()
  const stack: object[] = []
  const visit = (value: unknown) => {
    if (typeof value !== 'object' || value === null) return
    const known = readProvenanceOf(value)
    if (known === provenance || (known && stampedEarlier.has(value))) return
    if (known) stampedEarlier.add(value)
    else attach(value, provenance)
    stack.push(value)
  }
  visit(result)
  for (let value = stack.pop(); value; value = stack.pop()) {
    if (Array.isArray(value)) for (let i = 0; i < value.length; i++) visit(value[i])
    else if (!ArrayBuffer.isView(value)) for (const key in value) visit(value[key as keyof object])
  }
  return result
}

/** Gives a model the provenance of the raw record that it was built from, and answers the model. */
export function carryReadProvenance<Model extends object>(model: Model, raw: unknown): Model {
  const provenance = readProvenanceOf(raw)
  if (provenance && !readProvenanceOf(model)) attach(model, provenance)
  return model
}

function attach(value: object, provenance: ReadProvenance): void {
  if (Object.isExtensible(value)) (value as Stamped)[provenanceKey] = provenance
  else provenanceOfFrozen.set(value, provenance)
}
