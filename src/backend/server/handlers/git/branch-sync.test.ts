/*
 * Checks how a branch is updated from its target by rebase or merge, in real repositories.
 * `openTopic` leaves `topic` checked out with a remote. The course is then: `run` prepares a
 * result beside the branch, `apply` moves the branch and its worktree to it, `undoApply` or
 * `rollback` goes back, and `abort` drops what was kept for that. In between, tests change files,
 * refs or filters with plain git and compare tips and status to show what a step left alone. Some
 * use the service for agents' tools, where one call can prepare, apply and push.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTaskSyncFacts } from '#backend/sync/engine/task-sync-facts.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { cloneRepository } from '#test/kit/repositories.ts'
import { createSyncServiceForTools } from '../../git/branch-syncs.ts'
import { openGitPage } from './testing/git-page.ts'

/**
 * Opens the branch `topic`, which is checked out, published, and one commit behind `main`. That has moved on the
 * remote, too.
 */
async function openTopic(topic: Files = { 'topic.txt': 'topic\n' }, main: Files = { 'main.txt': 'main\n' }) {
  // Three lines, so that tests can edit one of them without touching its neighbours.
  const page = await openGitPage({ base: '1\n2\n3\n' })
  const { repository, path } = page
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit(topic, 'Topic')
  // The remote is added after `topic` and before the new commit of main, which is why main needs a
  // push of its own below.
  const remote = await repository.addRemote()
  await repository.git('switch', '--quiet', 'main')
  await repository.commit(main, 'Main')
  await repository.git('push', '--quiet')
  await repository.git('switch', '--quiet', 'topic')
  const { sync } = page.connect('owner', 'test-page')
  // The tips of all local branches. Two equal lists show that no branch was moved, added or
  // removed.
  const tips = async () =>
    (await repository.git('for-each-ref', '--format=%(refname) %(objectname)', 'refs/heads')).split('\n')
  // Temporary worktrees live here. A missing folder counts as empty, since it need not exist
  // before the first run or after the last.
  const scratch = join(path, '.git/sync-tools-worktrees')
  const leftovers = () => (existsSync(scratch) ? readdirSync(scratch) : [])
  return { ...page, remote, sync, tips, leftovers, head: () => repository.git('rev-parse', 'HEAD') }
}

test.each(['rebase', 'merge'] as const)('a %s is prepared, looked at, applied, pushed and undone', async (type) => {
  const { repository, path, sync, remote, tips, leftovers, head, record } = await openTopic()
  // One edit of a tracked file and one untracked file. Neither branch touches them after the base,
  // so the update must carry them along unchanged.
  writeFiles(path, { base: '1\n2\nedited\n', 'notes.txt': 'mine' })
  const [before, refs, status] = [await head(), await tips(), await repository.git('status', '--porcelain')]
  const [statuses, progress] = [record('sync-status-changed'), record('sync-progress')]

  expect(await sync.detect(path)).toMatchObject({
    target: 'origin/main',
    head: before,
    ahead: 1,
    behind: 1,
    conflicts: false,
  })
  const run = await sync.run(path, { type, target: 'origin/main', push: true })
  expect(run).toMatchObject({
    status: 'prepared',
    applied: false,
    operation: type,
    target: 'origin/main',
    previousSha: before,
  })
  // A prepared result has moved no branch, touched no file and left no temporary worktree.
  expect([await tips(), await repository.git('status', '--porcelain'), leftovers()]).toEqual([refs, status, []])
  expect(await sync.status(path)).toMatchObject({ state: 'backup', resultSha: run.resultSha, targetStale: false })
  expect(progress).toEqual([{ repoPath: path, branch: 'topic', type: 'operation-complete' }])

  // The caller names the result it has looked at. `before` is the old tip and not what was
  // prepared, so nothing may be applied.
  await expect(sync.apply(path, 'topic', before, true)).rejects.toThrow('The prepared sync result changed.')
  await sync.apply(path, 'topic', run.resultSha, true)
  expect(await head()).toBe(run.resultSha)
  expect(await repository.git('status', '--porcelain')).toBe(status)
  expect(readFileSync(join(path, 'main.txt'), 'utf8')).toBe('main\n')
  expect(await sync.status(path)).toMatchObject({ state: 'resolved', applied: true, pushOutcome: 'pushed' })
  expect(await repository.git('-C', remote, 'rev-parse', 'topic')).toBe(run.resultSha)
  await expect(sync.apply(path, 'topic')).rejects.toThrow('was already applied; run sync_rollback')

  // Removes all commits that no ref holds. After a rebase the old tip is in no branch any more, so
  // the undo below works only if the sync keeps a ref to it.
  await repository.git('reflog', 'expire', '--expire=now', '--all')
  await repository.git('gc', '--quiet', '--prune=now')
  await sync.undoApply(path, 'topic', run.resultSha)
  expect([await tips(), await repository.git('status', '--porcelain')]).toEqual([refs, status])
  // The update counts as prepared again, with the outcome of the push forgotten, so it could be
  // applied once more.
  expect(await sync.status(path)).toMatchObject({ state: 'backup', applied: false, pushOutcome: 'not-requested' })
  expect(statuses.length).toBeGreaterThan(2)

  await sync.abort(path, 'topic')
  expect(await sync.status(path)).toMatchObject({ state: 'idle', hasBackup: false, hasResolved: false })
  // No ref may stay behind, or the old commits would be kept in the repository for good.
  expect(await repository.git('for-each-ref', 'refs/orvane', 'refs/undo')).toBe('')
})

