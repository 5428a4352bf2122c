/*
 * Reads a page on behalf of an operation: waits for its load, takes its tree with the errors of
 * its console, captures a picture and evaluates an expression. The load and the screenshot have
 * time limits here; the snapshot and the evaluation set none themselves. The tree comes through
 * Playwright, while the evaluation goes straight to the tab's debugger, which is also the first
 * way to a screenshot. Failures that can be explained are raised as `BrowserOperationError`, whose
 * message is passed on unchanged.
 */
import type { Page } from 'playwright-core'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { browserLimits, type PageSnapshot, type Screenshot } from '#common/browser/operations.ts'
import { clipText } from '#common/text/clip-text.ts'
import type { GuestDebugger, GuestPage } from '#platform/guest-browser.ts'
import { BrowserOperationError, checkEvaluateResult } from './errors.ts'

const maxErrorLength = 500

/** Settles when the page has loaded or failed to, at the latest after the time limit of loading. */
export async function waitForMainFrameLoad(tab: GuestPage): Promise<void> {
  // Nothing is awaited between this check and the listeners, so no event can slip through between
  // them.
  if (!tab.isLoading()) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const stops = (['dom-ready', 'stopped-loading', 'destroyed'] as const).map((event) => tab.on(event, () => resolve()))
  await waitWithTimeout(promise, browserLimits.loadMs)
  // Without this, each wait would leave its three listeners on the tab.
  for (const stop of stops) stop()
}

export async function readPageSnapshot(page: Page): Promise<PageSnapshot> {
  const { treeMaxChars, consoleErrorsMax } = browserLimits
  // For Playwright a timeout of `0` means no limit.
  const whole = await page.ariaSnapshot({ mode: 'ai', timeout: 0 })
  const [messages, thrown] = await Promise.all([page.consoleMessages(), page.pageErrors()])
  // Emptied after reading, so that the next snapshot doesn't repeat the same errors.
  await Promise.all([page.clearConsoleMessages(), page.clearPageErrors()])
  // A repeated error keeps its first place and the last ones are kept: with a limit of 2, `a, b,
  // a, c` becomes `b, c`. Uncaught errors come after those of the console, whatever their times.
  const errors = [
    ...messages.filter((message) => message.type() === 'error').map((message) => message.text()),
    ...thrown.map((error) => `Uncaught ${error.name}: ${error.message}`),
  ]
  // A cut can fall within a line and leave half an element, so the last line of a clipped tree is
  // dropped too.
  const truncated = whole.length > treeMaxChars
  return {
    tree: truncated ? clipText(whole, treeMaxChars).replace(/\n[^\n]*$/, '') : whole,
    truncated,
    consoleErrors: [...new Set(errors)].slice(-consoleErrorsMax).map((error) => clipText(error, maxErrorLength)),
  }
}

export async function captureTabScreenshot(
  tab: Pick<GuestPage, 'capture'>,
  tabDebugger: Pick<GuestDebugger, 'send'>,
): Promise<Screenshot> {
  const { screenshotMs } = browserLimits
  const byDebugger = async () => {
    const asked = tabDebugger.send<{ data: string }>('Page.captureScreenshot', { format: 'png' })
    return (await waitWithTimeout(asked, screenshotMs))?.data
  }
  // An error, a timeout or data that isn't a PNG from the debugger leads to the tab's own capture.
  // Both may use up their limit, so the wait can reach twice `screenshotMs`.
  for (const capture of [byDebugger, () => tab.capture(AbortSignal.timeout(screenshotMs))]) {
    const screenshot = parsePng(await capture().catch(() => undefined))
    if (screenshot) return screenshot
  }
  throw new BrowserOperationError(
    'timeout',
    'The page did not paint a screenshot in time, which happens while its pane is hidden or the page is busy. Show the browser pane and retry, or take the snapshot without a screenshot.',
  )
}

function parsePng(data = ''): Screenshot | undefined {
  // 32 characters of base64 are 24 bytes, just enough of a PNG: `IHDR` stands at byte 12, the
  // width at 16 and the height at 20. The rest needn't be decoded.
  const header = Buffer.from(data.slice(0, 32), 'base64')
  if (header.length < 24 || header.toString('latin1', 12, 16) !== 'IHDR') return undefined
  const [width, height] = [header.readUInt32BE(16), header.readUInt32BE(20)]
  return width > 0 && height > 0 ? { mimeType: 'image/png', data, width, height } : undefined
}

interface Evaluation {
  result: { type: string; value?: unknown; objectId?: string; unserializableValue?: string }
  exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } }
}

/** Evaluates an expression through the debugger, where the page's content security policy forbids nothing. */
export async function evaluateInPage(
  tabDebugger: GuestDebugger,
  { expression, origin }: { expression: string; origin?: string },
): Promise<unknown> {
  // The page itself looks, in the same script: it may navigate after any look from outside.
  const guard = `if ((location.origin === 'null' ? location.href : location.origin) !== ${JSON.stringify(origin)}) throw ${JSON.stringify(movedMark)};\n`
  // The guard is a statement of its own before the expression, so the script still ends in the
  // value of the expression.
  const { result, exceptionDetails } = await tabDebugger.send<Evaluation>('Runtime.evaluate', {
    expression: origin === undefined ? expression : guard + expression,
    awaitPromise: true,
  })
  if (exceptionDetails?.exception?.value === movedMark) {
    throw new BrowserOperationError('failed', `The tab left ${origin} since the user was asked, so nothing ran.`)
  }
  if (exceptionDetails) {
    // The description of an error carries its stack as well; the first line has the reason.
    const [reason = ''] = (exceptionDetails.exception?.description ?? exceptionDetails.text).split('\n')
    throw new BrowserOperationError('failed', `The expression threw: ${clipText(reason, maxErrorLength)}`)
  }
  const checked = checkEvaluateResult(await readValue(tabDebugger, result))
  if (!checked.ok) throw new BrowserOperationError('failed', checked.message)
  return checked.value
}

const movedMark = 'orvane: another origin'
const notJson = Symbol('not JSON')

async function readValue(
  tabDebugger: GuestDebugger,
  { type, value, objectId }: Evaluation['result'],
): Promise<unknown> {
  if (type === 'function' || type === 'symbol' || type === 'bigint') return notJson
  // Primitives come with the answer itself. `undefined` stays as it is here, and
  // `checkEvaluateResult` makes it `null`.
  if (!objectId) return value
  // The page turns its object into text, so the rules of `JSON.stringify` apply: a `Date` comes
  // back as a string.
  const { result } = await tabDebugger.send<Evaluation>('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: 'function () { return JSON.stringify(this) }',
  })
  // The debugger would otherwise keep the object alive in the page.
  await tabDebugger.send('Runtime.releaseObject', { objectId })
  // An object with a cycle makes `JSON.stringify` throw, so no string comes back and the value
  // counts as not JSON.
  return typeof result.value === 'string' ? JSON.parse(result.value) : notJson
}
