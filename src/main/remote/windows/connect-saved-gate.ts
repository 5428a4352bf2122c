import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Page } from '#platform/page.ts'
import type { ConnectionManager } from '../manager/connection-manager.ts'
import { createRecentInputTracker } from './recent-input.ts'
import type { WindowPages } from './window-pages.ts'

/** Answers the saved connection that a page may open now, or says why not. */
export type ConnectSavedGate = (page: Page, id: unknown) => Promise<ConnectionConfig>

/** A host's page may lead the person elsewhere only when they have just asked for it. */
export function createConnectSavedGate({
  manager,
  pages,
  log,
}: {
  manager: ConnectionManager
  pages: WindowPages
  log: ScopedLogger
}): ConnectSavedGate {
  const input = createRecentInputTracker()
  return async (page, id) => {
    const config = typeof id === 'string' ? manager.findSaved(id) : undefined
    if (!config) throw new Error('That host is not saved here any more.')
    const refuse = (reason: string, message: string) => {
      log.warn('connectSaved: refused', { reason, pageId: page.id })
      return new Error(message)
    }
    if (manager.hasInFlightConnect(page.window.id))
      throw refuse('connecting', 'This window is connecting already. Cancel that first.')
    if (!pages.showsLocalPage(page.window) && !(await input.isRecent(page)))
      throw refuse('no-input', 'The page of a host can connect only when you have just clicked in it.')
    input.forget(page)
    return config
  }
}
