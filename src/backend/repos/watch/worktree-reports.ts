import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { LruCache } from '#common/collections/lru-cache.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { parseAdminPath } from '#backend/git/cache/git-dir-changes.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import type { FileEvent } from './watching-provider.ts'

/** `list`: the list itself changed, in a way that the one path does not tell. */
type Decision = 'report' | 'list' | 'silent'

const retryDelayMs = 300
const timeLimitMs = 5000

/** Decides which changes below a common git directory's `worktrees` concern the person, and which only scratch worktrees. */
export class WorktreeReports {
  readonly #folder: string
  readonly #roots: Promise<readonly string[]>
  /** Admin id to whether it is ignored, for those that exist. */
  readonly #known = new Map<string, boolean>()
  /** The last events of a worktree come after its files are gone. */
  readonly #removed = new LruCache<string, boolean>({ maxEntries: 256 })
  #queue: Promise<unknown> = Promise.resolve()

  constructor(commonGitDir: string, ignoredRoots: Promise<readonly string[]>) {
    this.#folder = `${commonGitDir}/worktrees`
    this.#roots = ignoredRoots.catch(() => [])
    this.rebaseline()
  }

  /** One at a time, in the order of the events. What can't be found out in time is reported. */
  decide(path: string, reason: FileEvent['reason']): Promise<Decision> {
    const admin = parseAdminPath(path)
    return this.#enqueue(async (roots) => {
      if (admin) return this.#decideFor(admin.id, admin.file, reason, roots)
      return (await this.#list(roots, false)) ? 'list' : 'silent'
    })
  }

  /** After events were lost. */
  rebaseline(): void {
    void this.#enqueue((roots) => this.#list(roots, true).then(() => 'silent'))
  }

  #enqueue(work: (roots: readonly string[]) => Promise<Decision>): Promise<Decision> {
    const run = async () => {
      const roots = await this.#roots
      return roots.length === 0 ? 'report' : work(roots)
    }
    const decided = this.#queue
      .then(() => waitWithTimeout(run(), timeLimitMs))
      .then(
        (decision) => decision ?? 'report',
        () => 'report' as const,
      )
    this.#queue = decided
    return decided
  }

  async #decideFor(id: string, file: string | undefined, reason: FileEvent['reason'], roots: readonly string[]) {
    const before = this.#known.get(id)
    const namesIt = file === undefined || file === 'gitdir'
    let ignored = before
    if (reason === 'delete' && namesIt) this.#forget(id)
    else if (before === undefined || namesIt) ignored = await this.#readIgnored(id, roots)
    if (before !== undefined && ignored !== undefined && ignored !== before) return 'list'
    return (ignored ?? before ?? this.#removed.get(id)) ? 'silent' : 'report'
  }

  /** Answers whether a worktree of the person came, went or changed sides. */
  async #list(roots: readonly string[], readAll: boolean): Promise<boolean> {
    const entries = (await unlessMissing(readdir(this.#folder, { withFileTypes: true }))) ?? []
    const ids = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
    let changed = false
    for (const [id, ignored] of this.#known) {
      if (ids.includes(id)) continue
      this.#forget(id)
      changed ||= !ignored
    }
    const unread = ids.filter((id) => readAll || !this.#known.has(id))
    const flags = await Promise.all(unread.map((id) => this.#readIgnored(id, roots)))
    return changed || flags.some((ignored) => ignored !== true)
  }

  /** Git makes the admin folder first, and writes its `gitdir` file a moment later. */
  async #readIgnored(id: string, roots: readonly string[]): Promise<boolean | undefined> {
    const admin = `${this.#folder}/${id}`
    const read = () => readWorktreePointer(admin).catch(() => undefined)
    const pointer = (await read()) ?? (existsSync(admin) ? await sleep(retryDelayMs).then(read) : undefined)
    if (pointer === undefined) return undefined
    const ignored = roots.some((root) => isAtOrBelow(pointer, root))
    this.#known.set(id, ignored)
    this.#removed.delete(id)
    return ignored
  }

  #forget(id: string) {
    const ignored = this.#known.get(id)
    if (ignored !== undefined) this.#removed.set(id, ignored)
    this.#known.delete(id)
  }
}
