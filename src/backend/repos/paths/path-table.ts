import { nameKey } from '#backend/storage/tables/location-keys.ts'
import { type MergedIndex, mergedIndexOf, mergeSourceIndexes } from './search-index.ts'
import type { FileSearchEntry } from '#common/git/file-search.ts'

export interface PathFolder {
  /** Ends in a slash; empty for the root. */
  path: string
  number: number
  parent: PathFolder | undefined
  /** Numbers of files, by the key of their name. */
  files: Map<string, number>
  folders: Map<string, PathFolder>
}

/** Paths that are searched together. */
export interface PathList {
  entries: readonly FileSearchEntry[]
  index: MergedIndex
  /** For each entry the number of its file, or that of its folder as -1 and below. */
  targets: Int32Array
}

/** With fewer new paths, only those are prepared for the search. */
const smallGrowth = 0.1

/**
 * The paths that the worktrees of one repository have between them, each held once. Files and folders keep their numbers,
 * and a folder comes after its parent.
 */
export class PathTable {
  readonly files: string[] = []
  readonly folders: PathFolder[] = []
  /** Numbers of the files with rules on what git ignores. */
  readonly gitignores: number[] = []
  readonly #root: string
  readonly #held: { paths: number }
  #last: PathFolder
  #lists: PathList[] = []
  /** How many files are in `#lists`, and in the first of them. */
  #listed = 0
  #listedFirst = 0

  /** `root` names the repository. `held` counts the paths of all tables. */
  constructor(root: string, held: { paths: number }) {
    this.#root = root
    this.#held = held
    this.#last = this.#addFolder('', undefined)
  }

  /** Where the file lies. */
  folderOf(file: string): PathFolder {
    const end = file.lastIndexOf('/') + 1
    if (end === this.#last.path.length && file.startsWith(this.#last.path)) return this.#last
    let folder = this.folders[0]!
    for (let from = 0; from < end;) {
      const slash = file.indexOf('/', from)
      folder = this.folderIn(folder, file.slice(from, slash))
      from = slash + 1
    }
    this.#last = folder
    return folder
  }

  folderIn(parent: PathFolder, name: string): PathFolder {
    return parent.folders.getOrInsertComputed(nameKey(name), () => this.#addFolder(`${parent.path}${name}/`, parent))
  }

  fileIn(folder: PathFolder, name: string): number {
    return folder.files.getOrInsertComputed(nameKey(name), () => {
      const number = this.files.push(folder.path + name) - 1
      this.#held.paths++
      if (name === '.gitignore') this.gitignores.push(number)
      return number
    })
  }

  #addFolder(path: string, parent: PathFolder | undefined): PathFolder {
    const folder = { path, number: this.folders.length, parent, files: new Map(), folders: new Map() }
    this.folders.push(folder)
    return folder
  }

  /** All paths, ready to be searched. A folder may be in several lists. */
  lists(): readonly PathList[] {
    if (this.#listed === this.files.length) return this.#lists
    const isSmall = this.files.length - this.#listedFirst < this.#listedFirst * smallGrowth
    if (!isSmall) {
      this.#lists = [...this.#prepare(0)]
      this.#listedFirst = this.files.length
    } else this.#lists = [this.#lists[0]!, ...this.#prepare(this.#listedFirst)]
    this.#listed = this.files.length
    return this.#lists
  }

  *#prepare(from: number): Generator<PathList> {
    const numbers = Array.from({ length: this.files.length - from }, (_, at) => from + at)
    // What is a file in one worktree may be a folder in another, and a list has each path once.
    const alsoFolders = new Set(
      this.folders.flatMap(({ path, parent }) => parent?.files.get(nameKey(path.slice(parent.path.length, -1))) ?? []),
    )
    yield this.#prepareList(numbers.filter((number) => !alsoFolders.has(number)))
    for (const number of alsoFolders) yield this.#prepareList([number])
  }

  #prepareList(numbers: readonly number[]): PathList {
    const entries = mergeSourceIndexes([
      { id: this.#root, root: this.#root, files: numbers.map((number) => this.files[number]!) },
    ])
    let next = 0
    const targets = Int32Array.from(entries, ({ kind, relPath }) =>
      kind === 'file' ? numbers[next++]! : -1 - this.folderOf(`${relPath}/`).number,
    )
    return { entries, index: mergedIndexOf(entries), targets }
  }
}
