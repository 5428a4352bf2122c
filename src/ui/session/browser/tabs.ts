import type { BrowserOperation, BrowserTab, Viewport } from '#common/browser/operations.ts'
import type { PageState, PickedElement } from '#common/browser/pages.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { createUnsavedHold } from '#ui/foundation/unsaved-work.ts'
import { addToDraft } from '../composer/drafts/session-drafts.ts'

export interface AgentBrowserTab extends PageState {
  tabId: string
  sessionId: string
  /** The name of the browser profile, which holds the sign-ins: one for each task, or for a session without a task. */
  profile: string
  /** The person opened the tab for themselves, and not for the agent. */
  isPersons: boolean
  /** The desktop has a page for the tab. */
  attached: boolean
  /** The tab's page could not be opened, or ended with its browser. */
  isLost: boolean
  /** The viewport that an agent has set. */
  emulated: Viewport | null
}

/** A comment on an element of a page, which the person is writing. */
export interface BrowserComment extends PickedElement {
  tabId: string
  text: string
}

interface BrowserTabs {
  /** The oldest tab first. */
  tabs: readonly AgentBrowserTab[]
  /** The id of each session's current tab, on which its tools act by default. */
  currentBySession: ReadonlyMap<string, string>
  /** The operation that an agent runs in a tab, by the tab's id. */
  busy: ReadonlyMap<string, { kind: BrowserOperation['kind'] }>
  /** The tabs in which the person is picking an element. */
  picking: ReadonlySet<string>
  /** The sessions whose browser pane is open. */
  paneOpen: ReadonlySet<string>
  /** The comment being written in each session, until it is sent or discarded. */
  comments: ReadonlyMap<string, BrowserComment>
}

const noTabs: BrowserTabs = {
  tabs: [],
  currentBySession: new Map(),
  busy: new Map(),
  picking: new Set(),
  paneOpen: new Set(),
  comments: new Map(),
}

/** The browser tabs of this window. They are kept in memory only; each change makes a new record. */
export const browserTabStore = createPageValue(noTabs)

const isWritten = ({ text }: BrowserComment) => text.trim() !== ''

const holdPage = createUnsavedHold()
function change(fields: Partial<BrowserTabs>): void {
  const next = { ...browserTabStore.read(), ...fields }
  browserTabStore.set(next)
  // A written comment is unsaved work also while another tab or session is in sight.
  holdPage(next.comments.values().some(isWritten))
}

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

/** The tab on which an agent acts when it names none: its own current tab, or else the one that the person shows it. */
export function defaultBrowserTab(store: BrowserTabs, sessionId: string): AgentBrowserTab | undefined {
  const current = currentBrowserTab(store, sessionId)
  const isAgents = (tab: AgentBrowserTab) => tab.sessionId === sessionId && !tab.isPersons
  return current?.isPersons ? (store.tabs.findLast(isAgents) ?? current) : current
}

/** The description of a tab that agents get. */
export function summarizeTab({ tabId, sessionId, url, title, loading }: AgentBrowserTab): BrowserTab {
  return { tabId, url, title, loading, current: defaultBrowserTab(browserTabStore.read(), sessionId)?.tabId === tabId }
}

export type NewBrowserTab = Pick<AgentBrowserTab, 'sessionId' | 'profile' | 'isPersons' | 'url'>

export function addBrowserTab({ sessionId, profile, isPersons, url }: NewBrowserTab): string {
  const { tabs, currentBySession } = browserTabStore.read()
  const tab: AgentBrowserTab = {
    tabId: crypto.randomUUID(),
    sessionId,
    profile,
    isPersons,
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

function withMember(set: ReadonlySet<string>, member: string, isIn: boolean): ReadonlySet<string> {
  const next = new Set(set)
  if (isIn) next.add(member)
  else next.delete(member)
  return next
}

export const setBrowserPaneOpen = (sessionId: string, isOpen: boolean): void =>
  change({ paneOpen: withMember(browserTabStore.read().paneOpen, sessionId, isOpen) })

export const setPicking = (tabId: string, isPicking: boolean): void =>
  change({ picking: withMember(browserTabStore.read().picking, tabId, isPicking) })

export function writeBrowserComment(sessionId: string, comment: BrowserComment | null): void {
  const { comments } = browserTabStore.read()
  change({ comments: comment ? new Map(comments).set(sessionId, comment) : without(comments, [sessionId]) })
}

/**
 * Marks a tab as busy until the answered function is called. A second operation at the same time leaves the mark alone,
 * because the driver refuses it.
 */
export function markBusy(tabId: string, kind: BrowserOperation['kind']): () => void {
  const { busy } = browserTabStore.read()
  if (busy.has(tabId)) return () => {}
  change({ busy: new Map(busy).set(tabId, { kind }) })
  return () => change({ busy: without(browserTabStore.read().busy, [tabId]) })
}

/** Closes a tab and its page; answers false when there is no such tab. */
export function closeBrowserTab(tabId: string): boolean {
  const { tabs, currentBySession, busy, picking, comments } = browserTabStore.read()
  const closed = findBrowserTab(tabId)
  if (!closed) return false
  const { sessionId } = closed
  const rest = tabs.filter((tab) => tab !== closed)
  const next = rest.findLast((tab) => tab.sessionId === sessionId)
  const comment = comments.get(sessionId)
  const wasCurrent = currentBySession.get(sessionId) === tabId
  change({
    tabs: rest,
    busy: without(busy, [tabId]),
    picking: withMember(picking, tabId, false),
    ...(comment?.tabId === tabId && { comments: without(comments, [sessionId]) }),
    ...(wasCurrent && {
      currentBySession: next
        ? new Map(currentBySession).set(sessionId, next.tabId)
        : without(currentBySession, [sessionId]),
    }),
  })
  if (comment?.tabId === tabId) keepWords(sessionId, comment)
  detachPage(closed)
  return true
}

/**
 * Moves the text of a comment into the session's composer when its tab is closed: an agent may have closed it while the
 * person wrote.
 */
function keepWords(sessionId: string, comment: BrowserComment): void {
  if (isWritten(comment)) addToDraft(sessionId, comment.text)
}

/**
 * Closes the tabs of a session that goes away. Unsent comments move to its composer, because the session may come back.
 */
export function closeSessionBrowserTabs(sessionId: string): void {
  const { tabs, currentBySession, busy, picking, paneOpen, comments } = browserTabStore.read()
  const closed = tabs.filter((tab) => tab.sessionId === sessionId)
  const closedIds = new Set(closed.map(({ tabId }) => tabId))
  if (closed.length === 0 && !paneOpen.has(sessionId)) return
  change({
    tabs: tabs.filter((tab) => tab.sessionId !== sessionId),
    currentBySession: without(currentBySession, [sessionId]),
    busy: without(busy, closedIds),
    picking: picking.difference(closedIds),
    paneOpen: withMember(paneOpen, sessionId, false),
    comments: without(comments, [sessionId]),
  })
  const comment = comments.get(sessionId)
  if (comment) keepWords(sessionId, comment)
  closed.forEach(detachPage)
}

function detachPage({ tabId, attached }: AgentBrowserTab): void {
  // A page that isn't attached has gone already, or goes with its window.
  if (attached)
    getHostBridge()
      ?.agentBrowser?.detach(tabId)
      .catch(() => {})
}
