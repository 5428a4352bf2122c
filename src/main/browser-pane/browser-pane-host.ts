import type { PageOperationResult } from '#common/browser/operations.ts'
import { parsePageOperation, parsePageUrl } from '#common/browser/parse-operation.ts'
import type { GuestBrowser, GuestPage } from '#platform/guest-browser.ts'
import { BrowserOperationError, tabClosed } from './errors.ts'
import { waitForMainFrameLoad } from './page-reads.ts'
import { createPopupGate } from './popup-gate.ts'
import { createBrowserTabDriver, type BrowserTabDriver } from './tab-driver.ts'

/** Holds the pages behind the tabs of the browser pane, each with its driver. Windows own the tabs and name them. */
export interface BrowserPaneHost {
  /** Makes a page for `attach`, and answers its content id once it has loaded or had its time. */
  openPage(url: string, profile: string): Promise<string>
  /** False when there is no such page, or either of the two belongs to another already. */
  attach(tabId: string, contentId: string): boolean
  /** Checks the operation first. Never fails. */
  run(tabId: string, operation: unknown): Promise<PageOperationResult>
  /** The page behind a tab, for what the person does there. */
  pageOf(tabId: string): GuestPage | undefined
  setWaiting(tabId: string, isWaiting: boolean): void
  /** An agent does something in the page now. */
  isActing(tabId: string): boolean
  /** The windows that its page opened go with it, unless they have become tabs. */
  close(tabId: string): Promise<void>
}

export interface OpenedWindow {
  openerTabId: string
  contentId: string
  kind: 'popup' | 'tab'
}

export function createBrowserPaneHost({
  guests,
  onWindowOpened,
}: {
  guests: GuestBrowser
  onWindowOpened: (opened: OpenedWindow) => void
}): BrowserPaneHost {
  const tabs = new Map<string, { page: GuestPage; driver: BrowserTabDriver }>()
  const gate = createPopupGate(() => performance.now())
  const isAttached = (page: GuestPage) => tabs.values().some((tab) => tab.page === page)

  function admitWindow(openerTabId: string, opener: GuestPage, page: GuestPage, kind: OpenedWindow['kind']): void {
    if (!gate.admit(openerTabId, kind)) return void page.close()
    const stopFollowing = opener.on('destroyed', () => void (isAttached(page) || page.close()))
    page.on('destroyed', stopFollowing)
    if (kind === 'popup') {
      gate.popupOpened(openerTabId)
      page.on('destroyed', () => gate.popupClosed(openerTabId))
    }
    onWindowOpened({ openerTabId, contentId: page.contentId, kind })
  }

  return {
    async openPage(url, profile) {
      const address = parsePageUrl(url)
      if (!address.ok) throw new BrowserOperationError(address.error.code, address.error.message)
      const page = await guests.openPage(address.value, profile)
      await waitForMainFrameLoad(page)
      return page.contentId
    },
    attach(tabId, contentId) {
      const page = guests.findPage(contentId)
      if (!page || page.isDestroyed()) return false
      if (tabs.has(tabId) || isAttached(page)) return tabs.get(tabId)?.page === page
      const driver = createBrowserTabDriver(tabId, page)
      tabs.set(tabId, { page, driver })
      page.on('window-opened', (opened, kind) => admitWindow(tabId, page, opened, kind))
      page.on('destroyed', () => {
        driver.end()
        tabs.delete(tabId)
      })
      return true
    },
    async run(tabId, operation) {
      const parsed = parsePageOperation(operation)
      if (!parsed.ok) return parsed
      return tabs.get(tabId)?.driver.runPageOperation(parsed.value) ?? { ok: false, error: tabClosed().error }
    },
    pageOf: (tabId) => tabs.get(tabId)?.page,
    isActing: (tabId) => tabs.get(tabId)?.driver.isActing() ?? false,
    setWaiting: (tabId, isWaiting) => tabs.get(tabId)?.driver.setWaiting(isWaiting),
    close: async (tabId) => tabs.get(tabId)?.page.close(),
  }
}
