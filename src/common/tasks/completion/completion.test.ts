/*
 * Checks how a task's stage and verdict follow from its links, worktrees and Git state, and how
 * fetches are shared and kept fresh. The large table goes through `judge`, which fills a small
 * situation up to a full task with one worktree, assigns pull requests to its units, and then
 * hands that one ownership to both the verdict and the stage evidence. The later tests call the
 * stage combination, the set-aside matcher and the fetch cache directly, the last with a clock
 * that is moved by hand.
 */
import { expect, test, vi } from 'vitest'
import { pullRequestLinkKeys } from '#common/providers/addresses/link-keys.ts'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { CorrelatedPullRequest } from '../correlations.ts'
import { combineStages } from './effective-stage.ts'
import type { EvidenceCorrelation, EvidenceTask, WorktreeGitState } from './evidence.ts'
import { createFreshFetchCache, freshFetchWindowMs } from './fresh-fetch-cache.ts'
import { assignPullRequestsToUnits } from './ownership.ts'
import { createSetAsideLinkMatcher } from './set-aside-links.ts'
import { taskStageEvidence } from './stage-evidence.ts'
import { linkedWorkVerdict } from './verdict.ts'

const urlOf = (number: number) => `https://github.com/acme/app/pull/${number}`
/**
 * The null `repoId` passes for the unit's own repository, so `headBranch` alone ties this link to
 * the worktree on `topic`. A row that overrides it with `other` cuts that tie.
 */
const link = (number: number, state: string, rest = {}) => ({
  providerId: 'github',
  url: urlOf(number),
  identifier: String(number),
  state,
  repoId: null,
  headBranch: 'topic',
  bindingState: 'live',
  ...rest,
})
/**
 * The checkout names the same worktree and branch as `entry`, which makes the pull request the
 * unit's own. Overriding it with undefined leaves one that is correlated but owned by no unit.
 */
const found = (number: number, state: string, rest: Partial<CorrelatedPullRequest> = {}): CorrelatedPullRequest => ({
  source: 'branch-match',
  entry: { providerId: 'github', pullRequest: { url: urlOf(number), state } as ProviderPullRequest },
  linkUrls: [],
  checkout: { worktreeId: 'w', branch: 'topic' },
  ...rest,
})
const entry = { repoId: 'r', worktreeId: 'w', branch: 'topic', goneAt: null }

/**
 * Each part is spread over the defaults in `judge`, so a row names only what differs from a clean
 * worktree on `topic`.
 */
interface Situation {
  task?: Partial<EvidenceTask>
  git?: Partial<WorktreeGitState>
  signals?: Partial<WorktreeGitState['signals']>
  correlation?: Partial<EvidenceCorrelation>
  /**
   * Left out, the task has no earlier stage, and nothing can count as vanished evidence.
   */
  last?: TaskStage
}

function judge({ task: facts, git, signals, correlation, last }: Situation) {
  const task = { id: 't', hold: null, worktreeEntries: [entry], prLinks: [], issueLinks: [], ...facts }
  // The cast is enough because the rules under test read only these three counts.
  const clean = { uncommittedFiles: 0, ahead: 0, aheadOfBase: 0, ...signals } as WorktreeGitState['signals']
  const state = { branch: 'topic', upstreamBranch: null, defaultBranch: 'main', isMainWorktree: false, ...git }
  // The correlation is present even when a row gives none, so an empty list means that the read
  // succeeded and found nothing. Only `fetchFailed` makes the unit count as unread.
  const ownership = assignPullRequestsToUnits(task, {
    gitByWorktree: new Map([['w', { ...state, signals: clean }]]),
    correlations: new Map([['w', { pullRequests: [], unresolvedPullRequestUrls: [], ...correlation }]]),
    linkCheckouts: new Map(),
  })
  const stages = { lastObservedStages: new Map(last ? [['t', last]] : []), explicitStages: new Map() }
  return { verdict: linkedWorkVerdict(task, ownership), ...taskStageEvidence(task, stages, ownership) }
}

const merged = { pullRequests: [found(1, 'merged')] }
/**
 * Only whether `goneAt` is set matters, not its text. The entry then yields a unit for its
 * recorded branch without any live state.
 */
const gone = { ...entry, goneAt: 'then' }

