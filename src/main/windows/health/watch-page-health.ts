import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ShellWindow } from '#platform/window.ts'
import { isTrustedLocalUrl } from '../outside-addresses.ts'
import type { PageRedials } from './page-redials.ts'

/** Knows which pages show a document that loaded and lives. */
export interface PageIntact {
  committed(pageId: number): void
  failed(pageId: number, isMainFrame: boolean, errorCode: string): void
  gone(pageId: number): void
  has(pageId: number): boolean
}

/** Another load took its place, and the document before it stays. */
export const isAbortedLoad = (errorCode: string): boolean => /aborted/i.test(errorCode)

/** `intact` forgets closed pages by itself. */
export const createPageIntact = (intact: Set<number>): PageIntact => ({
  committed: (pageId) => void intact.add(pageId),
  failed(pageId, isMainFrame, errorCode) {
    if (isMainFrame && !isAbortedLoad(errorCode)) intact.delete(pageId)
  },
  gone: (pageId) => void intact.delete(pageId),
  has: (pageId) => intact.has(pageId),
})

export interface PageHealthOptions {
  pageIntact: PageIntact
  pageRedials: PageRedials
  /** Pages that show another machine's document. */
  remoteSenderIds: Set<number>
  presenceMayHaveChanged: () => void
  endPageLoadRetry: (windowId: number) => void
  navigationLog: ScopedLogger
}

export function watchPageHealth({ id: windowId, page }: ShellWindow, options: PageHealthOptions): void {
  const { pageIntact, pageRedials, remoteSenderIds, navigationLog } = options

  /** Back from a server's page must not lead to the local one that stood in for it. */
  const pruneHistory = async () => {
    const entries = await page.history.entries()
    if (!entries.some(({ url }) => isTrustedLocalUrl(url))) return
    await page.history.clear()
    navigationLog.debug('pruned navigation history', { windowId, entries: entries.length })
  }

  page.on('committed', (url, isSameDocument) => {
    if (isSameDocument) return
    const isTrusted = isTrustedLocalUrl(url)
    if (isTrusted) remoteSenderIds.delete(page.id)
    else remoteSenderIds.add(page.id)
    options.presenceMayHaveChanged()
    pageIntact.committed(page.id)
    pageRedials.replaced(page.id)
    options.endPageLoadRetry(windowId)
    if (isTrusted) return
    pruneHistory().catch((err: unknown) => navigationLog.debug('navigation history not pruned', { windowId, err }))
  })
  page.on('loadFailed', ({ isMainFrame, errorCode }) => pageIntact.failed(page.id, isMainFrame, errorCode))
  page.on('gone', () => pageIntact.gone(page.id))
  page.on('destroyed', () => pageRedials.forget(page.id))
}
