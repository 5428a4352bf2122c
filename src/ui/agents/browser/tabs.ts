import type { BrowserOperation, BrowserTab, Viewport } from '#common/browser/operations.ts'
import type { PageState } from '#common/browser/pages.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

export interface AgentBrowserTab extends PageState {
  tabId: string
  sessionId: string
  /** The desktop holds its page. */
  attached: boolean
  /** Its page could not be opened, or went with its browser. */
  isLost: boolean
  /** The viewport in which an agent wants to see the page. */
  emulated: Viewport | null
}

interface BrowserTabs {
  /** In the order in which they were made. */
  tabs: readonly AgentBrowserTab[]
  /** On which a session's tools act by default. */
  currentBySession: ReadonlyMap<string, string>
  /** What an agent does in a tab now. */
  busy: ReadonlyMap<string, { kind: BrowserOperation['kind'] }>
  /** The sessions whose browser pane is open. */
  paneOpen: ReadonlySet<string>
}

const noTabs: BrowserTabs = { tabs: [], currentBySession: new Map(), busy: new Map(), paneOpen: new Set() }

/** One per window, and only in its memory. Replaced as a whole by each change. */
export const browserTabStore = createPageValue(noTabs)

const change = (fields: Partial<BrowserTabs>) => browserTabStore.set({ ...browserTabStore.read(), ...fields })

function without<Key, Value>(map: ReadonlyMap<Key, Value>, keys: Iterable<Key>): ReadonlyMap<Key, Value> {
  const rest = new Map(map)
  for (const key of keys) rest.delete(key)
  return rest
}

export const findBrowserTab = (tabId: string): AgentBrowserTab | undefined =>
  browserTabStore.read().tabs.find((tab) => tab.tabId === tabId)

export function currentBrowserTab({ tabs, currentBySession }: BrowserTabs, sessionId: string) {
  const tabId = currentBySession.get(sessionId)
  return tabs.find((tab) => tab.tabId === tabId)
}

/** As agents get to know it. */
export function summarizeTab({ tabId, sessionId, url, title, loading }: AgentBrowserTab): BrowserTab {
  return { tabId, url, title, loading, current: browserTabStore.read().currentBySession.get(sessionId) === tabId }
}

export function addBrowserTab(sessionId: string, url: string): string {
  const { tabs, currentBySession } = browserTabStore.read()
  const tab: AgentBrowserTab = {
    tabId: crypto.randomUUID(),
    sessionId,
    url,
    title: '',
    loading: url !== 'about:blank',
    documents: 0,
    canGoBack: false,
    canGoForward: false,
    crashed: false,
    dialog: null,
    choice: null,
    attached: false,
    isLost: false,
    emulated: null,
  }
  change({ tabs: [...tabs, tab], currentBySession: new Map(currentBySession).set(sessionId, tab.tabId) })
  return tab.tabId
}

export function updateBrowserTab(tabId: string, fields: Partial<AgentBrowserTab>): void {
  if (!findBrowserTab(tabId)) return
  change({ tabs: browserTabStore.read().tabs.map((tab) => (tab.tabId === tabId ? { ...tab, ...fields } : tab)) })
}

export function selectBrowserTab({ sessionId, tabId }: Pick<AgentBrowserTab, 'sessionId' | 'tabId'>): void {
  change({ currentBySession: new Map(browserTabStore.read().currentBySession).set(sessionId, tabId) })
}

export function setBrowserPaneOpen(sessionId: string, isOpen: boolean): void {
  const paneOpen = new Set(browserTabStore.read().paneOpen)
  if (isOpen) paneOpen.add(sessionId)
  else paneOpen.delete(sessionId)
  change({ paneOpen })
}

/** Answers what ends it. An agent's second operation on the tab, which the driver refuses, changes nothing here. */
export function markBusy(tabId: string, kind: BrowserOperation['kind']): () => void {
  const { busy } = browserTabStore.read()
  if (busy.has(tabId)) return () => {}
  change({ busy: new Map(busy).set(tabId, { kind }) })
  return () => change({ busy: without(browserTabStore.read().busy, [tabId]) })
}

/** Closes its page as well. False when there is no such tab. */
export function closeBrowserTab(tabId: string): boolean {
  const { tabs, currentBySession, busy } = browserTabStore.read()
  const closed = findBrowserTab(tabId)
  if (!closed) return false
  const { sessionId } = closed
  const rest = tabs.filter((tab) => tab !== closed)
  const next = rest.findLast((tab) => tab.sessionId === sessionId)
  const wasCurrent = currentBySession.get(sessionId) === tabId
  change({
    tabs: rest,
    busy: without(busy, [tabId]),
    ...(wasCurrent && {
      currentBySession: next
        ? new Map(currentBySession).set(sessionId, next.tabId)
        : without(currentBySession, [sessionId]),
    }),
  })
  detachPage(closed)
  return true
}

/** For a session that goes away. */
export function closeSessionBrowserTabs(sessionId: string): void {
  const { tabs, currentBySession, busy, paneOpen } = browserTabStore.read()
  const closed = tabs.filter((tab) => tab.sessionId === sessionId)
  if (closed.length === 0 && !paneOpen.has(sessionId)) return
  change({
    tabs: tabs.filter((tab) => tab.sessionId !== sessionId),
    currentBySession: without(currentBySession, [sessionId]),
    busy: without(
      busy,
      closed.map(({ tabId }) => tabId),
    ),
    paneOpen: new Set([...paneOpen].filter((id) => id !== sessionId)),
  })
  closed.forEach(detachPage)
}

function detachPage({ tabId, attached }: AgentBrowserTab): void {
  // The page has gone already, or goes with its window.
  if (attached)
    getHostBridge()
      ?.agentBrowser?.detach(tabId)
      .catch(() => {})
}
