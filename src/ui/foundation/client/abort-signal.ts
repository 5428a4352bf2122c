let callersSignal: AbortSignal | undefined

/**
 * Gives a group's methods with the signal passed to each call: `withAbortSignal(client.git, { signal }).status(path)`.
 * Queries pass what their function gets, so that a cancelled query ends its request as well.
 */
export function withAbortSignal<Group extends object>(group: Group, { signal }: { signal?: AbortSignal }): Group {
  if (!signal) return group
  return new Proxy(group, {
    get(target, name) {
      const method: unknown = Reflect.get(target, name)
      if (typeof method !== 'function') return method
      return (...args: unknown[]) => {
        const outerSignal = callersSignal
        callersSignal = signal
        try {
          return method.apply(target, args) as unknown
        } finally {
          callersSignal = outerSignal
        }
      }
    },
  })
}

/** For clients: the signal of the call that is being made. It must be taken before the first `await`. */
export const takeCallersSignal = (): AbortSignal | undefined => callersSignal
