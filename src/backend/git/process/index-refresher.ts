import { stat } from 'node:fs/promises'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { normalizePath } from '../paths.ts'
import { resolveGitDirUris } from './git-dir-files.ts'
import type { Git } from './git.ts'

/** Past the second in which the files were written, so that git trusts their times. */
const defaultDelayMs = 1100

interface Worktree {
  writes: number
  timer?: NodeJS.Timeout
  refreshing?: Promise<void>
}

/**
 * Git reads a file again at every status while the file is as new as the index. It would mend that by itself, but our
 * reads take no lock; so shortly after a write the index is refreshed once, unless somebody else has written it since.
 */
export class IndexRefresher {
  readonly #git: Git
  readonly #afterWrites: boolean
  readonly #delayMs: number
  readonly #worktrees = new Map<string, Worktree>()
  #disposed = false

  constructor(git: Git, { afterWrites, delayMs = defaultDelayMs }: { afterWrites: boolean; delayMs?: number }) {
    this.#git = git
    this.#afterWrites = afterWrites
    this.#delayMs = delayMs
  }

  /** Runs a write that touches the index. It never meets the lock of a refresh. */
  async refreshAfter<T>(repoPath: string, write: () => Promise<T>): Promise<T> {
    if (!this.#afterWrites) return write()
    const path = normalizePath(repoPath)
    const worktree = this.#worktrees.get(path) ?? { writes: 0 }
    this.#worktrees.set(path, worktree)
    worktree.writes++
    clearTimeout(worktree.timer)
    try {
      await worktree.refreshing
      return await write()
    } finally {
      if (--worktree.writes === 0 && !this.#disposed) this.#schedule(path, worktree)
    }
  }

  dispose(): void {
    this.#disposed = true
    for (const { timer } of this.#worktrees.values()) clearTimeout(timer)
  }

  #schedule(path: string, worktree: Worktree) {
    const writtenAt = readIndexTime(path)
    const refresh = async () => {
      const [then, now] = await Promise.all([writtenAt, readIndexTime(path)])
      if (then !== undefined && then === now && this.#git.isPathTrusted(path)) {
        const options = { cwd: path, errors: 'ignore', selfMaintenance: true, refreshesIndex: true } as const
        // Not `update-index`: it holds the lock while it reads the files, and an agent's commit would fail meanwhile.
        const brief = ['--porcelain', '--untracked-files=no', '--ignore-submodules', '--no-renames']
        await this.#git.run(options, 'status', ...brief)
      }
    }
    worktree.timer = setTimeout(() => {
      worktree.refreshing = refresh()
        .catch((err: unknown) => Logger.warn(`Unable to refresh the index of '${path}': ${errorMessage(err)}`))
        .finally(() => worktree.writes === 0 && this.#worktrees.delete(path))
    }, this.#delayMs).unref()
  }
}

async function readIndexTime(path: string): Promise<number | undefined> {
  try {
    const gitDir = await resolveGitDirUris(path)
    return gitDir && (await stat(`${gitDir.uri}/index`)).mtimeMs
  } catch {
    return undefined
  }
}