// Rows are matched partially, so fields that a row leaves out are not checked. In the squash row,
// `ahead` is 0 and the merge counts as landed despite 2 commits over the base; the one uncommitted
// file shows only as `localChanges`. With `ahead` at 1 the same merge no longer counts. In the
// failed read, the evidence is `development`, rank 1, and the last stage `review`, rank 2, wins
// because nothing is settled.
test.each<[string, Situation, object]>([
  ['nothing at all', { task: { worktreeEntries: [] } }, { verdict: 'not-done', stage: 'exploration' }],
  ['only merged links', { task: { worktreeEntries: [], prLinks: [link(1, 'merged')] } }, { verdict: 'done' }],
  [
    'an open link too',
    { task: { worktreeEntries: [], prLinks: [link(1, 'merged'), link(2, 'open')] } },
    { stage: 'review' },
  ],
  ['commits', { signals: { aheadOfBase: 2 } }, { stage: 'development' }],
  [
    'a squash with files left',
    { correlation: merged, signals: { aheadOfBase: 2, uncommittedFiles: 1 } },
    { stage: 'done', localChanges: true },
  ],
  ['commits after the merge', { correlation: merged, signals: { ahead: 1 } }, { verdict: 'not-done' }],
  [
    'a link that knows of the merge first',
    { task: { prLinks: [link(1, 'merged')] }, correlation: { pullRequests: [found(1, 'open')] } },
    { verdict: 'done' },
  ],
  [
    'an open link that only refers to the work',
    {
      task: { prLinks: [link(2, 'open', { headBranch: 'other' })] },
      correlation: {
        pullRequests: [found(1, 'merged'), found(2, 'open', { source: 'attached-link', checkout: undefined })],
      },
    },
    { verdict: 'done' },
  ],
  [
    'an open one that was set aside',
    {
      task: { prLinks: [link(2, 'open', { bindingState: 'archived' })] },
      correlation: { pullRequests: [found(1, 'merged'), found(2, 'open')] },
    },
    { verdict: 'done' },
  ],
  [
    'an unresolved address',
    { correlation: { ...merged, unresolvedPullRequestUrls: [urlOf(3)] } },
    { verdict: 'not-done' },
  ],
  [
    'a failed read',
    { correlation: { ...merged, pullRequestCompleteness: { fetchFailed: true } }, last: 'review' },
    { verdict: 'not-done', settled: false, stage: 'review' },
  ],
  [
    'a gone worktree whose link was merged',
    { task: { worktreeEntries: [gone], prLinks: [link(1, 'merged')] } },
    { verdict: 'done' },
  ],
  [
    'a main worktree that has moved on',
    { task: { prLinks: [link(1, 'merged')] }, git: { isMainWorktree: true, branch: 'next' }, signals: { ahead: 3 } },
    { verdict: 'done' },
  ],
  [
    'unseen work in another repository',
    { task: { worktreeEntries: [entry, { ...gone, repoId: 'r2', worktreeId: 'w2' }] }, correlation: merged },
    { verdict: 'withheld' },
  ],
  ['evidence that has vanished', { last: 'review' }, { noEvidence: true, evidence: 'review' }],
  ['a hold', { task: { hold: { kind: 'later' } }, correlation: merged }, { stage: 'later', underlying: 'done' }],
])('%s', (_name, situation, expected) => expect(judge(situation)).toMatchObject(expected))

// The evidence must rank above both the stage that was set and the evidence at that time. In the
// first row, `review` (2) does not exceed the 2 it had then, so `development` holds; in the
// second, `done` (3) does.
test.each([
  ['review', 'development', 'review', 'development'],
  ['done', 'development', 'review', 'done'],
  ['done', 'review', null, 'done'],
  ['development', 'review', null, 'review'],
  ['review', 'done', 'development', 'done'],
] as const)('evidence %s against %s, set at %s, gives %s', (evidence, stage, evidenceStage, expected) => {
  expect(combineStages(evidence, { stage, evidenceStage }).stage).toBe(expected)
})

test('an item is set aside only while no live link leads to it', () => {
  const aside = link(1, 'open', { bindingState: 'archived' })
  // The longer address must share a key with the plain one, or the first expectation fails.
  const keys = pullRequestLinkKeys('github', `${urlOf(1)}/files`)
  expect(createSetAsideLinkMatcher({ prLinks: [aside], issueLinks: [] })(keys)).toBe(true)
  // One live link outweighs the archived link to the same address.
  expect(createSetAsideLinkMatcher({ prLinks: [aside, link(1, 'open')], issueLinks: [] })(keys)).toBe(false)
})

test('fetches of one key share a run and count as fresh for a while, unless they failed', async () => {
  let now = 0
  const cache = createFreshFetchCache(1, () => now)
  const run = vi.fn<() => Promise<void>>(async () => {})
  // A rejected run leaves no time behind and is cleared from the runs in flight, so the next fetch
  // starts anew.
  await expect(cache.fetch('a', () => Promise.reject(new Error('down')))).rejects.toThrow('down')
  // The second call joins the first one's run, which is why both answer `fetched` after a single
  // call of `run`.
  expect(await Promise.all([cache.fetch('a', run), cache.fetch('a', run)])).toEqual(['fetched', 'fetched'])
  expect([await cache.fetch('a', run), run.mock.calls.length]).toEqual(['fresh', 1])
  // The window excludes its end: at exactly 5000 ms the entry is stale.
  now += freshFetchWindowMs
  expect(await cache.fetch('a', run)).toBe('fetched')
  // With room for one key, noting `b` evicts `a`, which must be fetched again although no time has
  // passed.
  cache.note('b')
  expect(await cache.fetch('a', run)).toBe('fetched')
})
