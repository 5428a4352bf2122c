/*
 * Lets real git commands run through `workInReplica` and then asks git in the checkout itself what
 * has arrived there. Each test builds a small history that forces one situation: a conflict,
 * settings of its own, a commit made meanwhile, or an index in an unusual state. The work gets a
 * handle on the replica, so its effects can be seen in the checkout only after the change was
 * brought over. Aborts run on the checkout's own handle, which shows that the paused state which
 * came over is complete enough for git.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createTestLibrary } from '../library/testing/test-library.ts'
import { abortOperation } from '../service/operation-abort.ts'
import { workInReplica } from './replica.ts'

test.for(['files', 'reftable'])(
  'what a replica leaves paused is paused in the checkout, also with refs in %s',
  async (format, { skip }) => {
    using kit = createTestLibrary()
    using repository = await createRepository({ a: 'base\n' })
    const { path } = repository
    const git = (...args: string[]) => repository.git(...args)
    await repository.addBranch('topic', { a: 'topic\n' })
    await repository.commit({ a: 'main\n' })
    const before = await git('rev-parse', 'HEAD')
    // Git may refuse to migrate refs that have reflogs.
    rmSync(join(path, '.git/logs'), { recursive: true })
    if (format !== 'files')
      await git('refs', 'migrate', `--ref-format=${format}`).catch(() => skip('This git has no ref tables.'))

    const repo = kit.library.forRepo(path)
    const pick = () => workInReplica(kit.library, repo, undefined, (there) => there.operations.cherryPick(['topic']))
    expect(await pick()).toMatchObject({ conflicted: true })
    expect(await repo.pausedOps.getPausedOperationStatus({ force: true })).toMatchObject({ type: 'cherry-pick' })
    // A paused pick stays on its branch: the replica works on a bare commit, but that must not
    // detach the checkout.
    expect([await git('status', '--porcelain'), await git('symbolic-ref', 'HEAD')]).toEqual(['UU a', 'refs/heads/main'])

    await abortOperation(kit.library, repo)
    expect(await repo.pausedOps.hasPausedOperation()).toBe(false)
    expect([await git('status', '--porcelain'), await git('rev-parse', 'HEAD')]).toEqual(['', before])

    const rebase = workInReplica(kit.library, repo, undefined, (there) => there.operations.rebase('topic'))
    expect(await rebase).toMatchObject({ conflicted: true })
    // Asked of git and not read as a file, since with ref tables such a name need not be one. The
    // commit being replayed is main's own, which conflicts with topic.
    expect(await git('rev-parse', 'REBASE_HEAD')).toBe(before)
    // In the replica HEAD is on no branch, so git notes `detached HEAD` as what it rebases.
    // `readChange` writes main's full name there instead, and without it the abort could not lead
    // back to the branch.
    await abortOperation(kit.library, repo)
    expect([await git('status', '--porcelain'), await git('rev-parse', 'main')]).toEqual(['', before])
  },
)

// Git reads neither file in the replica by itself: that has another git folder than the worktree,
// and its HEAD is on no branch, so `onbranch:topic` doesn't match. The settings have to be read in
// the checkout and handed on.
test.each([
  { of: 'a worktree', key: 'extensions.worktreeConfig', value: 'true', file: '.git/worktrees/topic/config.worktree' },
  { of: 'a branch', key: 'includeIf.onbranch:topic.path', value: 'own', file: '.git/own' },
])('a merge is made by whom the settings of $of name, and through its filters', async ({ key, value, file }) => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'base\n', '.gitattributes': 'b filter=own\n' })
  const worktree = await repository.addWorktree('topic')
  await repository.commit({ b: 'main\n' })
  // Without a commit of its own, topic would be fast-forwarded to main, and no merge commit would
  // name anybody.
  await repository.git('-C', worktree, 'commit', '--quiet', '--allow-empty', '--message', 'Topic')
  await repository.git('config', key, value)
  writeFiles(repository.path, { [file]: '[user]\nname = Grace\n[filter "own"]\nsmudge = sh ./tool\n' })
  // Untracked, so the replica gets no copy. The filter names it by a relative path and finds it
  // only when it runs in the worktree, where it turns `main` into `MAIN`.
  writeFiles(worktree, { tool: 'tr a-z A-Z' })
  const repo = kit.library.forRepo(worktree)
  await workInReplica(kit.library, repo, undefined, (there) => there.operations.merge('main'))
  expect(await repository.git('log', '-1', '--format=%an, %cn', 'topic')).toBe('Grace, Grace')
  expect(readFileSync(join(worktree, 'b'), 'utf8')).toBe('MAIN\n')
})

test('beside somebody who commits without a pause, a merge changes nothing, and says why', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'base\n' })
  await repository.addBranch('topic', { b: 'topic\n' })
  const { checkouts } = kit.library
  const change = checkouts.change.bind(checkouts)
  vi.spyOn(checkouts, 'change').mockImplementation(async (...args) => {
    // Comes after the work in the replica and before its result is brought over, at each attempt
    // anew. So each finds the branch moved, and the last of the `maxAttempts` gives up with the
    // message.
    await repository.commit({}, 'Mine')
    return change(...args)
  })
  const repo = kit.library.forRepo(repository.path)
  const merge = workInReplica(kit.library, repo, undefined, (there) => there.operations.merge('topic'))
  await expect(merge).rejects.toThrow('Somebody goes on committing there')
  expect(await repository.git('log', '-1', '--format=%s')).toBe('Mine')
  expect(await repository.git('status', '--porcelain')).toBe('')
})

test('a merge that git refused while somebody committed is tried again', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'base\n' })
  await repository.addBranch('topic', { b: 'topic\n' })
  let attempts = 0
  await workInReplica(kit.library, kit.library.forRepo(repository.path), undefined, async (there) => {
    if (++attempts === 1) {
      // Makes the replica outdated. Only then is a failure of the work followed by another
      // attempt; otherwise git's error would be passed on.
      await repository.commit({ c: 'mine\n' }, 'Mine')
      // As where the index of that commit was copied beside the commit before.
      await kit.git.run({ cwd: there.path }, 'rm', '--cached', '--quiet', 'a')
    }
    return there.operations.merge('topic')
  })
  expect(attempts).toBe(2)
  // The second replica starts from the new commit, so `c` is kept, and `a`, dropped from the first
  // replica's index alone, is still there.
  expect(await repository.git('ls-files')).toBe('a\nb\nc')
})

test('a file that conflicts takes the place of a folder, and an abort brings the folder back', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ 'place/old': 'old\n', moved: '1\n2\n3\n4\n' })
  const { path } = repository
  const git = (...args: string[]) => repository.git(...args)
  await git('switch', '--quiet', '--create', 'topic')
  // Were the folder still there, `git mv` would put the file into it, as `place/moved`.
  rmSync(join(path, 'place'), { recursive: true })
  await git('mv', 'moved', 'place')
  await repository.commit({})
  await git('switch', '--quiet', 'main')
  await git('rm', '--quiet', 'moved')
  await repository.commit({})

  const repo = kit.library.forRepo(path)
  const merge = workInReplica(kit.library, repo, undefined, (there) => there.operations.merge('topic'))
  expect(await merge).toMatchObject({ conflicted: true })
  // Main deleted the file that topic renamed, hence `DU`. The old file in the folder is gone from
  // the index without a conflict, and its folder has to make way for the conflicted file.
  expect(await git('status', '--porcelain')).toBe('DU place\nD  place/old')
  expect(readFileSync(join(path, 'place'), 'utf8')).toBe('1\n2\n3\n4\n')
  await abortOperation(kit.library, repo)
  expect(await git('status', '--porcelain')).toBe('')
  expect(readFileSync(join(path, 'place/old'), 'utf8')).toBe('old\n')
})

test('a pick that goes on keeps all files where a folder has only some that were announced to git', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: '1\n', 'other/a': '1\n', 'z/a': '1\n' })
  const { path } = repository
  const git = (...args: string[]) => repository.git(...args)
  await repository.addBranch('topic', { a: 'topic\n' })
  await repository.commit({ a: 'main\n' })
  // Fails because of the conflict, which is the pause that the test needs.
  await git('cherry-pick', 'topic').catch(() => {})
  writeFiles(path, { a: 'both\n', 'new/a': 'mine\n', 'new/b': 'mine\n' })
  await git('add', 'a')
  // Puts names without content into the index. With such entries `createReplica` takes the way of
  // `leaveOut` and doesn't collapse folders.
  await git('add', '--intent-to-add', 'new')
  rmSync(join(path, 'new/b'))

  const repo = kit.library.forRepo(path)
  await workInReplica(kit.library, repo, undefined, (there) => there.pausedOps.continuePausedOperation())
  // Neither the announced files nor a loss of `other/a` or `z/a`, which nobody edited, may get
  // into the commit.
  expect(await git('diff', '--name-status', 'HEAD~', 'HEAD')).toBe('M\ta')
  expect(await git('status', '--porcelain')).toBe(' A new/a\n D new/b')
  // Would name objects that are missing or broken, such as a tree that the new commit needs.
  // Unreachable ones don't count.
  expect(await git('fsck', '--no-dangling')).toBe('')
})

test('what was staged is still shown after a rebase, also where git was told to overlook the file', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ 'a/a': '1\n', b: '1\n' })
  const { path } = repository
  const git = (...args: string[]) => repository.git(...args)
  await repository.addBranch('topic', { b: 'topic\n' })
  writeFiles(path, { 'a/a': 'mine\n' })
  await git('add', 'a/a')
  // With this mark git takes the file for unchanged, whatever it holds, so only the staged text
  // tells of the edit.
  await git('update-index', '--skip-worktree', 'a/a')

  const repo = kit.library.forRepo(path)
  await workInReplica(kit.library, repo, undefined, (there) => there.operations.rebase('topic'))
  // The edit is no longer staged but still in the file. Had the mark stayed, the status would be
  // empty and the edit out of sight, so `prepare` takes it off.
  expect(await git('status', '--porcelain')).toBe(' M a/a')
})
