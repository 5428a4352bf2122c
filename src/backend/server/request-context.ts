import { AsyncLocalStorage } from 'node:async_hooks'
import type { ConnectionRole } from '#common/server/access.ts'

/** Who makes the request that is being served. */
export interface RequestContext {
  role: ConnectionRole
  /** The user of the owner's account to whom the calling device belongs, where that is known. */
  ownerAccountDeviceUserId: string | null
  /** The remote session of a browser or a paired device; null for a window of this machine's desktop. */
  sessionId: string | null
  /** The remote sessions that are connected now; absent where no server runs. */
  connectedSessionIds?: () => ReadonlySet<string>
  /** What the calling page's `getCallerId` answers, on either road: by it a page knows the events that are meant for it. */
  callerId?: string
  /** Where the calling page was served from, if its browser says so. */
  pageOrigin?: string
  /** The page that calls, for what it holds only as long as it is connected, such as views of terminals. */
  connection?: { connectionId: string; principal: string }
}

const desktopContext: RequestContext = { role: 'owner', ownerAccountDeviceUserId: null, sessionId: null }
const contexts = new AsyncLocalStorage<RequestContext>()

/** Holds from the start of a handler to its end, across every `await` in it. */
export const currentRequestContext = (): RequestContext => contexts.getStore() ?? desktopContext

export const runInRequestContext = <Result>(context: RequestContext, handle: () => Result): Result =>
  contexts.run(context, handle)
