/*
 * Checks how the repair treats rows that name a linked worktree instead of the repository's root,
 * and that a second run changes nothing.
 */
import { expect, test } from 'vitest'
import { repairWorktreeRootedRepos } from '#backend/repos/discovery/worktree-root-repair.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { openGitPage } from '../handlers/git/testing/git-page.ts'

test('a repository that was added by a linked worktree moves to its root, unless that has a row', async () => {
  const { root, repository, path } = await openGitPage()
  using other = await createRepository()
  const [duplicate, linked] = await Promise.all([repository.addWorktree('topic'), other.addWorktree('topic')])
  const { db, git } = root
  root.discovery.dispose()
  db.deleteSetting('repos.worktreeRootRepair')
  for (const folder of [duplicate, linked]) db.addRepo({ path: folder, name: 'topic', trusted: true })

  const repair = () =>
    repairWorktreeRootedRepos({ db, git, logger: root.logger, aborted: new AbortController().signal })
  expect(await repair()).toEqual({ relocated: 1, duplicates: 1 })
  // The root of the first repository already has a row, so `duplicate` keeps its own. No row named
  // the root of `other`, so the row of `linked` moves there.
  expect(new Set(db.getRepos().map((repo) => repo.path))).toEqual(new Set([path, duplicate, other.path]))
  expect(await repair()).toEqual({ relocated: 0, duplicates: 0 })
})
