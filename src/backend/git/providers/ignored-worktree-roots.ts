import { realpath } from 'node:fs/promises'
import { withTimeout } from '#common/async/cancellation.ts'
import { normalizePath } from '../paths.ts'

const timeLimitMs = 5000

/** The folders in a common git directory whose worktrees are Orvane's own scratch space, and not the person's. */
export class IgnoredWorktreeRoots {
  readonly folders: readonly string[]
  readonly #findCommonGitDir: (repoPath: string) => Promise<string>
  readonly #byCommonGitDir = new Map<string, Promise<string[]>>()

  constructor(folders: readonly string[], findCommonGitDir: (repoPath: string) => Promise<string>) {
    this.folders = folders.map((folder) => normalizePath(folder).replace(/^\/+/, '')).filter(Boolean)
    this.#findCommonGitDir = findCommonGitDir
  }

  /** Each under the path by which it is known and under its real one, which git records. */
  async get(repoPath: string): Promise<string[]> {
    if (this.folders.length === 0) return []
    const gitDir = await withTimeout(this.#findCommonGitDir(repoPath), timeLimitMs)
    return this.#byCommonGitDir.getOrInsertComputed(gitDir, async () => {
      const real = await withTimeout(realpath(gitDir), timeLimitMs).then(normalizePath, () => {
        this.#byCommonGitDir.delete(gitDir)
        return gitDir
      })
      return [...new Set([gitDir, real])].flatMap((base) => this.folders.map((folder) => `${base}/${folder}`))
    })
  }
}
