const waitMs = 1000

/** What the main process knows of a place where a menu opens, such as a misspelled word. */
export type MenuContext = unknown

/**
 * Brings together a menu that the person opens in the page and what the main process knows of it. Either may come first,
 * and the page asks last. What a script makes up gets nothing.
 */
export interface ContextMenuHandOff {
  notifyContext: (context: MenuContext) => void
  observeTrustedContextMenu: (event: Pick<Event, 'isTrusted'>) => void
  takeContext: () => Promise<MenuContext>
}

/** Settles once; later answers are ignored. */
type Request = PromiseWithResolvers<MenuContext>

export function contextMenuHandOff(): ContextMenuHandOff {
  let contexts: { context: MenuContext }[] = []
  /** Observed, and not yet asked for by the page. */
  let menus: Request[] = []
  const waiting = new Set<Request>()

  const settle = (request: Request, context?: MenuContext) => {
    waiting.delete(request)
    request.resolve(context)
  }
  const expire = (request: Request) => {
    settle(request)
    menus = menus.filter((each) => each !== request)
  }

  return {
    notifyContext(context) {
      const [first] = waiting
      if (first) return settle(first, context)
      const entry = { context }
      contexts.push(entry)
      setTimeout(() => (contexts = contexts.filter((each) => each !== entry)), waitMs)
    },

    observeTrustedContextMenu({ isTrusted }) {
      if (!isTrusted) contexts = []
      for (const request of [...menus, ...waiting]) expire(request)
      if (!isTrusted) return

      const request: Request = Promise.withResolvers()
      const unclaimed = contexts.shift()
      if (unclaimed) settle(request, unclaimed.context)
      else waiting.add(request)
      menus.push(request)
      setTimeout(expire, waitMs, request)
    },

    async takeContext() {
      return menus.shift()?.promise
    },
  }
}
