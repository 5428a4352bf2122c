/*
 * Carries out page operations through a Playwright page that is connected over the tab's own
 * debugger, and answers failures as values. runPageOperation checks an operation, marks it as
 * running and hands it to runInTime, which attaches if there is no connection and then gives
 * perform a limited time. The connection lasts until the debugger detaches. The references last
 * until then or until the tab navigates, so an operation that names one needs a snapshot taken
 * since.
 */
import type { Page } from 'playwright-core'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import {
  browserLimits,
  operationTimeLimitMs,
  type BrowserResult,
  type BrowserTab,
  type PageOperation,
  type PageOperationResult,
  type Viewport,
} from '#common/browser/operations.ts'
import { hideLogin } from '#common/browser/pages.ts'
import type { GuestDebugger, GuestPage } from '#platform/guest-browser.ts'
import { BrowserOperationError, tabClosed, toBrowserError } from './errors.ts'
import { isOnlyPageAwaited, measureViewport, performPageAction, waitForPageCondition } from './page-actions.ts'
import { captureTabScreenshot, evaluateInPage, readPageSnapshot, waitForMainFrameLoad } from './page-reads.ts'
import { openRelay } from './relay.ts'

/** Runs one operation at a time on one tab. It attaches on demand, and again after whatever detached it. */
export interface BrowserTabDriver {
  /** Never fails. */
  runPageOperation(operation: PageOperation): Promise<PageOperationResult>
  /** Holds the agent's work back. While the person picks an element, the page must stay as it is. */
  setWaiting(isWaiting: boolean): void
  /** Whether the agent acts now: what the page asks meanwhile, it asks because of the agent. */
  isActing(): boolean
  end(): void
}

interface Connection {
  page: Page
  tabDebugger: GuestDebugger
}

const titleMs = 1_000
const ignore = () => {}

const refOf = (operation: PageOperation) =>
  operation.kind === 'act' ? operation.action.ref : operation.kind === 'wait-for' ? operation.condition.ref : undefined

