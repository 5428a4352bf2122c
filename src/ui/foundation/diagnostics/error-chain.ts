const maxDepth = 8

/** Follows the causes of an error; stops at a loop, and where somebody could go on for ever. */
function* walkCauses(error: Error): Generator<object> {
  const seen = new Set<object>()
  for (let current: unknown = error; isObject(current) && !seen.has(current) && seen.size < maxDepth;) {
    seen.add(current)
    yield current
    current = (current as { cause?: unknown }).cause
  }
}

/** The stacks of an error and of what caused it, one below the other; nothing for what is no error. */
export function describeCauseChain(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined
  try {
    const [, ...causes] = walkCauses(error)
    const lines = causes.map((cause) => `Caused by: ${(cause instanceof Error && cause.stack) || describeValue(cause)}`)
    return [...(error.stack ? [error.stack] : []), ...lines].join('\n') || undefined
  } catch {
    return error.stack
  }
}

/** Puts `cause` below the last cause of the error, unless it is there. */
export function attachCause(error: Error, cause: Error): void {
  const chain = [...walkCauses(error)]
  if (chain.includes(cause)) return
  const last = chain.at(-1) as { cause?: unknown }
  // A chain that was cut short, or ends in a loop or a text, has no free end.
  if (last.cause === undefined) last.cause = cause
}

export function describeValue(value: unknown): string {
  if (value instanceof Error) return `${value.name}: ${value.message}`
  if (!isObject(value)) return String(value)
  try {
    return JSON.stringify(value) ?? 'unknown'
  } catch {
    return Object.prototype.toString.call(value)
  }
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null
