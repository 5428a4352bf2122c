type Operation = (...args: unknown[]) => unknown

/** Functions that are called with the results of operations, by the operation's name. */
export type ResultHooks = Record<string, (result: never) => unknown>

/** Operations whose results are passed through the hook with the operation's name. */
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
