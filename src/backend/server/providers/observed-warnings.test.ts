/*
 * Runs the bridge on the events of a test backend, with a small provider whose reads are played by
 * calling `observe`. One test follows the kept warnings through reads, visibility changes,
 * clearing and disposal, so the calls of `heard` add up from step to step, while `changed` is
 * reset once on the way.
 */
import { expect, test, vi } from 'vitest'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { createProviderWarningsBridge } from './observed-warnings.ts'
import { openTestBackend } from '../testing/test-backend.ts'

const warningOf = (providerId: ProviderId): ProviderWarning => ({ providerId, message: 'Down', isAuth: false })
const visibility = { instanceId: 'i', generation: 1, revision: 1, status: 'ready', hidden: {} } as const

test('what reads of providers warn of is kept by kind, until the provider is disconnected', () => {
  const { events } = openTestBackend().root
  const heard = vi.fn<(payload: unknown) => void>()
  events.on('provider-warnings-observed', heard)
  const changed = vi.fn<(payload: unknown) => void>()
  events.on('provider-warnings-changed', changed)
  let observe: (kind: string, providerId: ProviderId | undefined, warnings: ProviderWarning[]) => void = () => {}
  const bridge = createProviderWarningsBridge({
    events,
    provider: {
      getTodoReadHealth: () => ({ signIn: { gitlab: 'refused' } }),
      onProviderWarningsObserved(listener) {
        observe = listener
        return () => (observe = () => {})
      },
      // Acts like a read that found no warnings, so that clearing comes back into the bridge
      // through its own listener.
      clearPullRequestWarnings: (providerId) => observe('pull-requests', providerId, []),
    },
  })
  const [github, gitlab] = [warningOf('github'), warningOf('gitlab')]

  observe('pull-requests', undefined, [github])
  observe('pull-requests', 'gitlab', [gitlab])
  observe('pull-requests', 'github', [github])
  events.emit('provider-visibility-changed', { ...visibility, allVisibleDropToken: 1 })
  bridge.emitObserved('all-visible-issues', [github])
  events.emit('provider-visibility-changed', visibility)
  // Three reads and `emitObserved` make four. Token 1 came before any all-visible warnings were
  // kept, and the last change carries no token, so neither is announced.
  expect(heard).toHaveBeenCalledTimes(4)
  events.emit('provider-visibility-changed', { ...visibility, allVisibleDropToken: 2 })
  const restated = { source: 'all-visible-issues', warnings: [github], signIn: { gitlab: 'refused' }, readToken: 2 }
  expect(heard).toHaveBeenLastCalledWith(restated)

  bridge.clearForProvider('github')
  const sources = [
    { source: 'pull-requests', warnings: [gitlab] },
    { source: 'all-visible-issues', warnings: [] },
  ]
  expect(bridge.list()).toEqual({ sources, warnings: [gitlab] })
  // The restatement was the fifth. Clearing adds one for the pull requests, by way of the
  // provider, and one for the all-visible list, which the bridge filters itself.
  expect(heard).toHaveBeenCalledTimes(7)
  expect(changed).toHaveBeenLastCalledWith(bridge.list())
  changed.mockClear()
  observe('pull-requests', 'gitlab', [{ ...gitlab }])
  expect(changed).not.toHaveBeenCalled()
  bridge.dispose()
  events.emit('provider-visibility-changed', { ...visibility, allVisibleDropToken: 3 })
  // The equal copy was still announced, as the eighth, although it left the list unchanged. Token
  // 3 adds nothing after `dispose`.
  expect(heard).toHaveBeenCalledTimes(8)
})
