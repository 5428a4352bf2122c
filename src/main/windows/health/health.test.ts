/*
 * Checks retries of failed loads, health requests to pages, the navigation guard and the opening
 * of addresses in a browser. Time is faked, so delays and deadlines pass at once through
 * `runAllTimers`, and callbacks are replaced by recorders.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createPreventableEvent } from '#platform/events.ts'
import { interopArguments, openBrowserUrl } from '../open-browser.ts'
import { guardNavigation } from '../outside-addresses.ts'
import { createTestWindow } from '../testing/test-window.ts'
import { pageLoadRetry } from './page-load-retry.ts'
import { pageRedials } from './page-redials.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// The first round fails twice before its timer runs, and the second failure joins the retry
// already planned. Two delays allow two retries, so the third round is exhausted. Key 2 is not
// current and is dropped.
test('a failed load is tried once per delay, and then given up once', () => {
  const [retry, onExhausted] = [vi.fn<() => void>(), vi.fn<() => void>()]
  const retries = pageLoadRetry<number, null>({ isCurrent: (key) => key === 1, retry, onExhausted, delaysMs: [10, 20] })
  const fail = () => {
    const outcomes = [retries.failed(1, null), ...(retry.mock.calls.length === 0 ? [retries.failed(1, null)] : [])]
    vi.runAllTimers()
    return outcomes
  }
  expect([fail(), fail(), fail()].flat()).toEqual(['retrying', 'coalesced', 'retrying', 'exhausted'])
  expect([retry.mock.calls.length, onExhausted.mock.calls.length, retries.failed(2, null)]).toEqual([2, 1, 'dropped'])
})

// The second request for page 1 is settled by the answer with its own nonce, not by the unhealthy
// one before it. Page 2 gets a new document while it is asked, and page 3 never answers, which
// counts as unhealthy once time runs out.
test('only the answer to the open request tells how a page is', async () => {
  const redials = pageRedials()
  const nonces: string[] = []
  const ask = (pageId: number) => redials.request(pageId, ({ nonce }) => void nonces.push(nonce))
  const asked = [ask(1), ask(1), ask(2), ask(3)]
  redials.acknowledge(1, { nonce: nonces[0], healthy: false })
  redials.acknowledge(1, { nonce: nonces[1], healthy: true })
  redials.replaced(2)
  vi.runAllTimers()
  expect(await Promise.all(asked)).toEqual(['unhealthy', 'healthy', 'replaced', 'unhealthy'])
})

// 'goes' means that the navigation was not prevented; 'stays' means that it was, with neither
// callback called. While recovering, a move within the remote origin is blocked, but an outside
// address still opens outside.
test.each([
  ['http://far:1/', 'http://far:1/other', false, 'goes'],
  ['http://far:1/', 'https://example.com/', false, 'outside'],
  ['http://far:1/', 'http://orvane.localhost/index.html', false, 'stays'],
  ['http://far:1/', 'http://far:1/other', true, 'blocked'],
  ['http://orvane.localhost/', 'https://example.com/', true, 'outside'],
])('from %s to %s, recovering %s: %s', (from, to, isRecovering, expected) => {
  const window = createTestWindow({ page: { url: from, onOpenWindow: () => () => {} } })
  let outcome = 'stays'
  guardNavigation(window, {
    openOutside: () => void (outcome = 'outside'),
    isRecovering: () => isRecovering,
    onBlockedDisconnectedNavigation: () => void (outcome = 'blocked'),
  })
  const attempt = createPreventableEvent()
  window.page.events.emit('willNavigate', attempt, to)
  expect(attempt.defaultPrevented ? outcome : 'goes').toBe(expected)
})

// A failed snap opener is only warned about, as the address still opens another way. A failed WSL
// interop ends in false. The mail address is refused without a warning.
test.each([
  ['mailto:a@b.c', {}, false, []],
  ['https://a.b', { isWsl: true }, false, ['WSL interop did not open a browser']],
  ['https://a.b', { isSnap: true }, true, ['snap desktop opener threw']],
  ['https://a.b', { platform: 'darwin' }, true, []],
] as const)('opening %s with %j', async (address, options, isOpen, warnings) => {
  const { logger, lines } = createRecordingLogger()
  const opened = await openBrowserUrl(address, {
    logger,
    platform: 'linux',
    isWsl: false,
    isSnap: false,
    openExternal: async () => {},
    openInterop: async () => false,
    openSnapDesktop: () => Promise.reject(new Error('no daemon')),
    ...options,
  })
  expect([opened, lines.map(({ message }) => message)]).toEqual([isOpen, warnings])
})

// PowerShell reads two single quotes inside a quoted text as one literal quote, so the text runs
// on to the end of the address and `;calc` does not become a command.
test('a quote in an address stays inside the text that PowerShell reads', () =>
  expect(interopArguments("https://a.b/';calc").at(-1)).toContain("Start-Process 'https://a.b/'';calc' "))
