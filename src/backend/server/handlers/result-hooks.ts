type Operation = (...args: unknown[]) => unknown

/** By the name of an operation: what becomes of its results. */
export type ResultHooks = Record<string, (result: never) => unknown>

/** The same operations, with each result passed through the hook of the operation's name. */
export function chainResultHooks<Handlers extends object>(handlers: Handlers, hooks: ResultHooks = {}): Handlers {
  const operations = handlers as Record<string, unknown>
  const hooked = Object.entries(hooks).flatMap(([name, hook]) => {
    const operation = operations[name]
    if (typeof hook !== 'function' || typeof operation !== 'function') return []
    const chained = (...args: unknown[]) => {
      const result = (operation as Operation).apply(handlers, args)
      return result instanceof Promise ? result.then(hook as Operation) : (hook as Operation)(result)
    }
    return [[name, chained] as const]
  })
  return hooked.length === 0 ? handlers : { ...handlers, ...Object.fromEntries(hooked) }
}