test('an update commits with the identity that a branch has of its own', async () => {
  const { repository, path, sync } = await openTopic()
  writeFiles(path, { '.git/own': '[user]\n\temail = own=1@example.com\n' })
  // Git reads this file only while `topic` is checked out. The update must use the address all the
  // same, and in full, though it contains an equals sign.
  await repository.git('config', 'includeIf.onbranch:topic.path', 'own')
  for (const type of ['rebase', 'merge'] as const) {
    const { resultSha } = await sync.run(path, { type, target: 'main' })
    expect(await repository.git('show', '-s', '--format=%ce', resultSha!)).toBe('own=1@example.com')
    // Drops the rebase, so that the merge starts from the same state.
    await sync.abort(path, 'topic')
  }
})

test('a branch is updated also where a file counts as changed for its line ends', async () => {
  const { path, sync } = await openTopic({ windows: 'a\r\n' })
  // The file was committed with CRLF. Once it counts as text, git would store it with LF and so
  // shows it as changed, though nobody has edited it.
  writeFiles(path, { '.git/info/attributes': 'windows text' })
  expect(await sync.run(path, { type: 'rebase', target: 'main' })).toMatchObject({ status: 'prepared' })
})

test('an update is prepared also where Git LFS can download none of its files', async () => {
  const { repository, path, sync } = await openTopic({ mine: 'pointer' }, { theirs: 'pointer' })
  writeFiles(path, { '.git/info/attributes': 'mine filter=large\ntheirs filter=large' })
  // The smudge filter fails unless `GIT_LFS_SKIP_SMUDGE` is set, and `required` makes that an
  // error for git. An update can therefore be prepared only with the variable set.
  const filter = { clean: 'cat', smudge: 'test -n "$GIT_LFS_SKIP_SMUDGE" && cat', required: 'true' }
  for (const [key, value] of Object.entries(filter)) await repository.git('config', `filter.large.${key}`, value)
  for (const type of ['rebase', 'merge'] as const)
    expect(await sync.run(path, { type, target: 'main' })).toMatchObject({ status: 'prepared' })
})

test.each(['rebase', 'merge'] as const)('the conflicts of a %s are named, and nothing changes', async (type) => {
  // A name with a space and letters beyond ASCII, which git quotes in its usual output, and a text
  // with CRLF. Both must come back plain: the name as it is, the lines without `\r`.
  const files = { base: 'topic\n', 'é ü.txt': 'topic\r\n' }
  const { repository, path, sync, tips, leftovers, record } = await openTopic(files, {
    base: 'main\n',
    'é ü.txt': 'main\r\n',
  })
  const [refs, topic, progress] = [await tips(), await repository.git('rev-parse', 'HEAD'), record('sync-progress')]
  // To git, the tag comes before the branch.
  await repository.git('tag', 'main', 'main~')
  // The tag points to the parent of main, which `topic` already has. If it were taken for the
  // target, `behind` would be 0.
  expect(await sync.detect(path, 'main')).toMatchObject({ behind: 1, conflicts: true, files: Object.keys(files) })
  // What git shows of a file may be another text than the one that is merged.
  writeFiles(repository.path, { '.git/info/attributes': 'base diff=loud\n' })
  // With this setting `git diff` shows the file in capitals. The preview must keep the small
  // letters, which are what is merged.
  await repository.git('config', 'diff.loud.textconv', 'tr a-z A-Z <')
  expect(await sync.conflictPreview(path, 'main')).toMatchObject([
    { file: 'base', regions: [{ startLine: 1, ours: ['topic'], theirs: ['main'] }], commits: [expect.any(String)] },
    { file: 'é ü.txt', regions: [{ startLine: 1, ours: ['topic'], theirs: ['main'] }] },
  ])

  // Conflicts are an answer and not an exception: the run has failed, names the files and has no
  // result. A rebase also names the commit at which it stopped.
  const run = await sync.run(path, { type, target: 'main' })
  expect(run).toMatchObject({
    status: 'failed',
    errorReason: "2 files conflict with main, so 'topic' was left as it was.",
    unresolvedFiles: Object.keys(files).map((file) => ({ file, reason: 'unresolved' })),
    ...(type === 'rebase' && { stoppedAt: topic }),
  })
  expect(run).not.toHaveProperty('resultSha')
  // Two files conflict, and `resolution-start` comes twice.
  expect(progress.map((event) => event.type)).toEqual([
    'conflict-stop',
    'resolution-start',
    'resolution-start',
    'operation-complete',
  ])
  expect([await tips(), await repository.git('status', '--porcelain'), leftovers()]).toEqual([refs, '', []])
  // The failed run is remembered together with the tip it was made for, until `abort` clears it.
  expect(await sync.status(path)).toMatchObject({
    state: 'idle',
    hasResolved: false,
    failedRun: { head: topic, answer: { errorReason: run.errorReason } },
  })
  await sync.abort(path)
  expect(await sync.status(path)).not.toHaveProperty('failedRun')
})

