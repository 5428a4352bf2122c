/*
 * Checks the numbers that a worktree's signals give, first on the untouched branch and then on a
 * pushed one with further work.
 */
import { expect, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { openSettlingGitPage } from './testing/git-page.ts'

test('the signals of a worktree count files, commits to push and commits beyond the base', async () => {
  const { git, repository, path } = await openSettlingGitPage()
  await repository.addRemote()
  expect(await git.worktreeSignals(path)).toMatchObject({ uncommittedFiles: 0, liveUpstream: true, aheadOfBase: null })
  await repository.git('switch', '-qc', 'topic')
  await repository.commit({ a: '' })
  await repository.git('push', '-qu', 'origin', 'topic')
  await repository.commit({ b: '' })
  // Four files: `a` is changed and three are new, each counted by itself even inside `new`. The
  // commit of `b` isn't pushed, hence `ahead` 1, and with that of `a` it makes two beyond the
  // base.
  writeFiles(path, { a: 'changed', loose: '', 'new/one': '', 'new/deep/two': '' })
  expect(await git.worktreeSignals(path)).toEqual({
    uncommittedFiles: 4,
    untrackedWork: true,
    uncountedFolders: false,
    detached: false,
    liveUpstream: true,
    ahead: 1,
    behind: 0,
    aheadOfBase: 2,
  })
})
