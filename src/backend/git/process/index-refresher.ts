import type { BigIntStats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { normalizePath } from '../paths.ts'
import { maxIndexBytes } from './copy-index.ts'
import { resolveGitDirUris } from './git-dir-files.ts'
import type { Git } from './git.ts'
import { replaceIndex, trustFiles } from './replace-index.ts'
import { createTemporaryIndex } from './temporary-index.ts'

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

  /** In a copy: git would hold the lock while it reads the files, and an agent's commit would fail meanwhile. */
  async #refresh(path: string, { file, stats: seen }: IndexState): Promise<void> {
    await using copy = await createTemporaryIndex(file)
    const { mtimeMs: before, ctimeMs: lookedAt } = await stat(copy.path)
    const options = { cwd: path, errors: 'ignore', selfMaintenance: true, refreshesIndex: true } as const
    const brief = ['--porcelain', '--untracked-files=no', '--ignore-submodules', '--no-renames']
    await this.#git.run({ ...options, env: copy.env }, 'status', ...brief)
    if ((await stat(copy.path)).mtimeMs === before) return
    const [old, refreshed] = await Promise.all(
      [file, copy.path].map((each) => readOutsideFile(each, { maxBytes: maxIndexBytes })),
    )
    // Nearly always only the time was in the way.
    if (old!.equals(refreshed!)) await trustFiles(file, lookedAt)
    else await replaceIndex(copy.path, file, seen)
  }

  #schedule(path: string, worktree: Worktree) {
    const writtenAt = findIndex(path)
    const refresh = async () => {
      const [then, now] = await Promise.all([writtenAt, findIndex(path)])
      if (now && then?.stats.mtimeNs === now.stats.mtimeNs && this.#git.isPathTrusted(path))
        await this.#refresh(path, now)
    }
    worktree.timer = setTimeout(() => {
      worktree.refreshing = refresh()
        .catch((err: unknown) => Logger.warn(`Unable to refresh the index of '${path}': ${errorMessage(err)}`))
        .finally(() => worktree.writes === 0 && this.#worktrees.delete(path))
    }, this.#delayMs).unref()
  }
}

interface IndexState {
  file: string
  stats: BigIntStats
}

async function findIndex(path: string): Promise<IndexState | undefined> {
  try {
    const gitDir = await resolveGitDirUris(path)
    if (!gitDir) return undefined
    const file = `${gitDir.uri}/index`
    return { file, stats: await stat(file, { bigint: true }) }
  } catch {
    return undefined
  }
}
