import { utimes } from 'node:fs/promises'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { GitExecPort } from './run-git.ts'

/**
 * For a worktree that was just made. Some files count as changed right after their checkout, for example those with line ends that
 * their attributes don't allow: nobody has changed them, yet git would refuse to rebase. It looks only into files that are as
 * new as its index, by the second.
 */
export async function settleFiles(worktree: GitExecPort, options?: { signal?: AbortSignal }): Promise<void> {
  if (!(await worktree.exec(['diff-files', '--name-only', '--ignore-submodules'], options))) return
  const index = await worktree.exec(['rev-parse', '--path-format=absolute', '--git-path', 'index'], options)
  await sleep(1000 - (Date.now() % 1000), options)
  await utimes(index.trim(), new Date(), new Date())
}
