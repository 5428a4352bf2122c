/*
 * Drives pushes, pulls and fetches against real repositories. Most tests start from
 * `openWithColleague`, whose second clone can change the remote without the first repository
 * knowing. What counts is the difference between three places: the local branch, the `origin/…`
 * ref as last fetched, and the remote's true tip, which `remoteTip` reads. Hangs, refusals and
 * changes at awkward moments come from hooks, git settings and small HTTP servers. `outcomeOf`
 * turns a result into `ok` or an error code, so that several can be compared at once.
 */
import { once } from 'node:events'
import { chmodSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { queueLimits } from '#backend/git/process/command-queue.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { cloneRepository } from '#test/kit/repositories.ts'
import { installHook, openGitPage, outcomeOf } from './testing/git-page.ts'

async function openWithColleague() {
  const page = await openGitPage()
  const remote = await page.repository.addRemote()
  const colleague = await cloneRepository(remote)
  // The clone must outlive this function, so `using` won't do here: it would dispose of the clone
  // on return.
  onTestFinished(() => colleague[Symbol.dispose]())
  const colleaguePushes = async (files: Record<string, string>) => {
    const sha = await colleague.commit(files)
    await colleague.git('push', '-q')
    return sha
  }
  return {
    ...page,
    colleague,
    colleaguePushes,
    remote,
    // Asks the remote repository itself, as `origin/main` in the page's repository may be out of
    // date.
    remoteTip: (branch = 'main') => page.repository.git('-C', remote, 'rev-parse', branch),
  }
}

test('a branch is published, and never onto the branch that it was started from', async () => {
  const { git, repository, path, remoteTip, record } = await openWithColleague()
  const base = await remoteTip()
  // Starting from `origin/main` makes git record it as the upstream. The push below must refuse
  // all the same, or the work would land on `main`.
  await repository.git('switch', '-qc', 'topic', 'origin/main')
  const tip = await repository.commit({ a: '' })
  await expect(git.push(path)).rejects.toThrow(
    'No upstream configured for the current branch. Publish it to set an upstream.',
  )
  expect([await git.getPublishTarget(path), await git.isHeadPushed(path)]).toEqual([
    { remote: 'origin', branch: 'topic' },
    false,
  ])

  // A plain push sets no upstream.
  await repository.git('push', '-q', 'origin', 'topic')
  await expect.poll(() => git.getPublishTarget(path)).toMatchObject({ exists: true, ahead: 0 })
  expect(await git.isHeadPushed(path)).toBe(true)
  // The amended commit replaces the one on the remote, so one commit is ahead and publishing would
  // have to overwrite `topic`.
  await repository.git('commit', '-q', '--amend', '-m', 'Amended')
  await expect.poll(() => git.getPublishTarget(path)).toMatchObject({ exists: true, ahead: 1 })
  await expect(git.push(path, { publish: true })).rejects.toMatchObject({ code: 'PUSH_LEASE_REJECTED' })
  // Only the message was amended, so going back to `tip` leaves index and files clean.
  await repository.git('reset', '-q', '--soft', tip)

  const changes = record('git-changed')
  await git.push(path, { publish: true })
  // The `config` scope is there because publishing also records the upstream.
  expect(changes).toContainEqual({ repoPath: path, scopes: ['refs', 'config'], origin: 'core' })
  expect([await remoteTip('topic'), await remoteTip(), await git.isHeadPushed(path)]).toEqual([tip, base, true])
  // On a busy machine a single read may give up.
  await expect.poll(() => git.getDefaultBranch(path)).toBe('main')

  // `main` could be fast-forwarded to `tip`, as `topic` starts from it, so git itself would accept
  // this push. Publishing refuses it nonetheless.
  await expect(git.push(path, { publish: { remote: 'origin', branch: 'main' } })).rejects.toMatchObject({
    code: 'PUSH_LEASE_REJECTED',
  })
  await git.push(path, { publish: { remote: 'origin', branch: 'mine/topic' } })
  expect([await remoteTip('mine/topic'), await remoteTip(), (await git.status(path)).upstream]).toEqual([
    tip,
    base,
    'origin/mine/topic',
  ])
  // The last publish moved the upstream to `mine/topic`; the pushes below are meant for `topic`
  // again.
  await git.setUpstream(path, 'topic', 'origin/topic')

  await repository.commit({ b: '' })
  // Hooks may complain on standard output or on standard error, and either has to reach the
  // person. The commit stays unpushed after the first refusal, so the second round has something
  // to push too.
  for (const output of ['1', '2']) {
    installHook(repository, 'pre-push', `echo "tests fail" >&${output}; exit 1`)
    await expect(git.push(path)).rejects.toMatchObject({
      message: 'Push rejected',
      data: { stderr: expect.stringContaining('tests fail') },
    })
  }
  await repository.git('switch', '-q', '--detach')
  await expect(git.push(path)).rejects.toThrow('HEAD is detached')
  expect(await git.getPublishTarget(path)).toBeNull()
})

test('a remote that lets nobody push to one branch is quoted', async () => {
  const { git, repository, path, remote } = await openWithColleague()
  const reason = 'You are not allowed to push code to protected branches on this project.'
  writeFiles(remote, { 'hooks/pre-receive': `#!/bin/sh\necho '${reason}'; exit 1\n` })
  // Git ignores a hook that isn't executable, and the push would go through.
  chmodSync(join(remote, 'hooks/pre-receive'), 0o755)
  await repository.commit({ a: '' })
  await expect(git.push(path)).rejects.toMatchObject({
    message: 'Push rejected',
    data: { stderr: expect.stringContaining(reason) },
  })
})

test('a branch of a single-branch clone stays published, and no fetch fails once the remote drops it', async () => {
  const { git, repository, path, remoteTip } = await openWithColleague()
  // Narrows the fetch refspec to `main`, so an ordinary fetch no longer covers `topic`. The
  // upstream and the count of commits ahead have to work without that.
  await repository.git('remote', 'set-branches', 'origin', 'main')
  await repository.git('switch', '-qc', 'topic')
  await git.push(path, { publish: true })
  const tip = await repository.commit({ a: '' })
  expect(await git.status(path)).toMatchObject({ upstream: 'origin/topic', ahead: 1 })
  await git.push(path)
  expect(await remoteTip('topic')).toBe(tip)
  // An empty source before the colon deletes the branch on the remote.
  await repository.git('push', '-q', 'origin', ':topic')
  await git.fetch(path)
  expect(await git.status(path)).toMatchObject({ upstreamMissing: true })
})

// In every case the upstream is `release` while the local branch has another name. What decides is
// how that came about: git records an upstream by itself when a branch is started from a remote
// one, which is no wish to push there, whereas `branch -u` or a rename of `release` is. A branch
// that is meant to land on its upstream is refused even if it was set to track it.
test.each([
  { name: 'started from it', steps: ['switch -qc topic origin/release'], outcome: 'PUSH_NO_UPSTREAM' },
  {
    name: 'started from it, whatever git is told to do',
    steps: ['config push.default upstream', 'switch -qc topic origin/release'],
    outcome: 'PUSH_NO_UPSTREAM',
  },
  { name: 'its renamed copy', steps: ['switch -q release', 'branch -m topic'], outcome: 'ok' },
  { name: "a fork's copy of it", steps: ['switch -qc origin-release origin/release'], outcome: 'ok' },
  {
    name: "a fork's copy of its default branch",
    steps: ['remote set-head origin release', 'switch -qc origin-release origin/release'],
    outcome: 'ok',
  },
  { name: 'set to track it', steps: ['switch -qc topic', 'branch -u origin/release'], outcome: 'ok' },
  {
    name: 'set to track it and to land on it',
    steps: ['switch -qc topic', 'branch -u origin/release'],
    landsOn: 'origin/release',
    outcome: 'PUSH_NO_UPSTREAM',
  },
])(
  'a push onto an upstream of another name by a branch that is $name: $outcome',
  async ({ steps, landsOn, outcome }) => {
    const { git, repository, path, remoteTip } = await openWithColleague()
    // Besides creating `release` on the remote, this push creates `origin/release` here, which the
    // steps refer to.
    await repository.git('push', '-q', 'origin', 'main:release')
    // Steps are cut at each space, so no argument in the table may contain one.
    for (const step of steps) await repository.git(...step.split(' '))
    if (landsOn) await git.setMergeTarget(path, 'topic', landsOn)
    const tip = await repository.commit({ a: '' })
    // The remote is checked as well as the code: `release` must hold the new commit after `ok` and
    // must not after a refusal.
    expect([await outcomeOf(git.push(path)), (await remoteTip('release')) === tip]).toEqual([outcome, outcome === 'ok'])
  },
)

test('beside a bare repository, no push or rename touches the remote branch that a worktree was started from', async () => {
  const { git, repository, path, remoteTip } = await openWithColleague()
  await repository.git('push', '-q', 'origin', 'main:release')
  await repository.git('config', 'core.bare', 'true')
  // Without this setting git's default applies, which keeps no reflogs in a bare repository. Where
  // the branch was started can't be read from one here.
  await repository.git('config', '--unset', 'core.logAllRefUpdates')
  const worktree = join(path, '../topic')
  await repository.git('worktree', 'add', '-q', '-b', 'topic', worktree, 'origin/release')
  await repository.git('-C', worktree, 'commit', '-q', '--allow-empty', '-m', 'Mine')
  // Renaming the remote branch too would take `release` away from everybody, so it is refused like
  // the push.
  const rename = { expectedBranch: 'topic', newBranch: 'better', renameRemote: true }
  expect([await outcomeOf(git.push(worktree)), await outcomeOf(git.branchRename(worktree, rename))]).toEqual([
    'PUSH_NO_UPSTREAM',
    'COMMAND_FAILED',
  ])
  await git.push(worktree, { publish: true })
  // `release` was pushed from `main` and must still equal it.
  expect([await remoteTip('release'), await remoteTip('topic')]).toEqual([
    await remoteTip(),
    await repository.git('rev-parse', 'topic'),
  ])
})

test("no push, forced or not, replaces a colleague's commit that was never seen", async () => {
  const { git, root, repository, path, colleaguePushes, remoteTip } = await openWithColleague()
  // Taken before the colleague pushes, so the lease goes stale with the next line.
  const lease = { branch: 'main', remote: 'origin', remoteBranch: 'main', expectedUpstreamSha: await remoteTip() }
  const theirs = await colleaguePushes({ theirs: '' })
  const ours = await repository.commit({ ours: '' })
  await expect(git.push(path)).rejects.toThrow('Remote contains work you do not have locally; fetch first')
  // One push relies on what was last fetched and one carries an explicit lease. Both expect the
  // old tip, while the remote is at `theirs`.
  expect([
    await outcomeOf(git.push(path, { force: true })),
    await outcomeOf(git.push(path, { lease, force: true })),
  ]).toEqual(['PUSH_LEASE_REJECTED', 'PUSH_LEASE_REJECTED'])

  await git.fetch(path)
  await expect(git.push(path)).rejects.toMatchObject({
    code: 'PUSH_FORCE_REQUIRED',
    data: { branch: 'main', ahead: 1, behind: 1 },
  })
  // The lease now names the right commit, but without `force` it doesn't permit an overwrite.
  expect(await outcomeOf(git.push(path, { lease: { ...lease, expectedUpstreamSha: theirs } }))).toBe(
    'PUSH_FORCE_REQUIRED',
  )
  // Having fetched `theirs` isn't enough: it was never part of the local branch, so even a forced
  // push would discard work that nobody here took in.
  expect([
    await outcomeOf(git.push(path, { force: true })),
    await outcomeOf(git.pull(path)),
    await remoteTip(),
  ]).toEqual(['PUSH_LEASE_REJECTED', 'PULL_DIVERGED', theirs])
  const prepare = (expectedLocalSha: string) =>
    root.git.prepareSyncPushLease(path, { branch: 'main', expectedLocalSha, mode: 'rebase' })
  // The first call names the current local tip and the second a commit that isn't it, which gives
  // a different outcome.
  expect([(await prepare(ours)).outcome, (await prepare(theirs)).outcome]).toEqual(['push-rejected', 'no-upstream'])

  await repository.git('config', 'pull.rebase', 'true')
  // Puts `ours` on top of `theirs`, after which the push is a plain fast-forward.
  await git.pull(path)
  await git.push(path)
  const pushed = await remoteTip()
  // Rewrites the commit just pushed. Everything on the remote has been part of this branch by now,
  // so a lease is granted and the forced push below succeeds.
  await git.commit(path, 'Reworded', { amend: true })
  const reworded = await repository.git('rev-parse', 'HEAD')
  expect(await prepare(reworded)).toEqual({ outcome: 'ready', lease: { ...lease, expectedUpstreamSha: pushed } })
  await git.push(path, { force: true })
  expect([await remoteTip(), await repository.git('rev-parse', 'HEAD^')]).toEqual([reworded, theirs])
  // `localSha` chooses what is sent: the remote goes back to `pushed` although HEAD stays at
  // `reworded`.
  await git.push(path, { force: true, lease: { ...lease, expectedUpstreamSha: reworded, localSha: pushed } })
  expect(await remoteTip()).toBe(pushed)
})

test('a pull follows a colleague who has rewritten what came from them, and spares what is not committed', async () => {
  const { git, repository, path, colleague, colleaguePushes, remoteTip } = await openWithColleague()
  await colleaguePushes({ a: 'first' })
  await git.pull(path)
  // The colleague's rewrite touches only `a`, so the pull can move the branch without this file
  // being in its way.
  writeFiles(path, { 'README.md': 'unsaved' })
  writeFiles(colleague.path, { a: 'second' })
  // Replaces the commit that was pulled before. The local branch still has the old one, so this is
  // no fast-forward, yet none of its commits are the person's own.
  await colleague.git('commit', '-q', '--all', '--amend', '-m', 'Reworked')
  await colleague.git('push', '-q', '--force')
  await git.pull(path)
  const files = ['a', 'README.md'].map((file) => readFileSync(join(path, file), 'utf8'))
  expect([await repository.git('rev-parse', 'HEAD'), ...files]).toEqual([await remoteTip(), 'second', 'unsaved'])
})

test.each([
  { mode: 'false', amends: false },
  { mode: 'true', amends: false },
  { mode: 'true', amends: true },
])(
  'a pull asks its remote once, and all that can keep it waiting is over before files change: %j',
  async ({ mode, amends }) => {
    const { git, repository, path, folder, colleague, colleaguePushes } = await openWithColleague()
    await repository.git('config', 'pull.rebase', mode)
    await colleaguePushes({ a: 'first' })
    await git.pull(path)
    await repository.commit({ mine: 'mine' })
    // With `--amend` the colleague's first commit is replaced, without it a second one follows.
    await colleague.git('commit', '--quiet', '--allow-empty', '-m', 'Second', ...(amends ? ['--amend'] : []))
    await colleague.git('push', '--quiet', '--force')
    const asked = join(folder, 'asked')
    // Git runs this command for each connection to the remote, so every connection adds one line;
    // a lone `\n` below means there was just one.
    await repository.git('config', 'remote.origin.uploadpack', `echo >> '${asked}'; git-upload-pack`)
    await git.pull(path)
    expect(readFileSync(asked, 'utf8')).toBe('\n')
    expect(await repository.git('rev-list', '--count', 'HEAD..origin/main')).toBe('0')
    // Exactly one commit is the person's own. Merges are left out because mode `false` adds one,
    // and after an amend the replaced `first` must not be counted as theirs.
    expect(await repository.git('rev-list', '--count', '--no-merges', 'origin/main..HEAD')).toBe('1')
  },
)

test("a pull that rebases keeps commits that a colleague's forced push removed", async () => {
  const { git, repository, path, colleague } = await openWithColleague()
  await repository.git('config', 'pull.rebase', 'true')
  await repository.commit({ mine: '' }, 'Mine')
  await git.push(path)
  await colleague.commit({ theirs: '' }, 'Theirs')
  // The colleague never fetched `Mine`, so forcing drops it from the remote. As it was once in
  // `origin/main`, git's fork-point search would take it for upstream work and leave it out of the
  // rebase.
  await colleague.git('push', '-q', '--force')
  await git.pull(path)
  expect(await repository.git('log', '--format=%s', '-2')).toBe('Mine\nTheirs')
})

test.each(['true', 'merges'])('a pull under pull.rebase=%s keeps what was changed in a merge commit', async (mode) => {
  const { git, repository, path, colleaguePushes } = await openWithColleague()
  await repository.git('config', 'pull.rebase', mode)
  await repository.addBranch('side', { side: '' })
  await repository.commit({ mine: 'mine' })
  await repository.git('merge', '--quiet', '--no-commit', 'side')
  // This change exists in the merge commit alone. A plain rebase drops merge commits, and the text
  // would vanish with them.
  await repository.commit({ mine: 'mine, and the side' }, 'Merge side')
  await colleaguePushes({ theirs: '' })
  await git.pull(path)
  expect(readFileSync(join(path, 'mine'), 'utf8')).toBe('mine, and the side')
  // Under `merges` the merge survives as a merge; under `true` its content is kept in a linear
  // history.
  expect(await repository.git('rev-list', '--count', '--merges', 'HEAD')).toBe(mode === 'merges' ? '1' : '0')

  await repository.addBranch('other', { other: '' })
  await repository.commit({ mine: 'mine again' })
  await repository.git('merge', '--quiet', '--no-commit', 'other')
  // Now the merge commit itself changes a file that the colleague changes too, so replaying it has
  // to stop at a conflict and leave the rebase open for the person to resolve.
  await repository.commit({ theirs: 'mine' }, 'Merge other')
  await colleaguePushes({ theirs: 'theirs' })
  expect(await outcomeOf(git.pull(path))).toBe('MERGE_CONFLICT')
  expect(await git.getOperationStatus(path)).toMatchObject({ type: 'rebase' })
})

test('a base branch is fast-forwarded only where that loses nothing, and while somebody waits for it', async () => {
  const { root, repository, path, repoId, colleaguePushes } = await openWithColleague()
  const fetchBase = async () => (await root.git.fetchBaseRef(path, repoId, 'main', 'unattended')).kind
  expect(await fetchBase()).toBe('already-up-to-date')
  await colleaguePushes({ a: 'theirs' })
  expect(await fetchBase()).toBe('fast-forwarded')
  // The elements are evaluated in order, so `before` is read ahead of the push.
  const [before, newest] = [await repository.git('rev-parse', 'main'), await colleaguePushes({ a: 'again' })]
  // Nobody is waiting any more: `origin/main` still moves to `newest`, but the local `main` stays
  // at `before`.
  await root.git.fetchBaseRef(path, repoId, 'main', 'unattended', AbortSignal.abort())
  expect(await repository.git('rev-parse', 'main', 'origin/main')).toBe(`${before}\n${newest}`)
  writeFiles(path, { a: 'unsaved' })
  // The incoming commit changes `a` as well, so a fast-forward would have to overwrite the unsaved
  // text.
  expect([await fetchBase(), readFileSync(join(path, 'a'), 'utf8')]).toEqual(['not-fast-forwarded', 'unsaved'])
  await expect(root.git.fetchRemote(path, 'origin', 'unattended', 'nowhere')).rejects.toThrow(
    /couldn't find remote ref/i,
  )
})

test('fast-forwarding a base branch spares ignored files, unsaved work and a branch that was switched to', async () => {
  const { root, repository, path, repoId, colleaguePushes } = await openWithColleague()
  const fetchBase = async () => (await root.git.fetchBaseRef(path, repoId, 'main', 'unattended')).kind
  const before = await repository.git('rev-parse', 'HEAD')
  const theirs = await colleaguePushes({ '.env': 'theirs', 'README.md': 'theirs' })
  // With this on, git would stash unsaved work, merge and put it back, instead of refusing.
  await repository.git('config', 'merge.autoStash', 'true')
  // Git overwrites ignored files in a merge without asking, so `.env` needs a round of its own
  // beside the tracked file.
  for (const file of ['README.md', '.env']) {
    writeFiles(path, { '.git/info/exclude': '.env', [file]: 'mine' })
    expect([await fetchBase(), readFileSync(join(path, file), 'utf8')]).toEqual(['not-fast-forwarded', 'mine'])
    // Restores tracked files only, which leaves `.env` to be removed by hand below.
    await repository.git('restore', '.')
  }

  rmSync(join(path, '.env'))
  // Switches branches while the fetch is under way, after which `main` is no longer checked out.
  // Fast-forwarding whatever is checked out would then move `meanwhile`; it has to stay at
  // `before` while `main` reaches `theirs`.
  await repository.git('config', 'remote.origin.uploadpack', `git -C '${path}' switch -qc meanwhile; git-upload-pack`)
  expect(await fetchBase()).toBe('fast-forwarded')
  expect(await repository.git('rev-parse', 'meanwhile', 'main')).toBe(`${before}\n${theirs}`)
})

test('automatic fetches that hang keep no push waiting', async () => {
  const { git, root, repository, path, folder, remoteTip } = await openWithColleague()
  await repository.git('remote', 'add', 'stalled', path)
  // The closing `#` turns the repository path that git appends into a comment. Each fetch adds one
  // byte to `started` and waits until the file is gone.
  const wait = `echo >> '${folder}/started'; while [ -e '${folder}/started' ]; do sleep 0.1; done; exit 1 #`
  await repository.git('config', 'remote.stalled.uploadpack', wait)
  // As many as the queue's network limit, so the push would have to wait if it shared their
  // places.
  const fetches = Array.from({ length: queueLimits.network }, () =>
    outcomeOf(root.git.fetchRemote(path, 'stalled', 'unattended')),
  )
  // The push proves something only once all of them are hanging, hence the count of bytes first.
  await vi.waitFor(() => expect(readFileSync(join(folder, 'started'))).toHaveLength(fetches.length))
  const tip = await repository.commit({ a: '' })
  await git.push(path)
  expect(await remoteTip()).toBe(tip)
  rmSync(join(folder, 'started'))
  await Promise.all(fetches)
})

test('a remote that wants a password fails at once, and its token is shown nowhere', async () => {
  const { git, repository, path, lines } = await openGitPage()
  const server = createServer((_request, response) =>
    response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="git"' }).end(),
  ).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  await repository.git(
    'remote',
    'add',
    'origin',
    `http://s3cret@127.0.0.1:${(server.address() as AddressInfo).port}/repo`,
  )

  for (const request of [() => git.fetch(path), () => git.push(path, { publish: true })]) {
    // An error's message isn't enumerable and would be missing from the JSON below, so the token
    // could hide there unnoticed. Copying the fields brings it into the search.
    const failure = await request().catch((err) => ({ code: err.code, message: err.message, data: err.data }))
    expect(failure).toMatchObject({
      code: 'AUTH_FAILURE',
      message: expect.stringContaining('Authentication required for http://[redacted]@'),
    })
    expect(JSON.stringify([failure, lines])).not.toContain('s3cret')
  }
})

test('a page of the network in place of the remote’s answer takes away nothing that is known of its branches', async () => {
  const { repository, git, repoId } = await openGitPage()
  // Answers with status 200 and HTML, as the sign-in page of a public network does.
  const server = createServer((_request, response) => response.end('<html>Welcome aboard</html>')).listen(
    0,
    '127.0.0.1',
  )
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await repository.git('remote', 'add', 'origin', `http://127.0.0.1:${port}/repo`)
  // Written by hand, as nothing can be fetched from this server. If its page were taken for a
  // remote without branches, pruning would delete these refs.
  for (const branch of ['main', 'topic']) await repository.git('update-ref', `refs/remotes/origin/${branch}`, 'HEAD')
  await repository.git('remote', 'set-head', 'origin', 'main')
  const before = await repository.git('for-each-ref', 'refs/remotes')
  expect(await git.fetchRepoRemotes([repoId], 'unattended')).toEqual([
    { repoId, ok: false, reason: expect.stringContaining('Unable to reach the remote') },
  ])
  expect(await repository.git('for-each-ref', 'refs/remotes')).toBe(before)
})

test('after ssh asked for a password, automatic fetches leave that remote alone', async () => {
  const { git, repository, path, repoId } = await openGitPage()
  await repository.git('remote', 'add', 'origin', 'ssh://host/repo')
  // Keeps git from first running the command with `-G` to find out its kind, which would add an
  // `asked` line of its own.
  await repository.git('config', 'ssh.variant', 'simple')
  await repository.git(
    'config',
    'core.sshCommand',
    `echo asked >> .git/ssh; "$SSH_ASKPASS" "git@host's password: "; echo sent >> .git/ssh #`,
  )
  const fetchAll = async (intent: 'user' | 'unattended') =>
    (await git.fetchRepoRemotes([repoId, 'unknown'], intent)).map(({ reason }) => reason)

  expect(await fetchAll('unattended')).toEqual([
    expect.stringMatching(/^Unable to answer this sign-in/),
    'Repo not found: unknown',
  ])
  // The refused sign-in is remembered, so this fetch never reaches ssh.
  expect((await fetchAll('unattended'))[0]).toMatch(
    /^Skipped an automatic fetch from this repository's remotes.* 30 minutes/,
  )
  // A person who asks for a fetch gets a real attempt in spite of the pause.
  expect((await fetchAll('user'))[0]).toMatch(/^Unable to answer this sign-in/)
  // Three rounds but two questions, as the skipped one asked nothing. No `sent` follows, so the
  // command was ended at its question.
  expect(readFileSync(join(path, '.git/ssh'), 'utf8')).toBe('asked\nasked\n')
})