test('after its target was amended, a branch is replayed without the old commits, but not without dropped ones', async () => {
  // `stacked` has four lines: `upper` changes the last one, and the amended commit the first. They
  // are far enough apart to be merged without a conflict.
  const { repository, path, sync, connect } = await openTopic({ stacked: '1\n2\n3\n4\n' })
  await repository.git('switch', '--quiet', '--create', 'upper')
  await repository.commit({ stacked: '1\n2\n3\nupper\n' }, 'Upper')
  // Rebases `upper` onto the present `topic` and returns the commits it then has of its own. It
  // has to switch first, because the steps before it leave another branch checked out.
  const update = async () => {
    await repository.git('switch', '--quiet', 'upper')
    expect(await sync.detect(path, 'topic')).toMatchObject({ target: 'topic', conflicts: false })
    expect(await sync.run(path, { type: 'rebase', target: 'topic' })).toMatchObject({ status: 'prepared' })
    await sync.apply(path)
    return repository.git('log', '--format=%s', 'topic..upper')
  }

  await repository.git('switch', '--quiet', 'topic')
  writeFiles(path, { stacked: 'amended\n2\n3\n4\n' })
  await repository.git('commit', '--quiet', '--all', '--amend', '--message', 'Topic, better')
  // A copy of `upper` for the plain rebase, which has to leave out the old commit just as the sync
  // does. `upper` itself stays as it was.
  await repository.git('switch', '--quiet', '--create', 'by-git', 'upper')
  expect(await connect('owner').git.rebase(path, 'topic')).toEqual({ conflicted: false })
  expect(await repository.git('log', '--format=%s', 'topic..by-git')).toBe('Upper')
  expect(await update()).toBe('Upper')
  expect(readFileSync(join(path, 'stacked'), 'utf8')).toBe('amended\n2\n3\nupper\n')

  await repository.git('switch', '--quiet', 'topic')
  await repository.git('reset', '--quiet', '--hard', 'HEAD~')
  // An amend keeps the author date of the commit it replaces. Both commits could be made within
  // one second, so this one gets a date of its own, which marks it as another commit and not a new
  // form of the old.
  await repository.git('commit', '--quiet', '--allow-empty', '--date', '2020-01-01T00:00:00Z', '--message', 'Other')
  // `topic` has dropped its commit this time instead of replacing it, so `upper` must keep that
  // work as its own.
  expect(await update()).toBe('Upper\nTopic, better')
})

test.each([1, 2])('work of %i commits that its target has merged and reverted stays in the branch', async (count) => {
  const { repository, path, sync } = await openTopic()
  if (count > 1) await repository.commit({ second: '' }, 'Second')
  await repository.git('switch', '--quiet', 'main')
  // With one commit, the squashed change equals that of the branch, and with two it equals
  // neither. Git leaves out commits whose change the target has, though here a revert has taken it
  // back.
  await repository.git('merge', '--squash', 'topic')
  await repository.commit({}, 'Topic (#1)')
  await repository.git('revert', '--no-edit', 'HEAD')
  await repository.git('switch', '--quiet', 'topic')
  await repository.commit({ fix: '' }, 'Fix')
  // Taken before the update: the rebase must keep each of these commits, in this order.
  const own = await repository.git('log', '--format=%s', 'main..topic')
  expect(await sync.run(path, { type: 'rebase', target: 'main' })).toMatchObject({ status: 'prepared' })
  await sync.apply(path)
  expect(await repository.git('log', '--format=%s', 'main..topic')).toBe(own)
})

test.each([false, true])(
  'a commit that its target has picked out of the branch and reverted stays in the branch, which has merged it: %j',
  async (hasMerged) => {
    const { repository, path, sync } = await openTopic()
    const hotfix = await repository.commit({ hotfix: '' }, 'Hotfix')
    // Puts a merge commit between `Hotfix` and `Later`, before main has picked anything. The
    // expected log is the same in both cases, so the merge itself is not carried over.
    if (hasMerged) await repository.git('merge', '--quiet', 'main')
    await repository.commit({ later: '' }, 'Later')
    await repository.git('switch', '--quiet', 'main')
    // Main now has the change of `Hotfix` and its revert. Going by the change alone, a rebase
    // would skip the commit and lose the work.
    await repository.git('cherry-pick', hotfix)
    await repository.git('revert', '--no-edit', 'HEAD')
    await repository.git('switch', '--quiet', 'topic')
    await sync.run(path, { type: 'rebase', target: 'main' })
    await sync.apply(path)
    expect(await repository.git('log', '--format=%s', 'main..')).toBe('Later\nHotfix\nTopic')
  },
)

