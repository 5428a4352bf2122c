/*
 * Subscribes two client ids to usage, closes the socket of one, and checks which subscriptions
 * end.
 */
import { once } from 'node:events'
import { expect, test, vi } from 'vitest'
import { clientIdHeader } from '#common/server/http.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

test("a page's subscriptions to usage end with its connection, and no other page's", async () => {
  const { root, page } = await openAgentPage()
  const subscribe = vi.spyOn(root.usage, 'subscribeUsage')
  const unsubscribe = vi.spyOn(root.usage, 'unsubscribeCallers')
  const socket = page.openSocket({ clientId: 'leaving-page' })
  await once(socket, 'open')
  for (const clientId of ['leaving-page', 'staying-page']) {
    const body = { adapterId: 'custom:a', callerId: 'meter' }
    // Both use the caller id `meter`, so only the header can tell the two subscriptions apart.
    await page.request('/agent/usage/subscribe', { body, headers: { [clientIdHeader]: clientId } })
  }
  socket.close()
  // The server hands over a test for callers, not a list. It is applied to each recorded caller:
  // true for the page that left, false for the other.
  const [isGone] = await waitUntil(() => unsubscribe.mock.calls[0], { what: 'the end of the connection' })
  expect(subscribe.mock.calls.map(([, caller]) => isGone(caller))).toEqual([true, false])
})
