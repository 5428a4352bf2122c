/*
 * Runs the admin folder watcher against a real repository and waits for each change to show up as
 * a found or gone path. One worktree is made, moved and removed through git; a second is made and
 * then deleted from disk behind git's back.
 */
import { rmSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { watchWorktreeAdminFolders } from './worktree-admin-watcher.ts'

test('worktrees that are made, moved and deleted outside are noticed, also after the admin folder itself was gone', async () => {
  using repo = await createRepository()
  const events = new BackendEventEmitter()
  const found = new Set<string>()
  const gone = new Set<string>()
  const repoPaths: string[] = []
  events.on('worktree-gone', ({ worktreePath }) => gone.add(worktreePath))
  onTestFinished(
    watchWorktreeAdminFolders({
      events,
      logger: createRecordingLogger().logger,
      listRepoPaths: () => repoPaths,
      resolveCommonGitDir: async (path) => `${path}/.git`,
      onWorktreeFound: (_repoPath, path) => found.add(path),
    }),
  )
  // Filled only after the watcher was set up; the event tells it that the list has changed.
  repoPaths.push(repo.path)
  events.emit('catalog-changed', { repos: [] })
  const until = (reports: Set<string>, path: string) => vi.waitFor(() => expect(reports).toContain(path))

  const first = await repo.addWorktree('first')
  await until(found, first)
  await repo.git('worktree', 'move', first, `${first}-moved`)
  await until(found, `${first}-moved`)
  await repo.git('worktree', 'remove', `${first}-moved`)
  await until(gone, `${first}-moved`)

  // Git deletes `worktrees` along with its last entry, so this one appears in a folder that was
  // made anew.
  const second = await repo.addWorktree('second')
  await until(found, second)
  expect(gone).not.toContain(second)
  // Git's admin folder stays behind, so only the missing worktree folder can give this away.
  rmSync(second, { recursive: true })
  await until(gone, second)
})