test('a branch that its target has merged, reverted and merged again with a fix is updated without conflicts', async () => {
  const { repository, path, sync } = await openTopic({ topic: 'slow\n' })
  // Puts all of `topic` into main as one commit, so that git finds no common history for it.
  const land = async () => {
    await repository.git('switch', '--quiet', 'main')
    await repository.git('merge', '--squash', 'topic')
    await repository.commit({}, 'Topic')
  }
  await land()
  await repository.git('revert', '--no-edit', 'HEAD')
  await repository.git('switch', '--quiet', 'topic')
  await repository.commit({ topic: 'fast\n' }, 'Fix')
  await land()
  await repository.git('switch', '--quiet', 'topic')
  // Main ends with 'fast', which is also where the branch ends. Replaying the commit that wrote
  // 'slow' would clash with it, so the update has to see that main has this work already.
  expect(await sync.run(path, { type: 'rebase', target: 'main' })).toMatchObject({ status: 'prepared' })
})

test('a rebase keeps what was changed in a merge commit, and what was built on it', async () => {
  const { repository, path, sync } = await openTopic({ gone: '', 'topic.txt': 'topic\n' })
  await repository.git('merge', '--quiet', 'main')
  // The merge commit is amended to hold a new file and a removal that come from neither parent. A
  // rebase that just skips merges would lose both, and `Later`, which edits the file, could not be
  // replayed.
  writeFiles(path, { 'é ü': 'by the merge' })
  await repository.git('rm', '--quiet', 'gone')
  await repository.git('add', 'é ü')
  await repository.git('commit', '--quiet', '--amend', '--no-edit')
  await repository.commit({ 'é ü': 'and later' }, 'Later')
  await repository.git('switch', '--quiet', 'main')
  // A merge would conflict.
  await repository.git('cherry-pick', 'topic~2')
  // Changes the file again after main has picked the commit that added it, so replaying that
  // commit would conflict.
  await repository.commit({ 'topic.txt': 'main\n' })
  await repository.git('switch', '--quiet', 'topic')
  expect(await sync.run(path, { type: 'rebase', target: 'main' })).toMatchObject({ status: 'prepared' })
  await sync.apply(path)
  // The first commit is left out because main has it. What the merge itself changed becomes a
  // commit of its own, and `Later` follows it.
  expect(await repository.git('log', '--format=%s', 'main..')).toBe('Later\nKeep what was changed in a merge commit')
  // With `-z` git ends each field with a NUL and does not quote names, so `é ü` can be compared as
  // it is.
  expect(await repository.git('diff', '--name-status', '-z', 'main', 'HEAD')).toBe('D\0gone\0A\0é ü\0')
})

test('a rebase does not bring back what the branch has taken back, though a merge would', async () => {
  const { repository, path, sync } = await openTopic({ 'topic.txt': '' })
  await repository.git('merge', '--quiet', 'main')
  const flag = await repository.commit({ flag: 'on' }, 'Flag')
  await repository.git('switch', '--quiet', 'main')
  // The common base lacks the file, main has added it, and the branch ends without it. A merge
  // would see just the addition and bring it back; the rebase must keep the revert.
  await repository.git('cherry-pick', flag)
  await repository.git('switch', '--quiet', 'topic')
  await repository.git('revert', '--no-edit', flag)
  expect(await sync.run(path, { type: 'rebase', target: 'main' })).toMatchObject({ status: 'prepared' })
  await sync.apply(path)
  expect(existsSync(join(path, 'flag'))).toBe(false)
})

test('a rebase takes nothing back that the branch has, and its target has as well', async () => {
  const { repository, path, sync } = await openTopic()
  const hotfix = await repository.commit({ hotfix: '' }, 'Hotfix')
  await repository.git('revert', '--no-edit', hotfix)
  await repository.git('switch', '--quiet', 'main')
  await repository.git('cherry-pick', hotfix)
  await repository.git('switch', '--quiet', 'topic')
  // Seen from the common base, the branch has changed nothing about `hotfix` and main has added
  // it, so the merge brings the file back into the branch.
  await repository.git('merge', '--quiet', 'main')
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ later: '' }, 'Later')
  await repository.git('switch', '--quiet', 'topic')
  await sync.run(path, { type: 'rebase', target: 'main' })
  await sync.apply(path)
  // Replaying the old revert would delete `hotfix`, which both sides have. The new file of the
  // branch must be the only difference.
  expect(await repository.git('diff', '--name-status', 'main', 'HEAD')).toBe('A\ttopic.txt')
})

