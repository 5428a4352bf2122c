import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import { addBrowserTab, closeBrowserTab, findBrowserTab, updateBrowserTab, type NewBrowserTab } from './tabs.ts'

const attaching = new Map<string, Promise<void>>()

/** Opens a tab as the session's current one. `ready` rejects when the address can't be reached. */
export function openBrowserTab(
  host: HostAgentBrowser,
  { contentId, ...tab }: NewBrowserTab & { contentId?: string },
): { tabId: string; ready: Promise<void> } {
  const tabId = addBrowserTab(tab)
  return { tabId, ready: attachEmbeddedPage(host, tabId, contentId) }
}

/** Opens the page of a tab, or opens it again after it was lost. `contentId` names a page that exists already. */
export function attachEmbeddedPage(host: HostAgentBrowser, tabId: string, contentId?: string): Promise<void> {
  if (findBrowserTab(tabId)?.attached) return Promise.resolve()
  return attaching.getOrInsertComputed(tabId, () =>
    attach(host, tabId, contentId).finally(() => attaching.delete(tabId)),
  )
}

async function attach(host: HostAgentBrowser, tabId: string, opened: string | undefined): Promise<void> {
  updateBrowserTab(tabId, { isLost: false })
  try {
    const contentId = opened ?? (await host.openPage(findBrowserTab(tabId)?.profile ?? ''))
    if (!(await host.attach(tabId, contentId))) throw new Error('The page has gone. Open it again.')
  } catch (err) {
    updateBrowserTab(tabId, { isLost: true, loading: false })
    throw err
  }
  const tab = findBrowserTab(tabId)
  if (!tab) {
    // The tab was closed while its page opened.
    await host.detach(tabId)
    return
  }
  updateBrowserTab(tabId, { attached: true })
  if (opened === undefined && tab.url !== 'about:blank') await host.go(tabId, { url: tab.url })
}

/** Keeps the stored tabs in line with their pages, until the answered function is called. */
export function followPages(host: HostAgentBrowser): () => void {
  const stops = [
    host.onPageChanged(({ id, state }) => {
      const { url, ...rest } = state
      // Before its first document, a page reports `about:blank` and not the address to which it is going.
      updateBrowserTab(id, state.documents === 0 && url === 'about:blank' ? rest : state)
    }),
    host.onPageClosed(({ id, isBrowserGone }) => {
      updateBrowserTab(id, { attached: false, isLost: isBrowserGone, loading: false, emulated: null })
      if (!isBrowserGone) closeBrowserTab(id)
    }),
    host.onPageOpened(({ openerId, contentId, url }) => {
      const opener = findBrowserTab(openerId)
      if (!opener) return
      const { ready } = openBrowserTab(host, { ...opener, url, contentId })
      // A failure shows in the tab, which says that its page is lost.
      ready.catch(() => {})
    }),
  ]
  return () => stops.forEach((stop) => stop())
}
