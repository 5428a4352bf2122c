/*
 * Plays both sides of the agents' embedded browser: a fake desktop that holds the pages, and a
 * fake back end that sends requests and collects answers. openWindow mounts the real host
 * component between the two and returns ask, which sends one operation and resolves with its
 * answer. The tab store is shared by the whole module, so the tests close their tabs or use a
 * session id of their own. Most expectations look at the answers, the reports to the back end and
 * the store itself.
 */
import { expect, test, vi } from 'vitest'
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import type { BrowserHostReport, BrowserOperation, PageOperationResult } from '#common/browser/operations.ts'
import type { PageState } from '#common/browser/pages.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { createChannel, openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { sessionDrafts } from '../composer/drafts/session-drafts.ts'
import agentBrowser from './agent-browser.host.tsx'
import {
  addBrowserTab,
  browserTabStore,
  closeSessionBrowserTabs,
  writeBrowserComment,
  type BrowserComment,
} from './tabs.ts'

/**
 * Each page state that the fake sends starts from this one; documents stays at 0 until an address
 * has been loaded.
 */
const blank: PageState = {
  url: 'about:blank',
  title: '',
  loading: false,
  documents: 0,
  canGoBack: false,
  canGoForward: false,
  crashed: false,
  dialog: null,
  choice: null,
}

/** A desktop whose pages arrive at once, unless their address says that nothing answers there. */
async function openWindow(run: HostAgentBrowser['run'] = async () => undefined) {
  const requests = createChannel<unknown>()
  const changed = createChannel<{ id: string; state: PageState }>()
  const closed = createChannel<{ id: string; isBrowserGone: boolean }>()
  const opened = createChannel<{ openerId: string; contentId: string; url: string }>()
  // Resolvers by request id, so that answers find their own question even if they arrive in
  // another order.
  const answers = new Map<string, (answer: PageOperationResult) => void>()
  const reports: BrowserHostReport[] = []
  const detach = vi.fn<HostAgentBrowser['detach']>(async () => {})
  const nothing = async () => {}
  const agentBrowserHost: HostAgentBrowser = {
    openPage: async () => 'content',
    // A real page announces its state once it is attached; the fake does so before it reports
    // success.
    attach: async (id) => {
      changed.send({ id, state: blank })
      return true
    },
    detach,
    run,
    // Moves without an address are ignored. An address that contains 'silent' fails as a refused
    // connection would, and any other arrives at once with the title 'There'.
    async go(id, move) {
      if (!('url' in move)) return
      if (move.url.includes('silent')) throw new Error('The page did not load (net::ERR_CONNECTION_REFUSED).')
      changed.send({ id, state: { ...blank, url: move.url, title: 'There', documents: 1 } })
    },
    show: nothing,
    takeFrame: nothing,
    input: nothing,
    answer: nothing,
    pick: async () => undefined,
    stopPicking: nothing,
    readSelection: async () => '',
    onPageChanged: changed.on,
    onPageClosed: closed.on,
    onPageOpened: opened.on,
    onFrame: () => () => {},
  }
  await openTestWindow({
    hosts: [agentBrowser],
    native: { agentBrowser: agentBrowserHost },
    client: {
      getCallerId: async () => 'me',
      events: { onBrowserRequest: requests.on as never },
      app: {
        reportBrowserHost: async (report: BrowserHostReport) => void reports.push(report),
        answerBrowserRequest: async (id: string, answer: PageOperationResult) => answers.get(id)?.(answer),
      } as never,
      agent: { listSessions: async () => [] } as never,
    },
  })
  // The host reports its tabs only once it listens for requests, so the first report is the sign
  // that ask can be used. A request sent earlier would find no listener and stay unanswered.
  await expect.poll(() => reports).toHaveLength(1)
  let lastId = 0
  return {
    reports,
    closed,
    opened,
    detach,
    // The typed this lets tests take ask out of the returned object. By default it speaks for
    // session 's' and names no tab.
    ask(this: void, operation: BrowserOperation, { sessionId = 's', tabId = null as string | null } = {}) {
      const { promise, resolve } = Promise.withResolvers<PageOperationResult>()
      const requestId = String(++lastId)
      // Registered before the request is sent, so that even an immediate answer finds its
      // resolver.
      answers.set(requestId, resolve)
      // The caller id has to be the one that getCallerId gives, as the host subscribes to the
      // events of its own caller.
      requests.send({ callerId: 'me', requestId, sessionId, taskId: 'task', tabId, operation })
      return promise
    },
  }
}

