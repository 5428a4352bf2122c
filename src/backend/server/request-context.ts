import { AsyncLocalStorage } from 'node:async_hooks'
import type { ConnectionRole } from '#common/server/access.ts'

/** Who sent the request that is being answered. */
export interface RequestContext {
  role: ConnectionRole
  /** The user of the owner's account to whom the calling device belongs; null when that isn't known. */
  ownerAccountDeviceUserId: string | null
  /** The remote session of a browser or a paired device; null for a window of this machine's desktop. */
  sessionId: string | null
  /** The remote sessions that are connected now; absent when no server is running. */
  connectedSessionIds?: () => ReadonlySet<string>
  /**
   * The id that `getCallerId` answers to the calling page. By it, a page recognises the events that are meant for it.
   */
  callerId?: string
  /** The address from which the calling page was served, if its browser tells that. */
  pageOrigin?: string
  /** The calling page, for things that it holds only while it is connected, such as views of terminals. */
  connection?: { connectionId: string; principal: string }
}

const desktopContext: RequestContext = { role: 'owner', ownerAccountDeviceUserId: null, sessionId: null }
const contexts = new AsyncLocalStorage<RequestContext>()

/**
 * The context of the present request. It is available from the beginning of a handler to its end, across every `await`.
 */
export const currentRequestContext = (): RequestContext => contexts.getStore() ?? desktopContext

export const runInRequestContext = <Result>(context: RequestContext, handle: () => Result): Result =>
  contexts.run(context, handle)
