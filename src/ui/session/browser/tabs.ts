import type { BrowserOperation, BrowserTab, Viewport } from '#common/browser/operations.ts'
import type { PageState, PickedElement } from '#common/browser/pages.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { createUnsavedHold } from '#ui/foundation/unsaved-work.ts'
import { addToDraft } from '../composer/drafts/session-drafts.ts'

export interface AgentBrowserTab extends PageState {
  tabId: string
  sessionId: string
  /** Whose sign-ins its page has: those of the session's task, or of the session alone. */
  profile: string
  /** The person has opened it for themselves. */
  isPersons: boolean
  /** The desktop holds its page. */
  attached: boolean
  /** Its page could not be opened, or went with its browser. */
  isLost: boolean
  /** The viewport in which an agent wants to see the page. */
  emulated: Viewport | null
}

/** What the person writes to the agent about a part of a page. */
export interface BrowserComment extends PickedElement {
  tabId: string
  text: string
}

interface BrowserTabs {
  /** In the order in which they were made. */
  tabs: readonly AgentBrowserTab[]
  /** On which a session's tools act by default. */
  currentBySession: ReadonlyMap<string, string>
  /** What an agent does in a tab now. */
  busy: ReadonlyMap<string, { kind: BrowserOperation['kind'] }>
  /** Where the person is about to point at an element. */
  picking: ReadonlySet<string>
  /** The sessions whose browser pane is open. */
  paneOpen: ReadonlySet<string>
  /** One per session, until it is sent or given up. */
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

/** One per window, and only in its memory. Replaced as a whole by each change. */
export const browserTabStore = createPageValue(noTabs)

const isWritten = ({ text }: BrowserComment) => text.trim() !== ''

const holdPage = createUnsavedHold()
function change(fields: Partial<BrowserTabs>): void {
  const next = { ...browserTabStore.read(), ...fields }
  browserTabStore.set(next)
  // Also while another tab or session is in sight.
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

/** On which an agent acts when it names none: its own if it has any, and else what the person shows it. */
export function defaultBrowserTab(store: BrowserTabs, sessionId: string): AgentBrowserTab | undefined {
  const current = currentBrowserTab(store, sessionId)
  const isAgents = (tab: AgentBrowserTab) => tab.sessionId === sessionId && !tab.isPersons
  return current?.isPersons ? (store.tabs.findLast(isAgents) ?? current) : current
}

/** As agents get to know it. */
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

/** Answers what ends it. An agent's second operation on the tab, which the driver refuses, changes nothing here. */
export function markBusy(tabId: string, kind: BrowserOperation['kind']): () => void {
  const { busy } = browserTabStore.read()
  if (busy.has(tabId)) return () => {}
  change({ busy: new Map(busy).set(tabId, { kind }) })
  return () => change({ busy: without(browserTabStore.read().busy, [tabId]) })
}

/** Closes its page as well. False when there is no such tab. */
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

/** What it was about can't be seen any more, but an agent may have closed that while the person wrote. */
function keepWords(sessionId: string, comment: BrowserComment): void {
  if (isWritten(comment)) addToDraft(sessionId, comment.text)
}

/** For a session that goes away. It may come back, with what is written in its composer. */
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
  // The page has gone already, or goes with its window.
  if (attached)
    getHostBridge()
      ?.agentBrowser?.detach(tabId)
      .catch(() => {})
}
