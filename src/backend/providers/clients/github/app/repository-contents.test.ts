/*
 * Runs the repository, ref, commit, blame and account reads against a simulated GitHub with a
 * small known history. `startWithHistory` builds it afresh for each test: four commits on main, a
 * tag on the second, and a fork parent. The expected shas and counts all follow from that history,
 * so changing its order changes nearly every assertion.
 */
import { expect, test } from 'vitest'
import { enterprise, startGitHub } from '../testing/test-github.ts'

const app = { owner: 'acme', repo: 'app' }

async function startWithHistory() {
  // On an Enterprise Server, so that a read which went to GitHub's own service would find no host.
  const world = await startGitHub({ origin: enterprise })
  // a.txt is changed by commits 0, 2 and 3, b.txt by commit 1 alone. The path reads below rely on
  // this.
  const commits = ['a.txt', 'b.txt', 'a.txt', 'a.txt'].map((file, i) =>
    world.github.addCommit('acme/app', { message: `Change ${i}`, files: { [file]: 'one\ntwo' } }),
  )
  // The defaults only satisfy the type checker; there are four commits.
  const [first = '', second = '', third = '', last = ''] = commits.map(({ oid }) => oid)
  // The tag is on the second commit, so two commits lie after it. INTERNAL is the visibility that
  // has no name of its own in the result.
  world.github.addRepository('acme/app', { tags: { v1: second }, visibility: 'INTERNAL', parent: 'origin/app' })
  return { ...world, commits, first, second, third, last }
}

test('a repository tells its branch, parent, visibility, refs and people', async () => {
  await using world = await startWithHistory()
  const { api, call, github, last } = world
  github.addUser('ada', { email: 'ada@example.com', signingKeys: ['ssh-ed25519 A'] })

  expect(await api.getDefaultBranch(call, app)).toMatchObject({ name: 'main' })
  expect(await api.getRepositoryMetadata(call, app)).toMatchObject({
    isFork: true,
    parent: { owner: 'origin', name: 'app' },
  })
  expect(await api.getRepositoryVisibility(call, app)).toBe('private')
  // A limit above 100 is accepted and lowered by `limitOf`.
  expect(await api.getBranches(call, app, { limit: 250 })).toMatchObject({
    values: [{ name: 'main', target: { oid: last } }],
  })
  expect(await api.getTags(call, app)).toMatchObject({ values: [{ name: 'v1' }], paging: { more: false } })
  expect(await api.getCurrentUser(call, app)).toMatchObject({ username: 'ada', email: 'ada@example.com' })
  expect(await api.getAccountForCommit(call, 'acme', 'app', last)).toMatchObject({ id: 'ada', name: 'Ada Lovelace' })
  expect(await api.getAccountForEmail(call, 'ada@example.com')).toMatchObject({ id: 'ada' })
  // The unknown address has no entry in the map, rather than one with an empty value.
  expect(await api.getAccountsForEmails(call, ['nobody@example.com', 'ada@example.com'])).toEqual(
    new Map([['ada@example.com', 'ada']]),
  )
  expect(await api.getUserSshSigningKeys(call, 'ada')).toHaveProperty('0.key', 'ssh-ed25519 A')

  // This repository is never created. Reads of single things then give undefined and reads of
  // lists an empty list; none of them throws.
  const gone = { owner: 'acme', repo: 'gone' }
  expect(await api.getDefaultBranch(call, gone)).toBeUndefined()
  expect(await api.getBranches(call, gone)).toEqual({ values: [] })
  expect(await api.getCommit(call, gone, 'main')).toBeUndefined()
  expect(await api.getBlame(call, gone, 'main', 'a.txt')).toMatchObject({ ranges: [] })
})

test('histories, comparisons and blame are read without a clone', async () => {
  await using world = await startWithHistory()
  const { api, call, commits, first, second, third, last } = world
  const oids = ({ values }: { values: { oid: string }[] }) => values.map(({ oid }) => oid)
  // The date goes with the second commit, and the searches for refs below look at that moment
  // alone.
  const secondDate = new Date(commits[1]?.date ?? '')

  expect(await api.getCommit(call, app, 'v1')).toMatchObject({
    oid: second,
    changedFiles: 1,
    parents: { nodes: [{ oid: first }] },
  })
  expect(oids(await api.getCommitsCoreSingle(call, app, 'main'))).toEqual([last])
  // An open end stands for the tip of the default branch. The tagged commit itself is left out, as
  // in Git's own ranges.
  expect(oids(await api.getCommitsCoreRange(call, app, 'v1..'))).toEqual([last, third])
  expect(await api.getCommitCount(call, app, 'refs/heads/main')).toBe(4)
  // Three commits touch a.txt, so a limit of two leaves one over and `more` is true.
  expect(await api.getCommitShas(call, app, 'main', { path: 'a.txt', limit: 2 })).toMatchObject({
    values: [last, third],
    paging: { more: true },
  })
  // Commits after `first` come oldest first, without `first` itself.
  expect(await api.getNextCommitRefs(call, app, 'main', 'a.txt', first)).toEqual([third, last])
  // Nothing follows the newest commit: the page holds just that commit, and cutting at it leaves
  // none.
  expect(await api.getNextCommitRefs(call, app, 'main', 'a.txt', last)).toEqual([])
  expect(await api.getBranchesWithCommits(call, app, [second], 'contains', secondDate)).toEqual(['main'])
  // Main does contain the third commit, but not at the second one's date, so it isn't found. The
  // date has to belong to the sha sought.
  expect(await api.getBranchWithCommit(call, app, 'main', [third], 'contains', secondDate)).toEqual([])
  expect(await api.getTagsWithCommit(call, app, second, secondDate)).toEqual(['v1'])
  expect(await api.resolveReference(call, app, 'v1')).toBe(second)
  expect(await api.resolveReferenceForPath(call, app, 'main', 'b.txt')).toEqual({ sha: second, exists: true })
  expect(await api.getBlame(call, app, 'main', 'a.txt')).toHaveProperty('ranges.0.commit.oid', last)
})

test('a commit search goes on from its cursor with the cursor’s page size', async () => {
  await using world = await startWithHistory()
  const { api, call, last } = world

  // Three of the four matches fit on this page, which leaves one for the next.
  const first = await api.searchCommits(call, 'Change', { limit: 3 })
  expect(first?.pageInfo).toEqual({
    startCursor: '1 3 0',
    endCursor: '2 3 3',
    hasPreviousPage: false,
    hasNextPage: true,
  })
  // The limit of 50 differs from the first page's 3. The second page must still begin after the
  // third match, so `last` is its only value.
  expect(await api.searchCommitShas(call, 'Change', { limit: 50, cursor: first?.pageInfo.endCursor })).toMatchObject({
    values: [{ sha: last }],
    pageInfo: { hasNextPage: false, hasPreviousPage: true },
  })
})