test('a rebase keeps a new file of the branch in a folder that its target has renamed', async () => {
  const { repository, path, sync } = await openTopic(undefined, { 'old/a': 'a', 'old/b': 'b' })
  // Lets git move a new file along with its renamed folder. By default it would report a conflict.
  await repository.git('config', 'merge.directoryRenames', 'true')
  await repository.git('merge', '--quiet', 'main')
  await repository.commit({ 'old/new': 'new' })
  await repository.git('switch', '--quiet', 'main')
  await repository.git('mv', 'old', 'renamed')
  await repository.commit({})
  await repository.git('switch', '--quiet', 'topic')
  await sync.run(path, { type: 'rebase', target: 'main' })
  await sync.apply(path)
  expect(await repository.git('diff', '--name-status', 'main', 'HEAD')).toBe('A\trenamed/new\nA\ttopic.txt')
})

test('nothing is applied over what changed after the preparation', async () => {
  // Main changes `base` and adds a file `my.local` and a folder `folder.local`, so that each of
  // the three paths below is one the update has to write.
  const { repository, path, sync, head } = await openTopic(
    { 'topic.txt': '' },
    { base: 'main\n', 'my.local': 'main\n', 'folder.local/file': '' },
  )
  // Git does not list ignored files in its status and may overwrite them without asking, so the
  // update has to look for them itself.
  writeFiles(path, { '.git/info/exclude': '*.local' })
  const prepare = () => sync.run(path, { target: 'main' })
  const before = await head()
  await prepare()

  // One is edited, the others are ignored, and the last is in the way of a folder.
  for (const file of ['base', 'my.local', 'folder.local']) {
    writeFiles(path, { [file]: 'mine\n' })
    const isIgnored = file !== 'base'
    await expect(sync.apply(path)).rejects.toThrow(
      isIgnored ? `'${file}' would be overwritten` : "'topic' has uncommitted changes in its worktree.",
    )
    // The branch has not moved, and the file still has the person's text.
    expect([await head(), readFileSync(join(path, file), 'utf8')]).toEqual([before, 'mine\n'])
    await repository.git('checkout', '--', 'base')
    if (isIgnored) rmSync(join(path, file))
  }

  // Takes main back by a commit. The prepared result holds that commit, so it no longer fits its
  // target. Once main is put back, the result counts again.
  await repository.git('branch', '--force', 'main', 'main~')
  await expect(sync.apply(path)).rejects.toThrow('The sync target changed after preparation.')
  expect(await sync.status(path)).toMatchObject({ targetStale: true, state: 'backup' })
  await repository.git('branch', '--force', 'main', 'origin/main')

  const later = await repository.commit({ later: '' })
  await expect(sync.apply(path)).rejects.toThrow("'topic' has moved since the sync was prepared")
  expect([await head(), (await sync.status(path)).state]).toEqual([later, 'modified'])

  // A new preparation starts from the new tip and replaces the one that no longer fits.
  await expect(prepare()).resolves.toMatchObject({ status: 'prepared', previousSha: later })
  await sync.apply(path)
  const after = await repository.commit({ after: '' })
  // The undo would drop the commit made after the update, so it is refused.
  await expect(sync.undoApply(path)).rejects.toThrow('has moved since the sync was prepared')
  expect(await head()).toBe(after)
  expect(await sync.run(path, { target: 'nowhere' })).toMatchObject({
    status: 'failed',
    errorReason: "There is no branch or commit named 'nowhere'.",
  })
})

test('an update whose files can’t all be written leaves the branch and its files as they were', async () => {
  const { repository, path, sync, head } = await openTopic(undefined, { a: '', base: 'theirs', 'new/file': '' })
  writeFiles(path, { a: '' })
  // `a` is staged just as main adds it and then edited, so its staged and its unsaved text differ.
  // Both must survive, also when the update fails halfway.
  await repository.git('add', 'a')
  writeFiles(path, { a: 'mine', 'topic.txt': 'mine' })
  const state = async () => [await head(), await repository.git('status', '--porcelain')]
  const before = await state()
  await sync.run(path, { type: 'merge', target: 'main' })

  // As a disk that has room for the first files only.
  await repository.git('config', 'filter.disk.smudge', 'test ! -e full && cat')
  await repository.git('config', 'filter.disk.required', 'true')
  writeFiles(path, { full: '', '.git/info/exclude': 'full', '.git/info/attributes': 'new/file filter=disk' })
  await expect(sync.apply(path)).rejects.toThrow('Git could not write all files')
  expect(await state()).toEqual(before)
  rmSync(join(path, 'full'))
  // The preparation has survived the failure and is applied without another run.
  await sync.apply(path)
  expect(await sync.status(path)).toMatchObject({ applied: true })
})

