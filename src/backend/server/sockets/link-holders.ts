/** Decides which window or page opens a link to something in Orvane. */
export interface DeepLinkRouter {
  /** Registers a window or page. Answers the links that came while there was none to open them. */
  declare(holder: string, declaration: unknown): string[] | undefined
  receives(holder: string, link: string): boolean
  release(holder: string): void
}

/** Lets served pages open links. A page is registered for as long as it has a socket. */
export interface SocketLinkHolders {
  connected(clientId: string, socket: object): void
  disconnected(clientId: string, socket: object): void
  declare(clientId: string, declaration: unknown): { held: boolean; missed: string[] }
  receives(clientId: string, link: string): boolean
  releaseAll(): void
}

/** @uncalled */
export function createSocketLinkHolders(router: DeepLinkRouter): SocketLinkHolders {
  const sockets = new Map<string, Set<object>>()
  const holderOf = (clientId: string) => `ws:${clientId}`

  return {
    connected: (clientId, socket) => void sockets.set(clientId, (sockets.get(clientId) ?? new Set()).add(socket)),
    disconnected(clientId, socket) {
      const open = sockets.get(clientId)
      if (!open?.delete(socket) || open.size > 0) return
      sockets.delete(clientId)
      router.release(holderOf(clientId))
    },
    declare(clientId, declaration) {
      if (!sockets.has(clientId)) return { held: false, missed: [] }
      return { held: true, missed: router.declare(holderOf(clientId), declaration) ?? [] }
    },
    receives: (clientId, link) => router.receives(holderOf(clientId), link),
    releaseAll() {
      for (const clientId of sockets.keys()) router.release(holderOf(clientId))
      sockets.clear()
    },
  }
}
