/*
 * Checks how a window is chosen for a session whose tabs lie in two windows. The fake emitter
 * notes which window was asked and answers in its name, so each snapshot completes and can move
 * the session to that window.
 */
import { expect, test } from 'vitest'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createBrowserHosts } from './browser-hosts.ts'

test('an agent goes on in the window in which it works, also when the person has turned to another', async () => {
  const asked: string[] = []
  const emit = ((_name: string, { requestId, callerId }: { requestId: string; callerId: string }) => {
    asked.push(callerId)
    const tab = { tabId: `tab of ${callerId}`, url: 'about:blank' }
    // The answer carries the id of the window that was asked, because the broker accepts no other.
    queueMicrotask(() => hosts.answer(requestId, { ok: true, result: { kind: 'tab', tab } }, callerId))
  }) as unknown as BackendEventEmitter['emit']
  const hosts = createBrowserHosts({ emit }, () => 'task')
  const report = (callerId: string, focusedAt: number, ...tabIds: string[]) =>
    hosts.report(callerId, { focusedAt, tabs: tabIds.map((tabId) => ({ tabId, sessionId: 's' })) })
  const snapshot = (tabId: string | null) => hosts.request('s', tabId, { kind: 'snapshot', screenshot: false })

  report('first', 1, 'a')
  await snapshot(null)
  report('second', 2, 'b')
  await snapshot(null)
  await snapshot('b')
  await snapshot(null)
  await snapshot('a')
  // Focus on 'second' alone changes nothing. Naming tab 'b' moves the session there, the next
  // unnamed call follows, and 'a' brings it back.
  expect(asked).toEqual(['first', 'first', 'second', 'second', 'first'])
  hosts.dispose()
})
