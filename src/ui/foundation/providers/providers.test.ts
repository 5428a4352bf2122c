/*
 * Checks which connections a provider reads with, when a projects query still counts as live, and
 * how announced warnings mix with a read under way. The last two work on a real query client,
 * whose cache carries the state between the steps.
 */
import { QueryObserver } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import { createPageQueryClient } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { BackendClient } from '../client/backend-client.ts'
import {
  connectionFingerprint,
  liveProviderProjectsQuery,
  providerReadConnections,
  type ConnectedProvider,
} from './connections.ts'
import {
  forgetProviderWarnings,
  observeProviderWarnings,
  providerWarningsQuery,
  type ProviderWarnings,
} from './warnings.ts'

const cloud: ConnectedProvider = { id: 'github', connected: true, connections: [{ tokenId: 'a' }, { tokenId: 'b' }] }
/**
 * Host `a` has two connections, so something must choose between them; host `b` has one, which
 * still has to be named to be read with.
 */
const [a1, a2, b1] = [
  { tokenId: 'a1', installation: 'a' },
  { tokenId: 'a2', installation: 'a' },
  { tokenId: 'b1', installation: 'b' },
]
const hosted: ConnectedProvider = { id: 'gitlabSelfHosted', connected: true, connections: [a1, a2, b1] }
const actsAs = (readTokenId: string) => ({ qmMcpActsAs: [{ providerId: hosted.id, readTokenId }] })

// In the last row each host has exactly one listed connection, yet both are dropped because token
// `a1` occurs twice.
test.each<{ name: string; provider: ConnectedProvider; reads: string[] }>([
  { name: 'the one that is named', provider: { ...cloud, readTokenId: 'b' }, reads: ['b'] },
  { name: 'none while none is named', provider: cloud, reads: [] },
  { name: 'one for each host', provider: { ...hosted, readTokenIds: ['a2', 'b1'] }, reads: ['a2', 'b1'] },
  { name: 'none for a host with two', provider: { ...hosted, readTokenIds: ['a1', 'a2', 'b1'] }, reads: ['b1'] },
  { name: 'the one that tools act as', provider: { ...hosted, readTokenId: 'a2', ...actsAs('a1') }, reads: ['a1'] },
  {
    name: 'else the one that is named',
    provider: { ...hosted, readTokenId: 'b1', ...actsAs('a1') },
    reads: ['a1', 'b1'],
  },
  {
    name: 'none of two that share a token',
    provider: { ...hosted, connections: [a1, { ...b1, tokenId: 'a1' }], readTokenIds: ['a1'] },
    reads: [],
  },
])('a provider reads with $name', ({ provider, reads }) => {
  expect(providerReadConnections(provider).map(({ tokenId }) => tokenId)).toEqual(reads)
})

test('projects that other connections had read are not read again', () => {
  const queryClient = createPageQueryClient()
  const provider = { ...cloud, readTokenId: 'a' }
  const setProvider = (data: ConnectedProvider) => queryClient.setQueryData(queryKeys.providers(), [data])
  const queryKey = queryKeys.providerProjects('github', 'org', connectionFingerprint(provider))
  const observer = new QueryObserver(queryClient, { queryKey, queryFn: () => [] })
  setProvider(provider)
  // The observer exists but has not subscribed, so the query counts no observers and is not live.
  expect(liveProviderProjectsQuery(queryClient, queryKey)).toBeUndefined()
  const leave = observer.subscribe(() => {})
  expect(liveProviderProjectsQuery(queryClient, queryKey)?.queryKey).toEqual(queryKey)
  // The fingerprint changes from `=a` to `=b`, so the key no longer matches although its query is
  // still observed.
  setProvider({ ...provider, readTokenId: 'b' })
  expect(liveProviderProjectsQuery(queryClient, queryKey)).toBeUndefined()
  // Token `a` is back and the fingerprint matches again; `connected: false` alone rules the query
  // out here.
  setProvider({ ...provider, connected: false })
  expect(liveProviderProjectsQuery(queryClient, queryKey)).toBeUndefined()
  leave()
})

test('a warning that is announced during a read is newer than its answer', async () => {
  const queryClient = createPageQueryClient()
  // Holds the resolver of each read, so that the test decides when an answer arrives.
  const answers: ((answer: ProviderWarnings | Error) => void)[] = []
  const listObservedProviderWarnings = () =>
    new Promise((resolve, reject) => {
      answers.push((answer) => (answer instanceof Error ? reject(answer) : resolve(answer)))
    })
  const provider = { listObservedProviderWarnings } as BackendClient['provider']
  const read = async (during: () => void) => {
    const result = queryClient.fetchQuery(providerWarningsQuery(provider, queryClient))
    // By the next step the read must have noted its sequence and stored its resolver; otherwise
    // `during` would not fall within the read, and `pop` would find nothing.
    await Promise.resolve()
    during()
    answers.pop()!({
      sources: [
        { source: 'x', warnings: ['old'] },
        { source: 'y', warnings: ['y'] },
      ],
      warnings: ['old', 'y'],
    })
    return result
  }
  // The read starts at sequence 0 and the announcement gets 1, so `x` is replaced. Replaced
  // sources go after the others, hence `y` before `new`.
  const overtaken = await read(() => observeProviderWarnings(queryClient, { source: 'x', warnings: ['new'] }))
  expect(overtaken.warnings).toEqual(['y', 'new'])
  // Nothing is announced during this read: it starts and ends at sequence 1, so the pending
  // entries are cleared and the answer stands as it came.
  expect((await read(() => {})).warnings).toEqual(['old', 'y'])
  // Forgetting drops the state that the read began with, so its answer is refused even though it
  // arrives.
  await expect(read(() => forgetProviderWarnings(queryClient))).rejects.toThrow('CancelledError')
})
