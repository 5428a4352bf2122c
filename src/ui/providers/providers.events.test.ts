/*
 * Runs the real event bridge with the providers slot on a page cache and checks when a change of
 * providers marks pull requests as outdated.
 */
import { expect, test } from 'vitest'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import providersSlot from './providers.events.ts'

test('pull requests are read again for each new connection, also when the page has listed it before its event came', () => {
  const queryClient = createPageQueryClient()
  const { events, emit } = createEventHub()
  const visibility = { isVisible: () => true, onVisible: () => () => {} }
  startEventBridge({ client: fakeClient({ events }), queryClient, slots: [providersSlot], visibility })
  const connected = (...ids: string[]) =>
    ids.map((id) => ({ id, connected: true, connections: [] })) as unknown as ProviderSummary[]
  // Puts the page's own list in the cache before the event arrives. Writing the pull requests anew
  // also clears the mark of the previous call.
  const isReadAgain = (listed: ProviderSummary[], told: ProviderSummary[]) => {
    queryClient.setQueryData(queryKeys.providers(), listed)
    queryClient.setQueryData(queryKeys.allPullRequests(), [])
    emit('providers-changed', { providers: told })
    return queryClient.getQueryState(queryKeys.allPullRequests())?.isInvalidated
  }
  const both = connected('github', 'gitlab')
  // The calls share one bridge, so their order matters. The first goes from no provider to GitHub.
  // In the second the page already lists GitLab, but the last event did not, so it still counts as
  // new. The third repeats the second and changes nothing.
  expect([isReadAgain([], connected('github')), isReadAgain(both, both), isReadAgain(both, both)]).toEqual([
    true,
    true,
    false,
  ])
})
