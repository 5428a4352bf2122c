/*
 * Checks the decisions of branch matching and head proof with tables of cases, without a
 * repository or a host. The remotes, the checkout and the merged pull request are shared fixtures,
 * and a case spreads its own facts over them. For the proofs, git is an object whose answers
 * depend on the name of the commit, so each name stands for one situation in the history.
 */
import { expect, test } from 'vitest'
import { remoteRenameKey } from '#common/providers/remotes/link-matching.ts'
import { planBranchMatch } from './branch-match.ts'
import { checkoutFitsPullRequest, proveCheckoutHead, type Checkout, type PrCheckoutCandidate } from './checkouts.ts'
import { candidateIssueKeys } from './issue-keys.ts'

// In `2026-01-notes` the number pattern would take 2026, but the date pattern drops it.
// `release-2` gives nothing because `release` is neither a project nor a prefix that may stand
// before a number.
test.each([
  ['ada/web-12-login', ['WEB-12']],
  ['feature-WEB-12', ['WEB-12']],
  ['fix/issue-34', ['34']],
  ['56-crash', ['56']],
  ['release-2', []],
  ['2026-01-notes', []],
  [' ', []],
])('the branch %j names %j', (branch, keys) => expect(candidateIssueKeys(branch)).toEqual(keys))

const remote = (name: string, owner: string) => ({
  name,
  owner,
  repoName: 'app',
  host: 'github.com',
  url: `git@github.com:${owner}/app.git`,
})
const [origin, upstream] = [remote('origin', 'ada'), remote('upstream', 'acme')]

test.each([
  ['topic', { remote: 'origin', branch: 'topic' }, ['ada/app', 'acme/renamed ada']],
  ['topic', { remote: 'upstream', branch: 'main' }, ['ada/app', 'acme/renamed ada', 'acme/renamed', 'ada/app acme']],
  ['main', { remote: 'origin', branch: 'main' }, []],
])('%s, tracking %j, is looked for in %j', (branch, tracked, places) => {
  const { targets } = planBranchMatch({ remotes: [origin, upstream], upstream: tracked }, [branch], {
    providers: [{ id: 'github', connected: true, connections: [] }],
    canonical: new Map([[remoteRenameKey(upstream), { verdict: { canonical: 'renamed' } }]]),
    forks: new Map(),
    hidden: new Set(),
    defaultBranches: new Map([['origin', 'main']]),
  })
  // `acme/renamed ada` reads as the repository `acme/renamed` with the head owner `ada`; without a
  // head owner the trailing space is trimmed.
  expect(targets.map(({ target: { owner, repo, headOwner = '' } }) => `${owner}/${repo} ${headOwner}`.trim())).toEqual(
    places,
  )
})

/**
 * The local name matches no pull request here, so a fit can come only from the second name,
 * `topic`.
 */
const checkout: Checkout = {
  checkout: { worktreeId: 'w', branch: 'local' },
  path: '/w',
  branches: ['local', 'topic'],
  remotes: [upstream],
  trunks: ['main'],
}
const merged: PrCheckoutCandidate = {
  providerId: 'github',
  url: 'https://github.com/acme/app/pull/1',
  repoOwner: 'acme',
  repoName: 'app',
  headBranch: 'Topic',
  status: 'merged',
  headSha: null,
  settledBy: null,
  headRepoUnknown: false,
}

test('a checkout fits by its upstream, but never the trunk of a stranger', () => {
  expect(checkoutFitsPullRequest(checkout, merged)).toBe(true)
  // Base repository and branch name both match, but the head is in bob's fork, which is none of
  // the remotes, and `main` is a trunk.
  const ofStranger = { ...merged, headBranch: 'main', headRepo: { owner: 'bob' } }
  expect(checkoutFitsPullRequest({ ...checkout, branches: ['main'] }, ofStranger)).toBe(false)
})

test.each<[Partial<PrCheckoutCandidate>, boolean, string]>([
  [{ headSha: 'on-line' }, false, 'holds'],
  [{ headSha: 'on-line', headRepoUnknown: true }, true, 'unknown'],
  [{ headSha: 'merged-below' }, true, 'refuted'],
  [{ headSha: 'merged-below' }, false, 'unknown'],
  [{ headSha: 'elsewhere' }, true, 'unknown'],
  [{ headSha: 'further-on' }, false, 'holds'],
  [{ headSha: 'never-fetched' }, false, 'unknown'],
  [{ headSha: 'never-fetched', settledBy: '2026-03-01' }, false, 'holds'],
  [{ headSha: 'never-fetched', settledBy: '2026-03-01', status: 'closed' }, false, 'unknown'],
  [{ headSha: 'never-fetched', settledBy: '2026-01-01' }, false, 'unknown'],
  [{ settledBy: '2026-03-01' }, false, 'holds'],
  [{ settledBy: '2026-01-01' }, true, 'refuted'],
  [{ settledBy: '2026-01-01' }, false, 'unknown'],
])('a merged pull request with %j, refutable %s: %s', async (facts, mayRefute, proof) => {
  const git: Parameters<typeof proveCheckoutHead>[0] = {
    // This date lies between the two `settledBy` dates of the table: January is before the
    // worktree's last commit, March after it.
    readHeadCommit: async () => ({ sha: 'head', committedAt: '2026-02-01' }),
    async firstParentWalkTo(_path, sha) {
      if (sha === 'further-on' || sha === 'never-fetched') return undefined
      return sha === 'on-line' ? { onLine: true } : { onLine: false, lastWalked: 'trunk' }
    },
    // The rejection must count as "not below". The merged case settled in March then goes on to
    // `hasLandedOnTarget` and holds, while the closed one stays unknown.
    async isAncestor(_path, _head, sha) {
      if (sha === 'never-fetched') throw new Error('Not a valid commit name')
      return sha === 'further-on'
    },
    walkMetCommitBelow: async (_path, sha) => sha === 'merged-below',
    // Only the head has commits of its own; `trunk`, where the walk ends, has none, which a
    // refutation requires.
    hasCommitsOfItsOwn: async (_path, sha) => sha === 'head',
    hasLandedOnTarget: async () => true,
  }
  expect(await proveCheckoutHead(git, { ...merged, ...facts }, checkout, { mayRefute })).toBe(proof)
})
