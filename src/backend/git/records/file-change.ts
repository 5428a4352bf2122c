import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

/** The states of an unmerged file, each with git's pair of letters. */
export const conflictStates = {
  AddedByThem: 'UA',
  AddedByUs: 'AU',
  AddedByBoth: 'AA',
  DeletedByUs: 'DU',
  DeletedByThem: 'UD',
  ModifiedByBoth: 'UU',
  DeletedByBoth: 'DD',
} as const
export type GitConflictStatus = (typeof conflictStates)[keyof typeof conflictStates]

/** Modified, added, deleted, renamed, copied, type changed, untracked; `U` is how a diff lists an unmerged file. */
export type GitChangeLetter = 'M' | 'A' | 'D' | 'R' | 'C' | 'T' | 'U' | '?'
export type GitFileStatus = GitChangeLetter | GitConflictStatus

const conflictPairs: ReadonlySet<string> = new Set(Object.values(conflictStates))
export const isConflictStatus = (code: string): code is GitConflictStatus => conflictPairs.has(code)

export interface GitFileChangeStats {
  additions: number
  deletions: number
  changes: number
}

/** Counted from 1. */
export interface GitFileRange {
  startLine: number
  startCharacter: number
  endLine: number
  endCharacter: number
}

/** The commits that a gitlink names. */
export interface GitSubmoduleIds {
  oid: string
  previousOid?: string
}

export interface GitFileChangeInit {
  repoPath: string
  /** Relative to the root, with forward slashes. */
  path: string
  status: GitFileStatus
  /** Before a rename or copy. */
  originalPath?: string
  /** What to compare against: a sha, `HEAD` or the staged revision. */
  previousSha?: string
  stats?: GitFileChangeStats
  staged?: boolean
  range?: GitFileRange
  mode?: string
  submodule?: GitSubmoduleIds
}

export const fileUri = (repoPath: string, path: string): URL => pathToFileURL(join(repoPath, path))

export class _GitFileChange {
  static is(value: unknown): value is _GitFileChange {
    return value instanceof _GitFileChange
  }

  readonly repoPath: string
  readonly path: string
  readonly status: GitFileStatus
  readonly originalPath: string | undefined
  readonly previousSha: string | undefined
  readonly stats: GitFileChangeStats | undefined
  readonly staged: boolean | undefined
  readonly range: GitFileRange | undefined
  readonly mode: string | undefined
  readonly submodule: GitSubmoduleIds | undefined

  constructor(init: GitFileChangeInit) {
    this.repoPath = init.repoPath
    this.path = init.path
    this.status = init.status
    this.originalPath = init.originalPath
    this.previousSha = init.previousSha
    this.stats = init.stats
    this.staged = init.staged
    this.range = init.range
    this.mode = init.mode
    this.submodule = init.submodule
  }

  /** Made on demand: a long log holds very many changes, and few are ever opened. */
  get uri(): URL {
    return fileUri(this.repoPath, this.path)
  }

  get originalUri(): URL | undefined {
    return this.originalPath === undefined ? undefined : fileUri(this.repoPath, this.originalPath)
  }

  get hasConflicts(): boolean {
    return isConflictStatus(this.status)
  }

  get isSubmodule(): boolean {
    return this.submodule !== undefined
  }
}