export function createBrowserTabDriver(tabId: string, tab: GuestPage): BrowserTabDriver {
  // Set before the connection is, so that a crash or a timeout while Playwright still connects has
  // something to detach.
  let attached: GuestDebugger | undefined
  let connection: Connection | undefined
  /** The references of the latest snapshot of the document that the tab holds now. */
  let refs: ReadonlySet<string> | null = null
  // Not cleared by forgetConnection: the size was set on the tab, not through the connection.
  let emulated: Viewport | null = null
  let running: PageOperation | undefined
  const isActing = () => running?.kind === 'act' || running?.kind === 'navigate'
  let isWaiting = false
  let hasEnded = false
  // Elements of the former document can't be meant after a navigation. A crash detaches, which
  // ends in forgetConnection, and the next operation attaches anew.
  const stops = [tab.on('navigated', () => (refs = null)), tab.on('crashed', () => attached?.detach())]

  function forgetConnection(): void {
    attached = connection = undefined
    refs = null
  }

  // Reloads a crashed tab, waits for its load, and connects. Answers undefined when connecting
  // takes longer than attachMs; runInTime then detaches and reports the timeout.
  async function attachTabDriver(): Promise<Connection | undefined> {
    const { chromium } = await import('playwright-core')
    if (tab.isCrashed()) await tab.reload()
    await waitForMainFrameLoad(tab)
    // The tab may have been closed during the waits above, after checkMayRun had let the operation
    // pass.
    if (hasEnded || tab.isDestroyed()) throw tabClosed()
    const { transport, debugger: tabDebugger } = await openRelay(tab, forgetConnection)
    attached = tabDebugger

    async function connect(): Promise<Connection> {
      // Playwright's own limit is off, because waitWithTimeout around connect sets the one that
      // counts.
      const browser = await chromium.connectOverCDP(transport, { isLocal: true, noDefaults: true, timeout: 0 })
      const page = browser.contexts()[0]?.pages()[0]
      if (!page) {
        throw new BrowserOperationError('failed', 'The tab has no page to drive yet. Wait for it to load, then retry.')
      }
      // A question that the agent's own action raises gets its yes; the person answers the others, if they see them.
      page.on('dialog', (dialog) => {
        // Read when the dialog appears, while the operation that raised it is still running.
        // During a snapshot or an evaluation it is false, so a dialog then is dismissed if nobody
        // views the tab, and otherwise left open.
        const isOwn = isActing()
        if (isOwn || !tab.isViewed()) void (isOwn ? dialog.accept() : dialog.dismiss()).catch(ignore)
      })
      await tabDebugger.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      return { page, tabDebugger }
    }

    try {
      return (connection = await waitWithTimeout(connect(), browserLimits.attachMs))
    } catch (err) {
      // Without this a failed attempt would keep the debugger, and the next one could not start
      // afresh.
      tabDebugger.detach()
      throw err
    }
  }

  async function describeTab(page: Page): Promise<BrowserTab> {
    // A page that is stuck may never tell its title. After a second, or on an error, the title is
    // empty and the operation still gets its answer.
    const title = await waitWithTimeout(page.title().catch(ignore), titleMs)
    return { tabId, url: hideLogin(page.url()), title: title || '', loading: tab.isLoading() }
  }

  async function perform({ page, tabDebugger }: Connection, operation: PageOperation): Promise<BrowserResult> {
    switch (operation.kind) {
      case 'navigate': {
        const { url, action } = operation
        // Playwright waits just until the new document is committed. The load is awaited below,
        // and runInTime limits both together.
        const options = { waitUntil: 'commit', timeout: 0 } as const
        const method = ({ back: 'goBack', forward: 'goForward', reload: 'reload' } as const)[action ?? 'reload']
        // A load that fails ends with the browser's own page about it, which would cut off whatever is loaded next.
        await (url ? page.goto(url, options) : page[method](options)).finally(() => waitForMainFrameLoad(tab))
        return { kind: 'tab', tab: await describeTab(page) }
      }
      case 'snapshot': {
        await waitForMainFrameLoad(tab)
        const snapshot = await readPageSnapshot(page)
        // Replaces the former set as a whole: a tree with [ref=e3] and [ref=e7] leaves e3 and e7,
        // and an older e2 is refused from then on.
        refs = new Set(snapshot.tree.matchAll(/\[ref=(\w+)\]/g).map(([, ref]) => ref!))
        if (operation.screenshot) snapshot.screenshot = await captureTabScreenshot(tab, tabDebugger)
        return { kind: 'snapshot', tab: await describeTab(page), snapshot }
      }
      case 'act':
        // An action that was carried out may still end in an error because the page is loading.
        // isOnlyPageAwaited tells such errors apart, and they count as success.
        await performPageAction(page, operation.action, operation.timeoutMs).catch((err: unknown) => {
          if (!isOnlyPageAwaited(err, tab.isLoading())) throw err
        })
        return { kind: 'tab', tab: await describeTab(page) }
      case 'wait-for':
        await waitForPageCondition(page, operation.condition, operation.timeoutMs)
        return { kind: 'tab', tab: await describeTab(page) }
      case 'evaluate': {
        const value = await evaluateInPage(tabDebugger, operation)
        return { kind: 'value', tab: await describeTab(page), value }
      }
      case 'viewport': {
        const { change } = operation
        if (change.type !== 'read') {
          // Whatever is neither a read nor a set ends the emulation. The new value is remembered
          // after tab.emulate has succeeded, so a failure leaves the old one in force here.
          const wanted = change.type === 'set' ? change.viewport : null
          await tab.emulate(wanted)
          emulated = wanted
        }
        // On a phone a page that does not fit itself to it is laid out wider than the viewport.
        const size = {
          ...(await measureViewport(page)),
          ...(emulated && { width: emulated.width, height: emulated.height }),
        }
        return { kind: 'viewport', tab: await describeTab(page), viewport: { ...size, emulated } }
      }
    }
  }

  // Throws if the operation can't start now. It awaits nothing, so no second operation can slip in
  // between this check and the mark that runPageOperation sets right after it. Without a snapshot
  // refs is null, and every reference is refused as stale.
  function checkMayRun(operation: PageOperation): void {
    if (hasEnded || tab.isDestroyed()) throw tabClosed()
    const ref = refOf(operation)
    if (ref && !refs?.has(ref)) {
      const message = `${ref} is not in the latest snapshot of this page. Take a new one with browser_snapshot, and use its refs.`
      throw new BrowserOperationError('stale-ref', message)
    }
    if (running) {
      throw new BrowserOperationError(
        'failed',
        'Another browser operation is running on this tab. Retry after it finishes.',
      )
    }
    if (isWaiting && (operation.kind === 'act' || operation.kind === 'navigate')) {
      throw new BrowserOperationError('failed', 'The user is picking an element on this tab. Retry in a moment.')
    }
  }

  // Attaching has a limit of its own, so a first operation may take attachMs and its own time
  // limit together. An undefined result from either step means that the time ran out, and both
  // cases share the cleanup below.
  async function runInTime(operation: PageOperation): Promise<BrowserResult> {
    const open = connection ?? (await attachTabDriver())
    const result = open && (await waitWithTimeout(perform(open, operation), operationTimeLimitMs(operation)))
    if (result) return result
    // Detaching ends what the library still means to do, so that no click lands after its answer.
    attached?.detach()
    // A load that hangs would hold up the next operation too, as attaching waits for the main
    // frame. Stopping it is itself limited.
    if (tab.isLoading()) await waitWithTimeout(tab.stop().catch(ignore), titleMs)
    throw new BrowserOperationError(
      'timeout',
      'The page did not answer in time. Take a snapshot to see whether it is still loading or stuck, then retry.',
    )
  }

  return {
    async runPageOperation(operation) {
      try {
        checkMayRun(operation)
      } catch (err) {
        return { ok: false, error: toBrowserError(err, operation) }
      }
      running = operation
      try {
        return { ok: true, result: await runInTime(operation) }
      } catch (err) {
        const error = toBrowserError(err, operation)
        // A script that never ends could block the page for later operations as well. The tab
        // counts as busy until this has settled.
        if (error.code === 'timeout') await tab.interruptScript().catch(ignore)
        return { ok: false, error }
      } finally {
        running = undefined
      }
    },
    setWaiting: (waiting) => void (isWaiting = waiting),
    isActing,
    // Final: hasEnded is never reset, so later operations answer that the tab is closed.
    end() {
      hasEnded = true
      for (const stop of stops) stop()
      attached?.detach()
    },
  }
}