test('the remote may be replaced after several rebases, but not once the person went back', async () => {
  const { repository, path, sync } = await openTopic()
  // Returns whether what is on the remote belongs to the history that the updates have replaced.
  // Only then does a forced push lose nothing.
  const update = async () => {
    await sync.run(path, { type: 'rebase', target: 'main' })
    await sync.apply(path)
    return (await sync.status(path)).upstreamInPreSyncHistory
  }
  const moveMain = async (name: string) => {
    await repository.git('switch', '--quiet', 'main')
    await repository.commit({ [name]: '' })
    await repository.git('switch', '--quiet', 'topic')
  }
  expect(await update()).toBe(true)
  await repository.commit({ own: '' })
  await moveMain('second')
  // The remote still has the commit from before the first update. The second has started from a
  // later tip, so the history has to reach back over both.
  expect(await update()).toBe(true)
  // Goes back to the first commit, before `topic` began. The commit on the remote was then given
  // up by the person and not replaced by an update.
  await repository.git('reset', '--quiet', '--hard', 'main~2')
  await repository.commit({ other: '' })
  expect(await update()).toBe(false)
})

test('the remote may be replaced after the person has rewritten the branch, but not once they dropped its commits', async () => {
  const { repository, path, sync } = await openTopic()
  // The status may leave the value out, which counts as no.
  const mayReplace = async () => (await sync.status(path)).upstreamInPreSyncHistory ?? false
  await repository.git('commit', '--quiet', '--amend', '--message', 'Reworded')
  expect(await mayReplace()).toBe(true)
  // Both the new message and the rebase are made by plain git, so no update of ours has recorded
  // the old commits.
  await repository.git('rebase', '--quiet', 'main')
  await repository.commit({ later: '' })
  expect(await mayReplace()).toBe(true)

  // The same after an update of ours, with a commit on top.
  await repository.git('push', '--quiet', '--force')
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ second: '' })
  await repository.git('switch', '--quiet', 'topic')
  await sync.run(path, { type: 'rebase', target: 'main' })
  await sync.apply(path)
  await repository.commit({ last: '' })
  expect([(await sync.status(path)).state, await mayReplace()]).toEqual(['modified', true])

  // Drops the commits of the branch altogether. What the remote has is in no form part of the
  // branch any more.
  await repository.git('reset', '--quiet', '--hard', 'main')
  await repository.commit({ other: '' })
  expect(await mayReplace()).toBe(false)
})

test('an applied update can still be undone after another one was prepared and dropped', async () => {
  const { repository, path, sync, head } = await openTopic()
  const before = await head()
  await sync.run(path, { target: 'main' })
  await sync.apply(path)
  const updated = await head()
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ second: '' })
  await repository.git('switch', '--quiet', 'topic')
  // Two preparations on top of the applied update. The second replaces the first, so a single
  // `abort` leads back to the applied one.
  await sync.run(path, { target: 'main' })
  await sync.run(path, { target: 'main' })

  await sync.abort(path)
  expect(await sync.status(path)).toMatchObject({ state: 'resolved', applied: true, resultSha: updated })
  // Naming the applied result makes sure that this update is undone and not a later one.
  await sync.undoApply(path, 'topic', updated)
  expect(await head()).toBe(before)
  await sync.abort(path)
  expect(await repository.git('for-each-ref', 'refs/orvane', 'refs/undo')).toBe('')
})

test('an undo that is blocked leaves the branch with its result, and works once nothing is in the way', async () => {
  const { repository, path, sync, head } = await openTopic({ 'topic.txt': '' }, { base: 'main\n' })
  const before = await head()
  const { resultSha } = await sync.run(path, { target: 'main' })
  await sync.apply(path)
  // Main has changed this file, so going back would have to write over the edit. An edit of
  // another file would not be in the way.
  writeFiles(path, { base: 'mine\n' })
  await expect(sync.rollback(path)).rejects.toThrow("'topic' has uncommitted changes in its worktree.")
  expect([await head(), await repository.git('diff', '--name-only')]).toEqual([resultSha, 'base'])
  await repository.git('checkout', '--', 'base')
  // Git creates this file while it writes the index, so it looks as if another process were at
  // work. The branch must not move when its worktree cannot follow.
  writeFiles(path, { '.git/index.lock': '' })
  await expect(sync.rollback(path)).rejects.toMatchObject({ code: 'INDEX_LOCKED' })
  expect(await head()).toBe(resultSha)
  rmSync(join(path, '.git/index.lock'))
  await sync.rollback(path)
  expect([await head(), await repository.git('status', '--porcelain')]).toEqual([before, ''])
})

