/*
 * Pins down how the lookup helpers behave over time and under sharing: cooldowns, held answers,
 * batch packing, branch reads and rename verdicts. The cooldown and hold tests own their clock, a
 * plain `now` variable that the test moves by hand. Their calls build on the state left by earlier
 * ones, so the order of the steps is part of each expectation.
 */
import { expect, test, vi } from 'vitest'
import type { RepositoryResolution } from '#common/providers/read-answers.ts'
import type { BranchLookupAnswer, BranchLookupRequest } from '#backend/providers/data/backend/branch-lookups.ts'
import { createBranchReads } from './branch-reads.ts'
import { batchLookupsByTarget } from './chunks.ts'
import { createCooldownTracker } from './cooldowns.ts'
import { createLookupHolds } from './lookup-holds.ts'
import { renameVerdict } from './repository-identities.ts'

test('a cooldown doubles when it is tripped again soon, up to its limit', () => {
  let now = 0
  const cooldowns = createCooldownTracker({ now: () => now, baseCooldownMs: 100, maxCooldownMs: 300 })
  function trip(at: number, options?: { minCooldownMs?: number; startedAt?: number }) {
    now = at
    cooldowns.trip('host', options)
    return cooldowns.remainingMs('host')
  }
  // The first trip ends at 100, and the second is ignored because its request began at 50, during
  // that cooldown. The trip at 101 doubles to 200 and ends at 301, so at 102 there are 199 left.
  // The 900 asked for at 103 is cut to the limit of 300.
  expect([trip(0), trip(100, { startedAt: 50 }), trip(101), trip(102), trip(103, { minCooldownMs: 900 })]).toEqual([
    100, 0, 200, 199, 300,
  ])
  // At 404 the last cooldown has just ended, so the limit applies again; by 5000 the quiet spell
  // has brought it back to the base of 100.
  expect([trip(404), trip(5000)]).toEqual([300, 100])
  // The host asks for more time in an answer to a request that began before the cooldown did.
  expect([trip(5001, { startedAt: 4999, minCooldownMs: 250 }), trip(5300, { startedAt: 4999 })]).toEqual([250, 0])
})

test('a forced lookup shares only with its own scope, and nothing is held of a failure or of no answer', async () => {
  let [now, count] = [0, 0]
  const holds = createLookupHolds<number>(() => now)
  const look = (scope?: string) =>
    holds.lookup('key', { forceRefresh: scope !== undefined, scope }, 10, async () => ++count)
  // The first forced call can't use the unforced answer 1 and replaces it with 2, which then
  // serves both the unforced call and scope `a`. Scope `b` has to produce 3.
  expect([await look(), await look('a'), await look(), await look('a'), await look('b')]).toEqual([1, 2, 2, 2, 3])
  // The answer 3 was stored at 0 for 10, and an entry whose expiry equals the present time is
  // already dropped.
  now = 10
  expect(await look()).toBe(4)
  await holds.lookup('none', {}, 10, async () => undefined)
  await expect(holds.lookup('failed', {}, 10, () => Promise.reject(new Error('down')))).rejects.toThrow('down')
  expect([holds.holds('none'), holds.holds('failed')]).toEqual([false, false])
})

const lookupOf = (branch: string) => ({ providerId: 'github' as const, target: { owner: 'o', repo: 'r', branch } })

// A group that would overflow the batch starts a new one instead of being split, hence 60 and 60.
// One above a hundred has to be split: 250 gives 100, 100 and 50, and that rest takes in the 20.
test.each([
  [
    [60, 60],
    [60, 60],
  ],
  [
    [30, 250, 20],
    [30, 100, 100, 70],
  ],
])('groups of %j are packed as %j', (groups, sizes) => {
  const lookups = groups.flatMap((size, group) => Array.from({ length: size }, () => lookupOf(`${group}`)))
  expect(batchLookupsByTarget(lookups).map(({ length }) => length)).toEqual(sizes)
})

test('branches are read a hundred at a time, held until they expire, and a reset calls the rest off', async () => {
  const answer = async ({ targets }: BranchLookupRequest): Promise<BranchLookupAnswer> => ({
    supported: true,
    warnings: [],
    lookups: targets.flatMap(({ key, branch }) => (branch === '7' ? [] : [{ key, pullRequests: [] }])),
  })
  const lookUpBranchPullRequests = vi.fn<typeof answer>(answer)
  const reads = createBranchReads({ lookUpBranchPullRequests })
  const lookups = Array.from({ length: 150 }, (_, index) => lookupOf(`${index}`))
  const countFailed = async () =>
    [...(await reads.read(lookups)).values()].filter(({ status }) => status === 'failed').length
  const sizes = () => lookUpBranchPullRequests.mock.calls.map(([{ targets }]) => targets.length)

  // Branch 7 is left out of the answer and so counts as failed. Both reads run at once and share
  // the same two requests.
  expect(await Promise.all([countFailed(), countFailed()])).toEqual([1, 1])
  reads.expireBranchPullRequests(['8'])
  await countFailed()
  // The third request asks for branch 8, which was expired, and for branch 7, whose failure wasn't
  // held.
  expect(sizes()).toEqual([100, 50, 2])

  reads.clear()
  lookUpBranchPullRequests.mockImplementationOnce((request) => (reads.clear(), answer(request)))
  // The clear comes during the first request, so the other 50 are not asked for; with branch 7
  // that makes 51 failures and one more call.
  expect([await countFailed(), sizes().length]).toEqual([51, 4])
})

const resolved = (owner: string): RepositoryResolution => ({
  status: 'resolved',
  identity: { host: 'h', owner, repo: 'new', renamed: true },
})

test.each([
  [resolved('ACME'), 'github', { canonical: 'new' }],
  [resolved('other'), 'github', 'keep-literal'],
  [{ status: 'not_found', identity: null }, 'github', 'keep-literal'],
  [{ status: 'not_found', identity: null }, 'gitlab', 'use-heuristic'],
  [{ status: 'undetermined', identity: null }, 'github', 'use-heuristic'],
] as const)('%j on %s means %j', (resolution, providerId, verdict) => {
  expect(renameVerdict(resolution, { owner: 'acme' }, providerId)).toEqual(verdict)
})