const open = (url: string | null, fields: object = {}) =>
  ({ kind: 'open', url, newTab: false, show: false, ...fields }) as const
const error = (code: string, message: string) => ({ ok: false, error: { code, message } })
const noTab = error('no-tab', 'This session has no browser tab; open one with browser_open first.')

test("an agent that names no tab only looks at the person's own page, and only when there is no other", async () => {
  const { ask } = await openWindow()
  const openForPerson = () =>
    addBrowserTab({ sessionId: 's', profile: 'task', isPersons: true, url: 'http://mail.test/' })
  const mail = openForPerson()
  expect(await ask({ kind: 'list' })).toMatchObject({ result: { tabs: [{ tabId: mail, current: true }] } })
  // Only the code 'no-tab' is ruled out. The snapshot still fails, since the default driver
  // answers undefined, but it got as far as the person's page.
  expect(await ask({ kind: 'snapshot', screenshot: false })).not.toMatchObject({ error: { code: 'no-tab' } })
  // Looking is allowed, closing is not: without an own tab the agent is told that it has none, and
  // the person's page stays.
  expect(await ask({ kind: 'close' })).toMatchObject({ error: { code: 'no-tab' } })
  await ask(open('http://a.test/'))
  openForPerson()
  // Reuses the agent's tab from a.test although the person has opened another since. The list
  // therefore has three entries, not four, with b.test in the middle and current.
  await ask(open('http://b.test/'))
  expect(await ask({ kind: 'list' })).toMatchObject({
    result: {
      tabs: [{ url: 'http://mail.test/' }, { url: 'http://b.test/', current: true }, { url: 'http://mail.test/' }],
    },
  })
  // Clears the shared store, because the next test uses the same session id and expects an empty
  // list.
  closeSessionBrowserTabs('s')
})

test('an agent opens, reuses, lists and closes the tabs of its own session', async () => {
  const { ask, reports, closed, opened, detach } = await openWindow()
  expect(await ask({ kind: 'list' })).toEqual({ ok: true, result: { kind: 'tabs', tabs: [] } })
  expect(await ask({ kind: 'close' })).toEqual(noTab)
  expect(await ask(open('file:///etc/hosts'))).toEqual(
    error('blocked-url', 'Only http, https and about:blank pages can be opened.'),
  )
  expect(await ask(open(null))).toMatchObject({ result: { kind: 'tab', tab: { url: 'about:blank', current: true } } })
  const first = browserTabStore.read().tabs[0]!.tabId
  // Without newTab the blank tab is used again, hence the same id; show also opens the session's
  // browser pane, which the next check reads from the store.
  expect(await ask(open('http://a.test/', { show: true }))).toMatchObject({
    result: { tab: { tabId: first, url: 'http://a.test/', title: 'There' } },
  })
  expect([...browserTabStore.read().paneOpen]).toEqual(['s'])
  expect(await ask(open('http://silent.test/', { newTab: true }))).toMatchObject({
    error: { code: 'failed', message: expect.stringContaining('did not load') },
  })
  // A tab id alone gives no access: another session that names this tab gets the same answer as
  // for no tab at all.
  expect(await ask({ kind: 'close' }, { sessionId: 'other', tabId: first })).toEqual(noTab)

  // A page's own window becomes a tab beside it.
  opened.send({ openerId: first, contentId: 'popup', url: 'http://a.test/popup' })
  // Three tabs: the first, the one whose page did not load, which stays open despite the error,
  // and the popup.
  await expect.poll(() => reports.at(-1)?.tabs).toHaveLength(3)
  // No tab is named, so the current one goes and another takes over as current; the first tab
  // stays in the background.
  expect(await ask({ kind: 'close' })).toMatchObject({ result: { kind: 'closed' } })
  expect(await ask({ kind: 'list' })).toMatchObject({
    result: { tabs: [{ tabId: first, current: false }, { current: true }] },
  })
  expect(detach).toHaveBeenCalledOnce()

  // One that closes itself takes its tab along; one whose browser ended is opened anew when it is needed.
  closed.send({ id: first, isBrowserGone: true })
  // The tab outlives its browser: it is marked as lost and keeps its place in the list.
  expect(browserTabStore.read().tabs[0]).toMatchObject({ attached: false, isLost: true })
  // The answer is an error because the driver returns undefined, yet asking was enough to attach
  // the page again and load its old address, as the next line shows.
  expect(await ask({ kind: 'snapshot', screenshot: false }, { tabId: first })).toMatchObject({ ok: false })
  expect(browserTabStore.read().tabs[0]).toMatchObject({ attached: true, isLost: false, url: 'http://a.test/' })
  for (const { tabId } of browserTabStore.read().tabs) closed.send({ id: tabId, isBrowserGone: false })
  expect(await ask({ kind: 'list' })).toMatchObject({ result: { tabs: [] } })
  // A window that goes away takes back its tabs with an empty report, so that the back end stops
  // counting on it.
  dispatchEvent(new Event('pagehide'))
  expect(reports.at(-1)).toEqual({ focusedAt: null, tabs: [] })
})

