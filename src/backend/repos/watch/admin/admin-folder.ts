import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { parentPath } from '#backend/git/paths.ts'
import { readWorktreePointer } from '#backend/git/process/git-dir-files.ts'
import { classifyWatchError, watchFolder } from '../plain-watch.ts'
import type { PathWatches } from './path-watches.ts'

/** `vanished` and `returned` tell of the worktree's own folder, the others of its admin folder. */
export type WorktreeReport = 'found' | 'touched' | 'gone' | 'vanished' | 'returned'

interface Options {
  commonGitDir: string
  pathWatches: PathWatches
  logger: ScopedLogger
  onReport: (report: WorktreeReport, worktreePath: string) => void
}

const retryDelayMs = 2000
/** Linux has no recursive watch of its own; on Windows a watch on each admin folder would keep git from deleting it. */
const perChild = process.platform === 'linux'

/** Follows one repository's `worktrees` folder: which admin folders it holds, and which worktree each names. */
export class AdminFolder {
  readonly #options: Options
  readonly #worktreesDir: string
  /** The last good listing. */
  readonly #pathByName = new Map<string, { path: string; release: () => void }>()
  /** What ends each watch, by the folder that is watched. */
  readonly #watches = new Map<string, () => void>()
  /** What could not be watched at the last try. While watches are short, every retry fails the same way. */
  readonly #unwatchable = new Set<string>()
  /** Admin folders whose `gitdir` file was written since the last reading. */
  readonly #touched = new Set<string>()
  #queue = Promise.resolve()
  #queued = false
  #hasRead = false
  #retryTimer: NodeJS.Timeout | undefined
  #disposed = false

  constructor(options: Options) {
    this.#options = options
    this.#worktreesDir = `${options.commonGitDir}/worktrees`
    this.refresh()
  }

  /** Brings the watches in line and reads the folder, one reading at a time. */
  refresh(): void {
    if (this.#queued) return
    this.#queued = true
    this.#queue = this.#queue.then(async () => {
      this.#queued = false
      if (!this.#disposed) await this.#read()
    })
  }

  dispose(): void {
    this.#disposed = true
    clearTimeout(this.#retryTimer)
    for (const folder of this.#watches.keys()) this.#unwatch(folder)
    for (const { release } of this.#pathByName.values()) release()
    this.#pathByName.clear()
  }

  /** Each folder is watched before it is read, so that nothing falls between the two. */
  async #read() {
    const { commonGitDir, logger } = this.#options
    const dir = this.#worktreesDir
    if (this.#watch(dir, 'worktrees watch', (path) => this.#onChange(path), !perChild)) this.#unwatch(commonGitDir)
    else if (!this.#watches.has(commonGitDir)) {
      const onEvent = (name: string | undefined) => (name ?? 'worktrees') === 'worktrees' && this.refresh()
      if (this.#watch(commonGitDir, 'await-worktrees-dir watch', onEvent)) this.refresh()
    }

    let names: string[] = []
    try {
      names = (await readdir(dir, { withFileTypes: true }))
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => name)
    } catch (err) {
      if (classifyWatchError(err) !== 'missing') {
        // What can't be listed is not gone.
        logger.warn(`readdir on ${dir}`, { err })
        return this.#retryIfTransient(err)
      }
      // Watching the common directory is enough until the folder is back.
      if (this.#watches.has(dir)) this.refresh()
      this.#unwatch(dir)
    }
    if (this.#disposed) return
    if (perChild) this.#watchChildren(names)
    const touched = new Set(this.#touched)
    this.#touched.clear()
    const paths = await Promise.all(names.map(async (name) => [name, await this.#readPath(name)] as const))
    if (!this.#disposed) this.#compare(new Map(paths), touched)
  }

  /** Where it can't be read now, the last good path stands. */
  async #readPath(name: string): Promise<string | undefined> {
    const admin = `${this.#worktreesDir}/${name}`
    const pointer = await readWorktreePointer(admin).catch(() => undefined)
    if (pointer) return parentPath(pointer)
    return existsSync(admin) ? this.#pathByName.get(name)?.path : undefined
  }

  #compare(paths: Map<string, string | undefined>, touched: ReadonlySet<string>) {
    const { pathWatches, onReport } = this.#options
    for (const [name, known] of this.#pathByName) {
      const path = paths.get(name)
      if (path === known.path) continue
      known.release()
      this.#pathByName.delete(name)
      if (path === undefined) onReport('gone', known.path)
    }
    for (const [name, path] of paths) {
      if (path === undefined) continue
      const isKnown = this.#pathByName.has(name)
      if (!isKnown) {
        const onExistence = (exists: boolean) => onReport(exists ? 'returned' : 'vanished', path)
        this.#pathByName.set(name, { path, release: pathWatches.take(path, onExistence) })
      }
      if (this.#hasRead && (!isKnown || touched.has(name))) onReport(isKnown ? 'touched' : 'found', path)
    }
    this.#hasRead = true
  }

  #onChange(path: string | undefined) {
    const [name, file, deeper] = path?.split('/') ?? []
    if (deeper !== undefined || (file !== undefined && file !== 'gitdir')) return
    if (name && file) this.#touched.add(name)
    // A new folder of an old name needs a new watch.
    else if (name) this.#unwatch(`${this.#worktreesDir}/${name}`)
    this.refresh()
  }

  #watchChildren(names: readonly string[]) {
    const dir = this.#worktreesDir
    for (const folder of this.#watches.keys()) {
      if (folder.startsWith(`${dir}/`) && !names.includes(folder.slice(dir.length + 1))) this.#unwatch(folder)
    }
    for (const name of names) {
      this.#watch(`${dir}/${name}`, 'worktree admin watch', (file) => this.#onChange(file && `${name}/${file}`))
    }
  }

  /** Answers whether the folder is watched now. */
  #watch(folder: string, label: string, onEvent: (name: string | undefined) => unknown, recursive = false): boolean {
    if (this.#watches.has(folder)) return true
    const onTrouble = (err: unknown) => {
      const isNews = classifyWatchError(err) !== 'missing' && !this.#unwatchable.has(folder)
      if (isNews) this.#options.logger.warn(label, { folder, err })
      this.#unwatchable.add(folder)
      this.#retryIfTransient(err)
    }
    const onLost = (err?: unknown) => {
      this.#watches.delete(folder)
      if (err) onTrouble(err)
      else this.refresh()
    }
    try {
      this.#watches.set(folder, watchFolder(folder, { onEvent, onLost }, recursive))
      this.#unwatchable.delete(folder)
      return true
    } catch (err) {
      onTrouble(err)
      return false
    }
  }

  #unwatch(folder: string) {
    this.#watches.get(folder)?.()
    this.#watches.delete(folder)
  }

  #retryIfTransient(err: unknown) {
    if (classifyWatchError(err) !== 'transient') return
    clearTimeout(this.#retryTimer)
    this.#retryTimer = setTimeout(() => this.refresh(), retryDelayMs).unref()
  }
}
