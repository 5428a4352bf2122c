/*
 * Drives the refresher with scripted results, one for each pass. The pause between passes is zero
 * and the pending answer is ten minutes off, so the refresh wins the race.
 */
import { expect, test } from 'vitest'
import type { LinkRefreshResult } from '#common/tasks/link-refresh.ts'
import { createAgentLinkRefresher } from './agent-link-refresher.ts'

const quiet = { status: 'refreshed', changedLinks: 0, branchChanged: false, branchesProven: true } as const

/**
 * A script of one result also claims a linked pull request, which ends the refresh after the first
 * pass. Any other length leads to a second pass, unless the first was skipped or limited.
 */
function refresherOf(results: Partial<LinkRefreshResult>[], now = () => 0) {
  const hasPullRequest = results.length === 1
  return createAgentLinkRefresher({
    refresher: {
      // Rows state only what differs from a quiet refresh. Once the script has run out, the quiet
      // result stands.
      refreshNow: async () => ({ ...quiet, rateLimited: [], rateLimitedProviderIds: [], ...results.shift() }),
    },
    hasPullRequestLink: () => hasPullRequest,
    now,
    times: { betweenPassesMs: 0, pendingAfterMs: 600_000 },
  })
}

test.each<[Partial<LinkRefreshResult>[], string]>([
  [[{ changedLinks: 1 }], 'Refreshed. 1 link changed.'],
  [
    [{ changedLinks: 1 }, { changedLinks: 1, branchChanged: true }],
    'Refreshed. 2 links changed; branch pull requests changed.',
  ],
  [[{ changedLinks: 1 }, { status: 'skipped' }], 'Refreshed. 1 link changed.'],
  [[{ branchesProven: false }], 'Refreshed, but some branch pull requests could not be read yet.'],
  [[{ rateLimitedProviderIds: ['github'], retryAfterMs: 1_200 }], 'A provider is limiting requests; try again in 2 s.'],
])('%j reads "%s"', async (results, message) => {
  expect(await refresherOf(results)('t')).toMatchObject({ message })
})

test('a task cools down after a refresh, but not after one that was skipped', async () => {
  let time = 0
  const refresh = refresherOf([{ status: 'skipped' }], () => time)
  expect([(await refresh('t')).status, (await refresh('t')).status]).toEqual(['skipped', 'refreshed'])
  // The second call started the cooldown at 0, so 15,000 - 5,000 = 10,000 ms remain.
  time = 5_000
  expect(await refresh('t')).toMatchObject({ retryAfterMs: 10_000, message: 'Called too recently; try again in 10 s.' })
  time = 15_000
  expect((await refresh('t')).status).toBe('refreshed')
})