test.each(['tab', 'session'])(
  'what the person writes about a page keeps theirs, and goes to the composer when an agent closes its %s',
  async (closed) => {
    const { ask } = await openWindow()
    // Drafts are kept by session, and this test runs twice; a fresh id keeps the text of one run
    // out of the other.
    const sessionId = crypto.randomUUID()
    await ask(open('http://a.test/'), { sessionId })
    const { tabId } = browserTabStore.read().tabs.find((tab) => tab.sessionId === sessionId)!
    writeBrowserComment(sessionId, { tabId, text: 'The button is too small' } as BrowserComment)
    // Nothing of it is in sight.
    expect(isPageNeeded()).toBe(true)
    if (closed === 'tab') await ask({ kind: 'close' }, { sessionId })
    else closeSessionBrowserTabs(sessionId)
    // Both ways of closing must hand the comment over, or the person's words would vanish with the
    // tab.
    expect(sessionDrafts.draftOf(sessionId).read().text).toBe('The button is too small')
    // Polled, as the page may be released a moment after the tab has closed.
    await expect.poll(isPageNeeded).toBe(false)
  },
)

test.each([
  {
    name: 'that is none',
    // A bare string isn't a result object, so the host replaces it with an error of its own.
    run: async () => 'done',
    expected: error('failed', 'The page driver gave no usable answer.'),
  },
  {
    name: 'that never came',
    // A rejected call must still end in an answer; otherwise the agent would wait on.
    run: () => Promise.reject(new Error('')),
    expected: error('failed', 'The page driver failed.'),
  },
  {
    name: 'about a tab',
    // The driver doesn't know which tab is current, so the host adds that to the tab it describes.
    run: async (tabId: string) => ({ ok: true, result: { kind: 'tab', tab: { tabId, url: 'http://a.test/' } } }),
    expected: { ok: true, result: { kind: 'tab', tab: expect.objectContaining({ current: true }) } },
  },
])('an answer of the driver $name leaves the tab free', async ({ run, expected }) => {
  const busy: number[] = []
  const { ask } = await openWindow((tabId) => {
    // Notes how many tabs are busy at the moment the driver is called.
    busy.push(browserTabStore.read().busy.size)
    return run(tabId)
  })
  await ask(open('http://a.test/'))
  expect(await ask({ kind: 'snapshot', screenshot: false })).toEqual(expected)
  // One busy tab during the snapshot and none after its answer, in the failing cases too. The
  // single entry from the driver also shows that opening the page didn't go through run.
  expect([...busy, browserTabStore.read().busy.size]).toEqual([1, 0])
  await ask({ kind: 'close' })
})
