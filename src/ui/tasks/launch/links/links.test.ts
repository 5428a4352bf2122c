/*
 * Runs pasted links through recording, staging and settling with plain data, and compares what is
 * staged before and after the link's target is known. The table carries one record through all
 * three steps, so a case covers both the provisional place and the final one. Two further tests
 * cover which link wins when several point into one repository, and a failed read of the remotes.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import type { Paste } from '#ui/work/composer/paste-record.ts'
import { recordPastedLink, settlePastedRecord, stagePastedRecord, type PasteStage } from './paste-records.ts'
import { resolvePastedLaunchTarget, type LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'
import { readLaunchRepoState } from './read-pasted-link.ts'

const pasteOf = (kind: Paste['kind'], repoName: string): Paste => {
  const url = `https://github.com/acme/${repoName}`
  const link = { url: `${url}/${kind === 'pr' ? 'pull' : 'issues'}/7`, providerId: 'github', identifier: '7' }
  return { kind, link, repo: { providerId: 'github', url, repoName, repoOwner: 'acme' } }
}

const remote = {
  name: 'origin',
  url: 'git@github.com:acme/shop.git',
  host: 'github.com',
  owner: 'acme',
  repoName: 'shop',
}
/**
 * Knows shop alone, so a paste into blog matches no repository here and has to be cloned.
 */
const state: LaunchRepoState = {
  repos: [{ id: 's', path: '/shop', remotes: [remote] }],
  reposLoading: false,
  hasCodeHostingProvider: true,
}
/**
 * Its clone address ends in .git while the pasted one does not, so the clone case also shows that
 * settling swaps the address.
 */
const pullRequest = {
  headBranch: 'round-once',
  baseBranch: 'main',
  baseRepoCloneHttps: 'https://github.com/acme/blog.git',
} as ProviderPullRequest

const emptyStage: PasteStage = { repos: [], clones: [], records: [] }
/**
 * Leaves out the generated ids, which differ on each run. A clone on the default choice has a null
 * branch, hence "new-branch null" in the table.
 */
const summarize = ({ repos, clones }: PasteStage) => [
  ...repos.map(({ config }) => `${config.repoPath} ${config.strategy}${'branch' in config ? ` ${config.branch}` : ''}`),
  ...clones.map(({ cloneUrl, config }) => `${cloneUrl} ${config.strategy} ${config.branch}`),
]

test.each([
  {
    name: 'a pull request of a repository that is here takes its branch there, and an untouched place with it',
    paste: pasteOf('pr', 'shop'),
    stage: {
      ...emptyStage,
      repos: [{ id: 'c', config: { repoId: 's', repoPath: '/shop', strategy: 'new-branch' as const } }],
    },
    staged: ['/shop new-branch'],
    settled: ['/shop pr-branch round-once'],
  },
  {
    name: 'a pull request of any other repository clones it first',
    paste: pasteOf('pr', 'blog'),
    stage: emptyStage,
    staged: ['https://github.com/acme/blog new-branch null'],
    settled: ['https://github.com/acme/blog.git pr-branch round-once'],
  },
  {
    name: 'an issue gets a worktree in its repository',
    paste: pasteOf('issue', 'shop'),
    stage: emptyStage,
    staged: ['/shop new-branch'],
    settled: ['/shop new-branch'],
  },
])('$name', ({ paste, stage, staged, settled }) => {
  const recorded = recordPastedLink([], paste, undefined)
  const record = recorded.kind === 'record' ? recorded.record : undefined
  // In the first case the chip that is there already answers for the link, so owns stays absent
  // and settling has no chip of its own to remove.
  const { stage: next, owns } = stagePastedRecord({ ...stage, records: [record!] }, record!, state)
  expect(summarize(next)).toEqual(staged)
  const target = resolvePastedLaunchTarget(paste, state, paste.kind === 'pr' ? pullRequest : undefined, undefined)
  // Ownership is copied onto the record here, since staging returns it beside the stage and does
  // not write it into the records.
  const after = settlePastedRecord(next, { ...record!, ...(owns && { owns }) }, target)
  expect([summarize(after), after.records]).toEqual([settled, []])
})

test('a pull request decides where its repository is worked in: later issues yield to it, and earlier links to the next one', () => {
  const first = recordPastedLink([], pasteOf('pr', 'shop'), undefined)
  const records = first.kind === 'record' ? [first.record] : []
  expect(recordPastedLink(records, pasteOf('issue', 'shop'), undefined)).toEqual({ kind: 'link-only' })
  // The first record has order 0, so this one gets 1. It reports the earlier one as superseded,
  // and the list passed in stays as it was.
  expect(recordPastedLink(records, pasteOf('pr', 'shop'), undefined)).toMatchObject({
    record: { order: 1 },
    supersedes: records,
  })
})

test('repositories of which nothing could be read are not taken for missing, so none is cloned again', async () => {
  const client = fakeClient({
    app: { getRepos: async () => [{ id: 's', path: '/shop' }] as never },
    git: { listCatalogRemotes: () => Promise.reject(new ConnectionLostError()) },
    provider: { listProviders: async () => [] },
  })
  // The new query client has no cached remotes to fall back on, so the rejection reaches the
  // caller.
  await expect(readLaunchRepoState({ ...client, queryClient: new QueryClient() })).rejects.toThrow(ConnectionLostError)
})
