/*
 * Runs branch operations on git repositories and reads the outcome back, often with plain git
 * commands rather than through the code under test. Most tests start from `openSharedBranch`,
 * which sets up a local repository, its remote and a second clone. A push from that clone stays
 * unknown locally until a fetch, and several tests depend on that gap. Expected values follow from
 * the commits `base` and `pushed`, so changing the helper's history changes what the tests must
 * expect.
 */
import { expect, onTestFinished, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { cloneRepository } from '#test/kit/repositories.ts'
import { openGitPage, outcomeOf } from './testing/git-page.ts'

/** Opens the published branch `topic`, which a colleague has, too. */
async function openSharedBranch() {
  const page = await openGitPage()
  const { repository } = page
  // `main` and `release` both stay on this commit, while `topic` gets one commit more.
  const base = await repository.git('rev-parse', 'HEAD')
  await repository.git('branch', 'release')
  await repository.git('switch', '--quiet', '--create', 'topic')
  const pushed = await repository.commit({ one: '1' }, 'Pushed')
  // Added after the branches and the commit, so the remote starts out with `main`, `release` and
  // `topic`.
  const remote = await repository.addRemote()
  // Writes `origin/HEAD` in the local repository, which marks `main` as the default branch of the
  // remote.
  await repository.git('remote', 'set-head', 'origin', 'main')
  const colleague = await cloneRepository(remote)
  // The clone must outlive this function because `colleaguePushes` uses it later, so it is
  // disposed of at the end of the test.
  onTestFinished(() => colleague[Symbol.dispose]())
  await colleague.git('switch', '--quiet', 'topic')
  const colleaguePushes = async () => {
    await colleague.commit({ theirs: '' }, 'Theirs')
    await colleague.git('push', '--quiet')
  }
  const remoteBranches = async () =>
    (await repository.git('-C', remote, 'branch', '--format=%(refname:short)')).split('\n')
  return { ...page, base, pushed, colleaguePushes, remoteBranches }
}

test('the log holds the commits of the branch and of its upstream above the base, children first', async () => {
  const { git, root, repository, path, base, pushed, colleaguePushes } = await openSharedBranch()
  // Theirs and Local are both children of Pushed, so after the fetch `topic` and `origin/topic`
  // have diverged, with three commits above the base.
  await colleaguePushes()
  const head = await repository.commit({ two: '2' }, 'Local')
  await git.fetch(path)
  const subjects = async (scope: object, maxCount?: number) =>
    (await git.log(path, { scope, maxCount })).map(({ subject }) => subject)

  // Only the place of Pushed is certain, as the parent of the other two. Theirs is therefore
  // looked up by subject.
  const log = await git.log(path)
  expect([log.length, log.at(-1)?.hash]).toEqual([3, pushed])
  expect(log.find(({ subject }) => subject === 'Theirs')?.refTypes).toEqual([{ name: 'origin/topic', type: 'remote' }])
  // If `--all` reached git as an option, Theirs would show up too; the result is the plain local
  // history.
  expect(await subjects({ localOnly: true, headSha: '--all' })).toEqual(['Local', 'Pushed'])
  expect(await subjects({ localOnly: true, baseSha: pushed })).toEqual(['Local'])
  expect(await subjects({ localOnly: true, headSha: pushed })).toEqual(['Pushed'])
  expect(await subjects({}, 2)).toHaveLength(2)

  const theirs = await repository.git('rev-parse', 'origin/topic')
  // The first parents of `head` are `pushed` and then `base`, so a walk meets `pushed` but not
  // `theirs`, which sits beside `head`. `pushed` is above `main` and `release`, while `base` is
  // the tip of both. The oldest entry of the pushed history comes last and carries the message git
  // writes for a push.
  expect([
    await root.git.firstParentWalkTo(path, pushed, head),
    await root.git.firstParentWalkTo(path, theirs, head),
    await root.git.hasCommitsOfItsOwn(path, pushed, ['topic', '-x']),
    await root.git.hasCommitsOfItsOwn(path, base, ['topic']),
    await root.git.readPushedSha(path),
    (await root.git.readPushedHistory(path)).at(-1),
    await root.git.branchTracking(path, 'topic'),
  ]).toEqual([
    { onLine: true },
    { onLine: false, lastWalked: head },
    true,
    false,
    theirs,
    { sha: pushed, message: 'update by push' },
    { ref: 'origin/topic', gone: false, remote: 'origin', branch: 'topic' },
  ])

  // The merge is the fourth commit. It also counts one file, since compared with its first parent
  // it only brings in `theirs`.
  await repository.git('merge', '--quiet', '--no-edit', 'origin/topic')
  const counted = await git.log(path, { includeStats: true })
  expect(counted.map(({ stats }) => stats?.files)).toEqual([1, 1, 1, 1])
})

test('the work of a branch has landed once its target has it, merged or squashed', async () => {
  const { root, repository, path } = await openGitPage()
  const landed: boolean[] = []
  const look = async () => landed.push(await root.git.hasLandedOnTarget(path, 'topic'))
  // `how` is the merge option, the file name and the README text at once, so the second round
  // commits something new.
  for (const how of ['--no-ff', '--squash']) {
    // A fresh `topic` equals `main` and has no work yet, so the first look expects false although
    // `main` contains all of it.
    await repository.git('switch', '--quiet', '--force-create', 'topic', 'main')
    await look()
    await repository.commit({ [how]: '1' }, 'Work')
    await look()
    await repository.git('switch', '--quiet', 'main')
    // With `main` moved on, the two branches have diverged before the merge.
    await repository.commit({ 'README.md': how }, 'Main moves')
    await repository.git('merge', '--quiet', how, 'topic')
    // `--squash` only stages its result, and this commit records it. After `--no-ff` the merge
    // commit already exists, and this one adds no files.
    await repository.commit({}, 'Merged')
    await look()
    // Needs `--force` because a squash leaves the commits of `topic` outside the history of
    // `main`, so git regards them as unmerged.
    await repository.git('branch', '--delete', '--force', 'topic')
  }
  expect(landed).toEqual([false, false, true, false, false, true])
})

test('a saved merge target wins over a detected one, and saving the automatic one clears it', async () => {
  const { git, root, repository, path, base, record } = await openSharedBranch()
  const changes = record('git-changed')
  const state = () => git.getMergeTargetState(path, 'topic')
  const refusals = await Promise.all(
    ['-x', 'release', 'origin/none'].map((name) => outcomeOf(git.setMergeTarget(path, 'topic', name))),
  )
  expect(refusals).toEqual(['merge-target-invalid', 'merge-target-local', 'merge-target-not-found'])
  expect(await git.getMergeTargetState(path, 'main')).toEqual({ kind: 'unknown' })

  await git.setMergeTarget(path, 'topic', 'origin/release')
  expect(changes.flatMap(({ scopes }) => scopes)).toContain('merge-target')
  expect(await state()).toMatchObject({
    saved: 'origin/release',
    effective: 'origin/release',
    automatic: 'origin/main',
  })
  // `main` and `release` share the commit `base`, so the sha is the same for either target;
  // `targetBranch` tells which one was used.
  expect(await git.mergeBase(path)).toEqual({ sha: base, targetBranch: 'origin/release', override: null })
  expect(await root.git.recordReportedMergeTarget(path, 'origin/main')).toMatchObject({ kind: 'saved-target-wins' })
  // Saving the automatic target leaves `saved` at null, which is why the report below is recorded
  // while the one above lost.
  await git.setMergeTarget(path, 'topic', 'origin/main')
  expect(await state()).toMatchObject({ saved: null, effective: 'origin/main' })

  expect(await root.git.recordReportedMergeTarget(path, 'origin/release')).toMatchObject({
    kind: 'recorded',
    previous: null,
  })
  expect(await root.git.readEffectiveMergeTarget(path)).toBe('origin/release')
  // `commit-tree` without a parent makes a root commit, so `unrelated` shares no history with
  // `topic`. The override is reported as unusable, and the sha is still the one for the effective
  // target.
  await repository.git('branch', 'unrelated', await repository.git('commit-tree', 'HEAD^{tree}', '-m', 'Alone'))
  expect(await git.mergeBase(path, 'unrelated')).toMatchObject({ sha: base, override: 'unusable' })
})

test('an upstream must exist on a known remote, whose address is listed without its token', async () => {
  const { git, repository, path } = await openSharedBranch()
  const set = (upstream: string | null) => outcomeOf(git.setUpstream(path, 'topic', upstream))
  expect([await set('a b'), await set('other/main'), await set('origin/none'), await set('origin/main')]).toEqual([
    'upstream-invalid',
    'upstream-not-found',
    'upstream-not-found',
    'ok',
  ])
  // The elements are awaited from left to right, so the upstream is read before it is cleared.
  // Clearing it a second time is accepted.
  expect([(await git.status(path)).upstream, await set(null), await set(null)]).toEqual(['origin/main', 'ok', 'ok'])
  await repository.git('remote', 'add', 'fork', 'https://TOKEN@git.example/team/app.git')
  expect((await git.listRemotes(path))[1]).toEqual({
    name: 'fork',
    url: 'https://git.example/team/app.git',
    host: 'git.example',
    owner: 'team',
    repoName: 'app',
  })
})

// A row lists only what differs: without `local` the branch stays `topic`, without `remote` the
// remote is unchanged, and without `outcome` the rename must fail. The second row fails and yet
// has `better` on both sides, because only the deletion of the old remote branch is held back.
test.each([
  { name: 'moves the remote branch', local: 'better', remote: ['better', 'main', 'release'], outcome: 'ok' },
  {
    name: 'keeps one with commits not fetched yet',
    pushes: true,
    local: 'better',
    remote: ['better', 'main', 'release', 'topic'],
  },
  { name: 'is refused while the branch lacks fetched commits', pushes: true, fetches: true },
  { name: 'never deletes the base that the branch tracks', upstream: 'origin/release' },
])('a rename with the remote $name', async ({ pushes, fetches, upstream, local = 'topic', remote, outcome }) => {
  const { git, repository, path, colleaguePushes, remoteBranches } = await openSharedBranch()
  const before = await remoteBranches()
  if (pushes) await colleaguePushes()
  // Fetching makes the missing commit known locally, and the rename is then refused before it
  // changes anything. Without the fetch, the local rename and the push of the new name still
  // happen.
  if (fetches) await git.fetch(path)
  if (upstream) await git.setUpstream(path, 'topic', upstream)
  const rename = git.branchRename(path, { expectedBranch: 'topic', newBranch: 'better', renameRemote: true })
  expect(await outcomeOf(rename)).toBe(outcome ?? 'COMMAND_FAILED')
  expect([await repository.git('branch', '--show-current'), await remoteBranches()]).toEqual([local, remote ?? before])
  expect((await git.status(path)).upstream).toBe(upstream ?? `origin/${local}`)
})

test('a rename drops an upstream that is gone, and is refused after a switch', async () => {
  const { git, repository, path } = await openSharedBranch()
  // An empty source before the colon deletes `topic` on the remote. The upstream setting of the
  // local branch remains and now points at nothing.
  await repository.git('push', '--quiet', 'origin', ':topic')
  const rename = () => git.branchRename(path, { expectedBranch: 'topic', newBranch: 'better' })
  // The first rename leaves `better` checked out, so repeating it with `topic` as the expected
  // branch is rejected.
  expect([await rename(), (await git.status(path)).upstream]).toEqual(['', null])
  await expect(rename()).rejects.toThrow('the checked-out branch changed')
})

test.each([
  { known: true, local: 'topic' },
  { known: false, local: 'taken' },
])('a rename puts no commit on a remote branch that has the new name (fetched: $known)', async ({ known, local }) => {
  const { git, repository, path, base, pushed } = await openSharedBranch()
  await repository.git('push', '--quiet', 'origin', 'main:taken')
  // The push also created `origin/taken` locally. Without that ref the conflict shows only at the
  // remote, by which time the local branch already has the new name.
  if (!known) await repository.git('update-ref', '-d', 'refs/remotes/origin/taken')
  await expect(
    git.branchRename(path, { expectedBranch: 'topic', newBranch: 'taken', renameRemote: true }),
  ).rejects.toThrow('origin/taken already exists')
  expect(await repository.git('branch', '--show-current')).toBe(local)
  // `taken` still at `base` and `topic` still at `pushed` show that neither remote branch was
  // moved.
  expect(await repository.git('ls-remote', 'origin', 'taken', 'topic')).toBe(
    `${base}\trefs/heads/taken\n${pushed}\trefs/heads/topic`,
  )
})

test('a rename that fails on the remote says how far it came, and can be tried again', async () => {
  const { git, repository, path, remoteBranches } = await openSharedBranch()
  const rename = (expectedBranch: string, newBranch: string) =>
    git.branchRename(path, { expectedBranch, newBranch, renameRemote: true })
  // `pushUrl` redirects pushes only, so the rename succeeds locally and fails at the push.
  await repository.git('config', 'remote.origin.pushUrl', '/nowhere')
  await expect(rename('topic', 'better')).rejects.toThrow('The branch was renamed only here — ')
  await repository.git('config', '--unset', 'remote.origin.pushUrl')
  // The local branch already has its new name, so passing it as both names finishes just the
  // remote half.
  await rename('better', 'better')
  expect([await repository.git('branch', '--show-current'), await remoteBranches()]).toEqual([
    'better',
    ['better', 'main', 'release'],
  ])
  const remote = await repository.git('remote', 'get-url', 'origin')
  // The remote now accepts the new branch but refuses to delete the old one, which stops the
  // rename between those two steps.
  await repository.git('-C', remote, 'config', 'receive.denyDeletes', 'true')
  await expect(rename('better', 'best')).rejects.toMatchObject({
    message: expect.stringContaining('best was pushed, but origin/better could not be deleted'),
    data: { stderr: expect.stringContaining('deletion prohibited') },
  })
})

test('the plain operations of tasks create, switch and delete branches, and drop no commit unasked', async () => {
  const { root, repository, path, base, pushed } = await openSharedBranch()
  const { git } = root
  await git.branchCreate(path, 'tracking', 'origin/main')
  // Git sets an upstream when a branch starts from a remote one, so `noTrack` is what keeps `work`
  // without any.
  await git.branchCreate(path, 'work', 'origin/main', { noTrack: true })
  expect([(await git.branchTracking(path, 'tracking'))?.ref, await git.branchTracking(path, 'work')]).toEqual([
    'origin/main',
    null,
  ])
  await expect(git.branchCreate(path, 'topic', base)).rejects.toThrow('already exists')

  await git.branchSwitch(path, 'work')
  const tip = await repository.commit({ own: '1' })
  const snapshot = () => git.getWorktreeSnapshot(path, { ignoreUntracked: true })
  writeFiles(path, { untracked: '' })
  expect(await snapshot()).toEqual({ head: tip, branch: 'work', dirty: false })
  writeFiles(path, { own: '2' })
  // `topic` lacks the changed file `own`, so switching would lose the edit. `own` is a file and
  // not a branch; the snapshot below is still dirty, so the name was not taken as a path to
  // restore.
  for (const name of ['topic', 'own']) expect(await outcomeOf(git.branchSwitch(path, name))).not.toBe('ok')
  expect(await snapshot()).toEqual({ head: tip, branch: 'work', dirty: true })
  // Even with `force` and the right tip, the branch that is checked out is not deleted.
  expect(await outcomeOf(git.branchDelete(path, 'work', { force: true, expected: tip }))).not.toBe('ok')

  await repository.git('switch', '--discard-changes', '--detach', base)
  expect(await snapshot()).toEqual({ head: base, branch: null, dirty: false })
  // Only commits strictly below the tip count: `base` is the parent of `tip`, `pushed` is on
  // another branch, and `tip` itself does not qualify.
  expect(await Promise.all([base, pushed, tip].map((sha) => git.walkMetCommitBelow(path, sha, tip)))).toEqual([
    true,
    false,
    false,
  ])
  // A matching `expected` does not replace `force`: `work` has a commit that is not merged.
  for (const options of [{}, { expected: tip }])
    expect(await outcomeOf(git.branchDelete(path, 'work', options))).toBe('BRANCH_NOT_MERGED')
  // `expected` guards against a branch that has moved: `work` is at `tip`, so naming `base` is
  // refused despite `force`.
  expect(await outcomeOf(git.branchDelete(path, 'work', { force: true, expected: base }))).not.toBe('ok')
  expect(await git.resolveRef(path, 'work')).toBe(tip)
  await git.branchDelete(path, 'work', { force: true, expected: tip })
  await git.branchDelete(path, 'tracking', { expected: base })
  expect([await git.resolveRef(path, 'work'), await git.listLocalBranchNames(path)]).toEqual([
    null,
    ['main', 'release', 'topic'],
  ])

  // HEAD is detached, so this commit belongs to no branch and a switch would leave it behind. Once
  // `kept` points at it, the same switch goes through.
  await repository.commit({ loose: '' })
  await expect(git.branchSwitch(path, 'topic')).rejects.toThrow('commits that are on no branch')
  await repository.git('branch', 'kept')
  await git.branchSwitch(path, 'topic')
})