test('a push after the update replaces only what was on the remote before, and never the base', async () => {
  const { repository, path, sync, remote, head } = await openTopic()
  // Keeps the first tip under a name, for the second half of the test.
  await repository.git('branch', 'seen', 'topic')
  await sync.run(path, { target: 'main', push: true })
  using colleague = await cloneRepository(remote)
  await colleague.git('switch', '--quiet', 'topic')
  const theirs = await colleague.commit({ theirs: '' })
  // Comes after the preparation, which knew an older tip of the remote. A forced push that did not
  // compare the two would delete this commit.
  await colleague.git('push', '--quiet')
  await sync.apply(path)
  // The update itself stands. A refused push is noted and does not undo it.
  expect(await sync.status(path)).toMatchObject({ applied: true, pushOutcome: 'remote-changed' })
  expect(await repository.git('-C', remote, 'rev-parse', 'topic')).toBe(theirs)

  const main = await repository.git('-C', remote, 'rev-parse', 'main')
  // This branch tracks its own target, as one does that was started from `origin/main`. To push to
  // its upstream would put the work into main, so it counts as having none.
  await repository.git('switch', '--quiet', '--create', 'started', '--track', 'origin/main')
  await repository.git('reset', '--quiet', '--hard', 'seen')
  await sync.run(path, { target: 'origin/main', push: true })
  await sync.apply(path)
  expect(await sync.status(path)).toMatchObject({ applied: true, pushOutcome: 'no-upstream' })
  expect([await repository.git('-C', remote, 'rev-parse', 'main'), await head()]).not.toContain(theirs)
  expect(await repository.git('-C', remote, 'rev-parse', 'main')).toBe(main)
})

test('an agent’s update brings what is new on the remote, and says that its push was refused', async () => {
  const { root, path, remote } = await openTopic()
  using colleague = await cloneRepository(remote)
  // Only the remote knows this commit. The file can turn up below only if the update fetches
  // first.
  await colleague.commit({ news: '' })
  await colleague.git('push', '--quiet')
  // The remote runs this script before it takes a push. As it ends with 1, each push is refused,
  // while fetches still work.
  writeFiles(remote, { 'hooks/pre-receive': '#!/bin/sh\necho Closed for today; exit 1\n' })
  chmodSync(join(remote, 'hooks/pre-receive'), 0o755)
  const service = createSyncServiceForTools(root)(path)
  const refused = { pushOutcome: 'push-rejected', pushError: expect.any(String) }

  const options = { type: 'rebase', onto: 'origin/main', autoApply: true, pushAfterUpdate: true } as const
  expect(await service.run({ ...options, guidance: undefined })).toMatchObject({ status: 'synced', ...refused })
  expect(existsSync(join(path, 'news'))).toBe(true)
  // Goes back to the prepared state, so that the same result can be applied by a call of its own.
  // That has to report the refusal as the run did.
  await service.rollback(undefined)
  const { resultSha } = await service.status(undefined)
  expect(await service.apply(undefined, resultSha!, true)).toMatchObject(refused)
})

test('an agent’s update goes by the chosen target of a branch that was renamed a moment ago', async () => {
  const { root, repository, path } = await openTopic()
  await repository.git('push', '--quiet', 'origin', 'main:release')
  await root.git.setMergeTarget(path, 'topic', 'origin/release')
  // The target was chosen for `topic`, and the rename is made by plain git right before the
  // question, yet the target has to follow.
  await repository.git('branch', '--move', 'renamed')
  const service = createSyncServiceForTools(root)(path)
  expect(await service.detect()).toMatchObject({ target: 'origin/release' })
})

test('an update that applies itself does so also where its target got more commits meanwhile', async () => {
  const { root, repository, path } = await openTopic(undefined, {
    '.gitattributes': '*.moving filter=moving',
    'a.moving': '',
  })
  // A commit with the same files as main and main as its parent. No branch points to it yet.
  const next = await repository.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'Next')
  // Git runs this command when it writes `a.moving`, so main moves on in the middle of the update.
  await repository.git('config', 'filter.moving.smudge', `git update-ref refs/heads/main ${next}; cat`)
  const options = { type: 'rebase', onto: 'main', autoApply: true, pushAfterUpdate: false } as const
  const service = createSyncServiceForTools(root)(path)
  // A prepared result is refused when its target has changed. One call that prepares and applies
  // must finish nonetheless, and `Next` waits for another update.
  expect(await service.run({ ...options, guidance: undefined })).toMatchObject({ status: 'synced', errors: [] })
  expect(await repository.git('log', '--format=%s', 'topic..main')).toBe('Next')
})

test('an agent’s update goes on without a remote that does not answer, and says so', async () => {
  const { root, repository, path } = await openTopic()
  const started = join(path, '.git/started')
  // Git runs this command in place of the one that serves a fetch. It creates the file and then
  // waits until the file is gone. The `#` at the end turns the path that git appends into a
  // comment.
  await repository.git(
    'config',
    'remote.origin.uploadpack',
    `touch '${started}'; while [ -e '${started}' ]; do sleep 0.1; done #`,
  )
  // Removing the file ends the loop, so that no process outlives the test.
  onTestFinished(() => rmSync(started, { force: true }))
  const options = {
    type: 'rebase',
    onto: 'main',
    autoApply: true,
    pushAfterUpdate: false,
    guidance: undefined,
  } as const
  // The timers must be replaced before the update begins, or its time limit would be a real one.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const update = createSyncServiceForTools(root)(path).run(options)
  await vi.waitFor(() => expect(existsSync(started)).toBe(true), { timeout: 10_000 })
  // Lets fifteen seconds pass at once, but only after the fetch is known to hang. The rest of the
  // update then runs with real timers.
  vi.advanceTimersByTime(15_000)
  vi.useRealTimers()
  expect(await update).toMatchObject({ status: 'synced', fetchError: expect.stringContaining('newer commits') })
})

