import { lstatSync, readdirSync, statSync, type Dirent } from 'node:fs'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { IgnoreConfig } from '#backend/git/config/types.ts'
import { createIgnoreFilter, globalExcludesFile, type IgnoreFilter } from '#backend/git/ignore/ignore-filter.ts'
import { maxIndexBytes } from '#backend/git/process/copy-index.ts'
import { commonGitDirOf, readSmallFile, type GitDir } from '#backend/git/process/git-dir-files.ts'
import { nameKey } from '#backend/storage/tables/location-keys.ts'
import { parseIndex, submoduleMode } from '../checkout/index-file.ts'
import { stampOfIndex } from '../files/index-stamp.ts'
import { isSplitIndex } from '../worktrees/index-marks.ts'
import type { PathFolder, PathTable } from './path-table.ts'
import { isOnSharedDisk } from './shared-disk.ts'

/** What is marked for each file of the table. */
const tracked = 1
const present = 2
const submodule = 4
/** A `.gitignore` that lies there, also an ignored one. */
const hasRules = 8

const notThere = 0
const unsettled = NaN
/** Some file systems tell a change by two seconds only: what is as new may change once more and look the same. */
const settleMs = 2500

/**
 * Knows which paths of its repository's table lie in a worktree: what git tracks, and what it doesn't ignore. A folder
 * tells by its times whether a name came or went, so only the changed ones are read again.
 */
export class WorktreePaths {
  readonly #table: PathTable
  readonly #root: string
  readonly gitDir: GitDir
  readonly #hasRoom: () => boolean
  /** The marks of each file, by its number. */
  #marks = new Uint8Array()
  /** When a name last came or went in each folder, by the folder's number. */
  #changedAt = new Float64Array()
  /** Whether each folder holds tracked files, by its number. */
  #holdsTracked = new Uint8Array()
  /** The ignored names in each folder, by its number. */
  readonly #ignoredIn = new Map<number, string[]>()
  #indexStamp = ''
  #rulesStamp = ''
  /** A watcher can't tell all that changes there. */
  readonly isShared: boolean
  /** Not all files found room. */
  truncated = false

  constructor(options: { table: PathTable; root: string; gitDir: GitDir; hasRoom: () => boolean }) {
    this.#table = options.table
    this.#root = options.root.replace(/[\\/]+$/, '')
    this.gitDir = options.gitDir
    this.#hasRoom = options.hasRoom
    this.isShared = isOnSharedDisk(options.root)
  }

