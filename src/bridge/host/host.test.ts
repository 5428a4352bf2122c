/*
 * Checks the two pieces of the host bridge that handle untidy input: the parser of a pending
 * reconnect, and the hand-off that pairs a context menu with what the main process knows of its
 * place. The hand-off depends on time, so timers are faked and moved by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { contextMenuHandOff } from './context-menu-hand-off.ts'
import { parsePendingReconnect } from './pending-reconnect.ts'

const required = { configId: 'c1', postConnectRoute: '#/' }

// The two details sit on either side of the limit: 2000 characters are kept, 2001 are not.
test.each([
  ['a whole record', { cause: 'page-load', detail: 'x'.repeat(2000), name: 'Büro' }, true],
  ['an unknown cause', { cause: 'whim' }, false],
  ['a detail that is too long', { detail: 'x'.repeat(2001) }, false],
  ['a name of two lines', { name: 'a\nb' }, false],
  ['a name that says nothing', { name: '  ' }, false],
])('of a window that waits, %s is read', (_name, optional, isKept) => {
  // A refused optional field must vanish without spoiling the rest, and `extra` must never come
  // through.
  expect(parsePendingReconnect({ ...required, ...optional, extra: 1 })).toEqual({
    ...required,
    ...(isKept && optional),
  })
})

test.each([null, 'c1', [required], { configId: 'c1' }, { ...required, postConnectRoute: 5 }])(
  '%j is no window that waits',
  (value) => expect(parsePendingReconnect(value)).toBeUndefined(),
)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const trusted = { isTrusted: true }

test('a menu and what is known of its place find each other, whichever comes first', async () => {
  const { notifyContext, observeTrustedContextMenu: open, takeContext } = contextMenuHandOff()
  expect(await takeContext()).toBeUndefined()

  notifyContext('one')
  open(trusted)
  expect(await takeContext()).toBe('one')

  open(trusted)
  // Taken before the context is there, so this promise has to wait for `notifyContext`.
  const later = takeContext()
  notifyContext('two')
  expect(await later).toBe('two')
  expect(await takeContext()).toBeUndefined()
})

test('what comes late, or to a menu that no person opened, is lost', async () => {
  const { notifyContext, observeTrustedContextMenu: open, takeContext } = contextMenuHandOff()
  open(trusted)
  const late = takeContext()
  vi.advanceTimersByTime(1500)
  notifyContext('late')
  expect(await late).toBeUndefined()

  open({ isTrusted: false })
  expect(await takeContext()).toBeUndefined()
  open(trusted)
  // The second menu ends this wait with undefined, and the context goes to the newer one.
  const replaced = takeContext()
  open(trusted)
  notifyContext('new')
  expect([await replaced, await takeContext()]).toEqual([undefined, 'new'])
})
