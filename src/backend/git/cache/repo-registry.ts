import { normalizePath } from '../paths.ts'
import { adminIdOf, type GitDir } from '../process/git-dir-files.ts'

/** A linked worktree's main worktree; where there is none, the bare repository. */
export const commonPathOf = (path: string, { commonUri }: GitDir): string =>
  commonUri ? normalizePath(commonUri).replace(/\/\.git$/, '') : path

/** Knows which paths are worktrees of one repository. All paths are normalized. */
export class RepoRegistry {
  readonly #registered = new Map<string, { commonPath: string; adminId: string | undefined }>()
  readonly #worktreesByCommonPath = new Map<string, Set<string>>()
  /** Worktrees that only the refs tell of, by common path. */
  readonly #seeded = new Map<string, Set<string>>()

  has(path: string): boolean {
    return this.#registered.has(path)
  }

  /** A path that is not registered is its own common path. */
  commonPathOf(path: string): string {
    return this.#registered.get(path)?.commonPath ?? path
  }

  adminIdOf(path: string): string | undefined {
    return this.#registered.get(path)?.adminId
  }

  worktreesOf(commonPath: string): string[] {
    return [...(this.#worktreesByCommonPath.get(commonPath) ?? [])]
  }

  seededOf(commonPath: string): string[] {
    return [...(this.#seeded.get(commonPath) ?? [])]
  }

  add(path: string, gitDir: GitDir): void {
    const commonPath = commonPathOf(path, gitDir)
    this.#registered.set(path, { commonPath, adminId: adminIdOf(gitDir) })
    this.#worktreesByCommonPath.set(commonPath, (this.#worktreesByCommonPath.get(commonPath) ?? new Set()).add(path))
    this.#unseed(path)
  }

  remove(path: string): void {
    const commonPath = this.commonPathOf(path)
    const worktrees = this.#worktreesByCommonPath.get(commonPath)
    worktrees?.delete(path)
    if (worktrees?.size === 0) this.#worktreesByCommonPath.delete(commonPath)
    this.#registered.delete(path)
    this.#unseed(path)
  }

  /** Replaces the repository's seeded worktrees. */
  seed(commonPath: string, paths: readonly string[]): void {
    const unknown = paths.filter((path) => path !== commonPath && !this.has(path))
    if (unknown.length > 0) this.#seeded.set(commonPath, new Set(unknown))
    else this.#seeded.delete(commonPath)
  }

  counts(): { commonPathRegistry: number; worktreesByCommonPath: number; seededWorktrees: number } {
    return {
      commonPathRegistry: this.#registered.size,
      worktreesByCommonPath: this.#worktreesByCommonPath.size,
      seededWorktrees: this.#seeded.values().reduce((count, paths) => count + paths.size, 0),
    }
  }

  #unseed(path: string) {
    for (const paths of this.#seeded.values()) paths.delete(path)
  }
}