test('a run can be stopped, and a worktree that an apply left behind catches up', async () => {
  const { repository, path, sync, head, leftovers, tips } = await openTopic(undefined, {
    '.gitattributes': '*.slow filter=slow',
    'a.slow': '',
  })
  const started = join(path, '.git/started')
  // Holds the run at the moment it writes `a.slow`, and the file shows that it got there. With
  // `exec`, the sleep takes the place of the shell instead of running as its child.
  await repository.git('config', 'filter.slow.smudge', `touch '${started}'; exec sleep 600`)
  const refs = await tips()
  const running = sync.run(path, { target: 'main' })
  await vi.waitFor(() => expect(existsSync(started)).toBe(true), 60_000)
  expect(await sync.status(path)).toMatchObject({ locked: true })
  // What a run is working on cannot be dropped. It has to be stopped first, and then answers
  // `stopped` instead of throwing.
  await expect(sync.abort(path)).rejects.toThrow('Sync operation already in progress')
  await sync.stop(path)
  expect(await running).toMatchObject({ status: 'stopped' })
  expect([await tips(), leftovers(), await repository.git('status', '--porcelain')]).toEqual([refs, [], ''])

  // Lets the next run get past the file that held the first.
  await repository.git('config', 'filter.slow.smudge', 'cat')
  const before = await head()
  const { resultSha = '' } = await sync.run(path, { target: 'main' })
  // As after a kill between the branch and its worktree.
  await repository.git('update-ref', 'refs/heads/topic', resultSha)
  // Only the ref has moved. The index and the files are still those of the old tip, so the whole
  // update looks like a change that was taken back.
  expect(await repository.git('status', '--porcelain')).not.toBe('')
  // Asking for the status is enough to bring the worktree up to the branch, as the next line
  // shows.
  expect(await sync.status(path)).toMatchObject({ state: 'resolved', applied: true })
  expect([await head(), await repository.git('status', '--porcelain')]).toEqual([resultSha, ''])
  await sync.undoApply(path)
  expect([await head(), await repository.git('status', '--porcelain')]).toEqual([before, ''])
})

test('commits that the target has in one squashed commit are not replayed', async () => {
  const { repository, path, sync, head } = await openTopic({ base: 'a\n2\n3\n' })
  // Both commits change the same line. Main gets the end of it, 'b', so replaying the first one
  // would conflict.
  await repository.commit({ base: 'b\n2\n3\n' }, 'Again')
  await repository.git('switch', '--quiet', 'main')
  await repository.git('merge', '--quiet', '--squash', 'topic')
  await repository.git('commit', '--quiet', '-m', 'Topic (#7)')
  await repository.git('switch', '--quiet', 'topic')
  expect(await sync.landed(path, 'main')).toEqual({ confidence: 'high' })
  const own = await repository.commit({ base: 'c\n2\n3\n' }, 'Mine')
  // `ahead` still counts all three commits, though just `Mine` will be replayed. `behind` counts
  // `Main` and the squashed commit.
  expect(await sync.detect(path, 'main')).toMatchObject({ ahead: 3, behind: 2, conflicts: false })
  // The number of the pull request is read from the end of the title and taken off it: 'Topic
  // (#7)' becomes 7 and 'Topic'.
  expect(await sync.landedOnTarget(path, 'main')).toMatchObject({
    total: 2,
    truncated: false,
    files: [
      { path: 'base', status: 'modified', additions: 1 },
      { path: 'main.txt', status: 'added' },
    ],
    groups: [
      { pullRequest: 7, title: 'Topic' },
      { pullRequest: null, title: 'Main' },
    ],
  })
  await sync.run(path, { target: 'main' })
  await sync.apply(path)
  expect(await repository.git('log', '--format=%s', 'main..')).toBe('Mine')
  // The file is as the branch had it, although two of its three commits were left out.
  expect(await repository.git('diff', own, await head(), '--', 'base')).toBe('')
})

test('a task is dated by the commits of its branch, also where tags have the names of its branches', async () => {
  const { root, repoId, repository } = await openTopic()
  // Git gives seconds, while the facts count milliseconds.
  const written = Number(await repository.git('log', '-1', '--format=%at', 'topic')) * 1000
  // Each tag points to another commit than the branch it is named after. From `origin/main` to
  // `topic` the tags would leave no commit at all, so `ahead: 1` and the date prove that the
  // branches were read.
  await repository.git('tag', 'origin/main', 'topic')
  await repository.git('tag', 'topic', 'topic~')
  const facts = createTaskSyncFacts({ lib: root.lib, db: root.db })
  expect(await facts({ repoId, branch: 'topic' })).toMatchObject({ ahead: 1, pushed: true, firstCommitAt: written })
})
