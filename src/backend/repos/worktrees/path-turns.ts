import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { canonicalKey } from './worktree-entry.ts'

/**
 * At a path, a worktree is removed, or gets back what lay only there, one after the other. Whoever makes one waits: of a
 * worktree that is half removed, git's entry is still being moved, and would be taken for a stale one.
 */
export interface PathTurns {
  run: <Result>(path: string, job: () => Promise<Result>) => Promise<Result>
  untilFree: (path: string) => Promise<void>
}

export function createPathTurns(): PathTurns {
  const queue = createKeyedQueue()
  const run: PathTurns['run'] = async (path, job) => queue.run(await canonicalKey(path), job)
  return { run, untilFree: (path) => run(path, async () => {}) }
}
