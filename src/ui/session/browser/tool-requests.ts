/*
 * Answers the browser tool calls of agents. Opening, listing and closing work on the tab store,
 * while other operations attach the tab's page and run in the host's driver under a busy mark. An
 * answer from the driver is checked for its shape and then merged with what the store knows about
 * the tab. Refusals and caught errors both come back as `ok: false` with a code and a message.
 */
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import {
  browserLimits,
  type BrowserCall,
  type BrowserError,
  type BrowserOperation,
  type PageOperationResult,
} from '#common/browser/operations.ts'
import { parsePageUrl } from '#common/browser/parse-operation.ts'
import { isRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { attachEmbeddedPage, openBrowserTab } from './live-pages.ts'
import {
  browserTabStore,
  closeBrowserTab,
  defaultBrowserTab,
  findBrowserTab,
  markBusy,
  setBrowserPaneOpen,
  summarizeTab,
  updateBrowserTab,
  type AgentBrowserTab,
} from './tabs.ts'

const refuse = (code: BrowserError['code'], message: string): PageOperationResult => ({
  ok: false,
  error: { code, message },
})

/**
 * The operations that may run in the person's own tab although the agent did not name it.
 */
const looks: ReadonlySet<BrowserOperation['kind']> = new Set(['snapshot', 'wait-for'])

/**
 * Runs a browser tool of an agent. Tabs are handled here, and everything else by the page's driver. Failures are part
 * of the answer; the function never rejects.
 */
export async function handleBrowserToolRequest(
  { operation, sessionId, taskId, tabId }: BrowserCall,
  host: HostAgentBrowser,
): Promise<PageOperationResult> {
  // Opening comes first because it is the one operation that needs no existing tab. Without a
  // task, the session's id names the profile.
  if (operation.kind === 'open') return open({ sessionId, profile: taskId ?? sessionId }, operation, host)
  const store = browserTabStore.read()
  if (operation.kind === 'list') {
    const tabs = store.tabs.filter((tab) => tab.sessionId === sessionId).map(summarizeTab)
    return { ok: true, result: { kind: 'tabs', tabs } }
  }
  const target = tabId === null ? defaultBrowserTab(store, sessionId) : findBrowserTab(tabId)
  // A tab id of another session gets the same refusal as an unknown one, so a session reaches its
  // own tabs only.
  if (target?.sessionId !== sessionId) {
    return refuse('no-tab', 'This session has no browser tab; open one with browser_open first.')
  }
  // The agent's own tab may have been closed since its last call.
  if (tabId === null && target.isPersons && !looks.has(operation.kind)) {
    return refuse(
      'no-tab',
      `The user opened this page themselves. Open one of your own with browser_open, or pass tabId ${target.tabId} if they want you to work in theirs.`,
    )
  }
  if (operation.kind === 'close') {
    closeBrowserTab(target.tabId)
    return { ok: true, result: { kind: 'closed', tabId: target.tabId } }
  }

  // Marked before attaching, so the tab counts as busy during that wait too. The `finally` below
  // lifts the mark when attaching or running fails.
  const release = markBusy(target.tabId, operation.kind)
  try {
    await attachEmbeddedPage(host, target.tabId)
    const answer = await host.run(target.tabId, operation)
    return isToolAnswer(answer) ? applyAnswer(answer) : refuse('failed', 'The page driver gave no usable answer.')
  } catch (err) {
    return refuse('failed', errorMessage(err) || 'The page driver failed.')
  } finally {
    release()
  }
}

async function open(
  { sessionId, profile }: Pick<AgentBrowserTab, 'sessionId' | 'profile'>,
  { url, newTab, show }: Extract<BrowserOperation, { kind: 'open' }>,
  host: HostAgentBrowser,
): Promise<PageOperationResult> {
  const address = parsePageUrl(url ?? 'about:blank')
  if (!address.ok) return address
  // `newTab` rules out any reuse. Otherwise, if the default tab is the person's, a call without a
  // url reuses it and a call with one gets a new tab. An agent's own tab is reused in both cases.
  const own = newTab ? undefined : defaultBrowserTab(browserTabStore.read(), sessionId)
  // The person's own tab is never led to another address.
  const reused = own?.isPersons && url !== null ? undefined : own
  // Only a navigation is refused here; a call without a url leaves the running operation's page
  // where it is.
  if (reused && url !== null && browserTabStore.read().busy.has(reused.tabId)) {
    return refuse('failed', 'Another browser operation is running on this tab. Retry after it finishes.')
  }

  // `ready` is not awaited yet, so the pane can open while the page is still being attached.
  const { tabId, ready } = reused
    ? { tabId: reused.tabId, ready: attachEmbeddedPage(host, reused.tabId) }
    : openBrowserTab(host, { sessionId, profile, isPersons: false, url: address.value })
  if (show) setBrowserPaneOpen(sessionId, true)
  // A new tab receives its address from `openBrowserTab`, so only a reused one has to be sent
  // there.
  const isNavigated = reused !== undefined && url !== null
  const arrive = async () => {
    await ready
    if (isNavigated) await host.go(tabId, { url: address.value })
    await untilLoaded(tabId)
  }
  try {
    // A page that is still loading after the longest wait can be used all the same.
    await waitWithTimeout(arrive(), browserLimits.maxTimeoutMs)
  } catch (err) {
    return refuse('failed', errorMessage(err))
  }
  // Read again after the wait, since the tab may have been closed meanwhile; `untilLoaded` ends
  // for a missing tab as well.
  const tab = findBrowserTab(tabId)
  if (!tab) return refuse('no-tab', 'The tab was closed while its page opened.')
  return {
    ok: true,
    result: { kind: 'tab', tab: { ...summarizeTab(tab), ...(isNavigated && { url: address.value }) } },
  }
}

/**
 * Resolves when the tab is no longer loading or no longer exists. The first look comes after
 * subscribing, so a page that has already loaded doesn't wait for another change of the store.
 */
function untilLoaded(tabId: string): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const look = () => {
    if (!findBrowserTab(tabId)?.loading) resolve()
  }
  const stop = browserTabStore.subscribe(look)
  look()
  return promise.finally(stop)
}

/**
 * Checks only the outer shape: a success needs a result with a `kind`, a failure an error with a
 * `message`. `{ ok: true, result: {} }` is turned down.
 */
function isToolAnswer(answer: unknown): answer is PageOperationResult {
  if (!isRecord(answer)) return false
  return answer.ok === true
    ? isRecord(answer.result) && typeof answer.result.kind === 'string'
    : answer.ok === false && isRecord(answer.error) && typeof answer.error.message === 'string'
}

/**
 * Takes over what an operation answered about its tab, except address and title: the page reports those itself, and
 * sooner.
 */
function applyAnswer(answer: PageOperationResult): PageOperationResult {
  if (!answer.ok || !('tab' in answer.result)) return answer
  const { result } = answer
  if (result.kind === 'viewport') updateBrowserTab(result.tab.tabId, { emulated: result.viewport.emulated })
  // The store decides which tab is current. If the tab has gone by now, `current` is undefined and
  // the driver's own value stays in the answer.
  const tab = findBrowserTab(result.tab.tabId)
  const current = tab ? summarizeTab(tab).current : undefined
  return { ok: true, result: { ...result, tab: { ...result.tab, ...(current !== undefined && { current }) } } }
}