  has(file: number): boolean {
    return (this.#marks[file]! & present) !== 0
  }

  /** Sets what is there in `files`, by number. */
  addTo(files: Uint8Array): void {
    const length = Math.min(this.#marks.length, files.length)
    for (let file = 0; file < length; file++) files[file]! |= this.#marks[file]! & present
  }

  /** The file has gone since. */
  drop(file: number): void {
    this.#marks[file]! &= ~present
    this.#expire(this.#table.folderOf(this.#table.files[file]!))
  }

  /** What it takes to watch all that is searched, and what needn't be watched. */
  describeFolders(): { folders: number; ignored: string[] } {
    const there = this.#table.folders.filter(this.#isThere)
    return { folders: there.length, ignored: there.flatMap(({ number }) => this.#ignoredIn.get(number) ?? []) }
  }

  /** `changed`: where names came or went since the last time. Without it, the disk is asked for each folder. */
  async refresh(config: IgnoreConfig, changed?: readonly string[]): Promise<void> {
    const startedAt = Date.now()
    for (const path of changed ?? []) this.#expireAt(path)
    await this.#readIndex()
    const before = this.#readRulesStamp(config)
    const isWhole = before.text !== this.#rulesStamp
    if (isWhole) this.#expireAll()
    else if (!(changed ? this.#hasExpired() : this.#findChanges())) return

    const filter = createIgnoreFilter(this.#root, {
      readConfig: async () => config,
      readCommonGitDir: async () => commonGitDirOf(this.gitDir),
    })
    await filter.ready
    this.#readChanged(filter)
    let after = this.#readRulesStamp(config)
    if (!isWhole && after.text !== before.text) {
      // The rules that came count for folders, too, in which nothing changed.
      await filter.refresh()
      this.#expireAll()
      this.#readChanged(filter)
      after = this.#readRulesStamp(config)
    }
    this.#rulesStamp = after.newest < startedAt - settleMs ? after.text : ''
  }

  async #readIndex(): Promise<void> {
    // Taken before the file is read: an index that changes between the two is read again next time.
    const stamp = stampOfIndex(statSync(`${this.gitDir.uri}/index`, { bigint: true, throwIfNoEntry: false }))
    if (stamp === this.#indexStamp) return
    const bytes = await unlessMissing(readOutsideFile(`${this.gitDir.uri}/index`, { maxBytes: maxIndexBytes }))
    const config = await readSmallFile(`${commonGitDirOf(this.gitDir)}/config`)
    const hashLength = /^\s*objectformat\s*=\s*sha256\s*$/im.test(config) ? 32 : 20
    const index = parseIndex(bytes ?? Buffer.alloc(0), hashLength)
    if (bytes && isSplitIndex(bytes, hashLength, index)) throw new Error('The index of git is split')

    const { entries } = index
    const table = this.#table
    const known = this.#marks
    const marks = new Uint8Array(Math.max(table.files.length, entries.length))
    this.#marks = marks
    this.#holdsTracked = new Uint8Array(table.folders.length)
    for (const entry of entries) {
      const path = /[\x80-\xff]/.test(entry.path) ? Buffer.from(entry.path, 'latin1').toString() : entry.path
      // A folder that a sparse checkout leaves out.
      if (path.endsWith('/')) continue
      const folder = table.folderOf(path)
      const file = table.fileIn(folder, path.slice(folder.path.length))
      const mark = entry.mode === submoduleMode ? tracked | submodule : tracked
      this.#mark(file, mark)
      if (((known[file] ?? 0) & (tracked | submodule)) !== mark) this.#expire(folder)
      for (let at: PathFolder | undefined = folder; at && !this.#holdsTracked[at.number]; at = at.parent) {
        this.#holdsTracked = withRoom(this.#holdsTracked, at.number)
        this.#holdsTracked[at.number] = 1
      }
    }
    for (let file = 0; file < known.length; file++) {
      const old = known[file]!
      if (old & tracked && !(this.#marks[file]! & tracked)) this.#expire(table.folderOf(table.files[file]!))
      if (old & (present | hasRules)) this.#mark(file, old & (present | hasRules))
    }
    this.#indexStamp = stamp
  }

  #mark(file: number, mark: number): void {
    this.#marks = withRoom(this.#marks, file)
    this.#marks[file]! |= mark
  }

  #setChangedAt(folder: PathFolder, time: number): void {
    this.#changedAt = withRoom(this.#changedAt, folder.number)
    this.#changedAt[folder.number] = time
  }

  #isThere = ({ number }: PathFolder): boolean => (this.#changedAt[number] ?? notThere) !== notThere

  /** Has the folder read again, and those on the way to it: one that was ignored may hold tracked files now. */
  #expire(folder: PathFolder): void {
    for (let at: PathFolder | undefined = folder; at; at = at.parent)
      if (this.#isThere(at)) this.#setChangedAt(at, unsettled)
  }

  /** Forgets a path and all that was known below it: another folder may have taken its place. */
  #expireAt(path: string): void {
    let folder = this.#table.folders[0]!
    for (const name of path.split('/')) {
      const next = folder.folders.get(nameKey(name))
      if (!next || !this.#isThere(next)) return this.#expire(folder)
      folder = next
    }
    const below = [folder]
    for (const each of below) {
      this.#expire(each)
      for (const child of each.folders.values()) if (this.#isThere(child)) below.push(child)
    }
  }

  #hasExpired(): boolean {
    return this.#table.folders.some(({ number }) => Number.isNaN(this.#changedAt[number]))
  }

  #expireAll(): void {
    for (const folder of this.#table.folders) if (this.#isThere(folder)) this.#setChangedAt(folder, unsettled)
  }

  #readRulesStamp({ excludesFile, ignoreCase }: IgnoreConfig): { text: string; newest: number } {
    const { files, gitignores } = this.#table
    const paths = [
      `${commonGitDirOf(this.gitDir)}/info/exclude`,
      globalExcludesFile(this.#root, excludesFile),
      ...gitignores.filter((file) => this.#marks[file]! & hasRules).map((file) => `${this.#root}/${files[file]!}`),
    ]
    const found = paths.map((path) => unlessFailing(() => statSync(path, { throwIfNoEntry: false })))
    const stamps = found.map((stats, at) => stats && [paths[at], stats.ino, stats.size, stats.mtimeMs])
    const newest = Math.max(...found.map((stats) => stats?.mtimeMs ?? 0))
    return { text: JSON.stringify([ignoreCase, stamps]), newest }
  }

  /** Answers whether any folder has to be read again. With thousands of folders in each worktree, this is most of the work. */
  #findChanges(): boolean {
    let isAny = false
    for (const folder of this.#table.folders) {
      const known = this.#changedAt[folder.number] ?? notThere
      if (known === notThere) continue
      if (known !== this.#readChangedAt(folder)) {
        this.#setChangedAt(folder, unsettled)
        isAny = true
      }
    }
    return isAny
  }

  /** Nothing when it is no folder any more. */
  #readChangedAt(folder: PathFolder): number | undefined {
    const stats = unlessFailing(() => lstatSync(`${this.#root}/${folder.path}`, { throwIfNoEntry: false }))
    return stats?.isDirectory() ? Math.max(stats.mtimeMs, stats.ctimeMs) : undefined
  }

  #readChanged(filter: IgnoreFilter): void {
    const root = this.#table.folders[0]!
    if (!this.#isThere(root)) this.#setChangedAt(root, unsettled)
    this.truncated = false
    // Grows while it is walked.
    const folders = this.#table.folders.filter(({ number }) => Number.isNaN(this.#changedAt[number]))
    for (const folder of folders) {
      // It has gone with its parent.
      if (!this.#isThere(folder)) continue
      const now = Date.now()
      const changedAt = this.#readChangedAt(folder)
      if (changedAt === undefined) {
        if (folder === root) throw new Error(`${this.#root} can't be read`)
        this.#leave(folder)
        continue
      }
      this.#setChangedAt(folder, changedAt < now - settleMs ? changedAt : unsettled)
      const path = `${this.#root}/${folder.path}`
      this.#list(folder, unlessFailing(() => readdirSync(path, { withFileTypes: true })) ?? [], filter, folders)
    }
  }

  #list(folder: PathFolder, entries: readonly Dirent[], filter: IgnoreFilter, found: PathFolder[]): void {
    const table = this.#table
    for (const file of folder.files.values()) if (file < this.#marks.length) this.#marks[file]! &= ~(present | hasRules)
    const kept = new Set<PathFolder>()
    const ignored: string[] = []
    this.#ignoredIn.delete(folder.number)
    // A repository of its own answers for itself.
    const isForeign = folder.parent && !this.#holdsTracked[folder.number] && entries.some(({ name }) => name === '.git')
    for (const entry of isForeign ? [] : entries) {
      const { name } = entry
      if (name === '.git') continue
      const key = nameKey(name)
      const known = folder.files.get(key)
      const marks = known === undefined ? 0 : (this.#marks[known] ?? 0)
      if (entry.isDirectory() && !(marks & submodule)) {
        const child = folder.folders.get(key)
        if (!child || !this.#holdsTracked[child.number]) {
          if (filter.isIgnored(`${folder.path}${name}/`)) {
            ignored.push(folder.path + name)
            continue
          }
          if (!this.#hasRoom()) {
            this.#cut(folder)
            continue
          }
        }
        const next = child ?? table.folderIn(folder, name)
        kept.add(next)
        if (this.#isThere(next)) continue
        this.#setChangedAt(next, unsettled)
        found.push(next)
      } else if (marks & tracked) {
        this.#mark(known!, name === '.gitignore' ? present | hasRules : present)
      } else if (entry.isFile() || entry.isSymbolicLink()) {
        if (name === '.gitignore') this.#mark(table.fileIn(folder, name), hasRules)
        if (filter.isIgnored(folder.path + name)) continue
        if (known === undefined && !this.#hasRoom()) this.#cut(folder)
        else this.#mark(table.fileIn(folder, name), present)
      }
    }
    if (ignored.length > 0) this.#ignoredIn.set(folder.number, ignored)
    for (const child of folder.folders.values()) if (this.#isThere(child) && !kept.has(child)) this.#leave(child)
  }

  /** Leaves a folder unread, as there are too many names. There may be room next time. */
  #cut(folder: PathFolder): void {
    this.truncated = true
    this.#setChangedAt(folder, unsettled)
  }

  #leave(folder: PathFolder): void {
    this.#setChangedAt(folder, notThere)
    this.#ignoredIn.delete(folder.number)
    for (const file of folder.files.values()) if (file < this.#marks.length) this.#marks[file]! &= ~(present | hasRules)
    for (const child of folder.folders.values()) if (this.#isThere(child)) this.#leave(child)
  }
}

/** Gives a table in which `at` has a place: the same one, or a larger copy. */
function withRoom<Table extends Uint8Array | Float64Array>(table: Table, at: number): Table {
  if (at < table.length) return table
  const larger = new (table.constructor as new (length: number) => Table)(
    Math.max(at + 1, Math.ceil(table.length * 1.5)),
  )
  larger.set(table)
  return larger
}

/** Nobody can open what can't be read, and git passes over it, too. */
function unlessFailing<Result>(read: () => Result): Result | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}
