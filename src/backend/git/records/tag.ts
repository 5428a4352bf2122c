/*
 * Represents a tag as an immutable record, with static helpers that print its two dates. The
 * constructor derives the short name and the id from the full ref name and the repository path, so
 * those two inputs decide the tag's identity. Both dates are optional, and each helper gives an
 * empty string where its date is absent.
 */
import { formatDate, formatRelativeTime } from '#common/text/format-date.ts'
import { getTagId, shortRefName } from './ref-names.ts'

export const defaultDateFormat = 'MMMM Do, YYYY h:mma'

export interface GitTagInit {
  repoPath: string
  /** Begins with `refs/tags/`. */
  refName: string
  sha: string
  message: string
  date?: Date
  commitDate?: Date
  annotated: boolean
}

export class _GitTag {
  static is(value: unknown): value is _GitTag {
    return value instanceof _GitTag
  }

  static formatDate({ date }: _GitTag, format = defaultDateFormat): string {
    return date ? formatDate(date, format) : ''
  }

  static formatDateFromNow({ date }: _GitTag): string {
    return date ? formatRelativeTime(date) : ''
  }

  static formatCommitDate({ commitDate }: _GitTag, format = defaultDateFormat): string {
    return commitDate ? formatDate(commitDate, format) : ''
  }

  static formatCommitDateFromNow({ commitDate }: _GitTag): string {
    return commitDate ? formatRelativeTime(commitDate) : ''
  }

  readonly refType = 'tag'
  readonly id: string
  readonly repoPath: string
  readonly refName: string
  readonly name: string
  readonly sha: string
  readonly message: string
  readonly date: Date | undefined
  readonly commitDate: Date | undefined
  readonly annotated: boolean

  constructor(init: GitTagInit) {
    this.repoPath = init.repoPath
    this.refName = init.refName
    this.name = shortRefName(init.refName)
    // Needs `name` to be set already. `refs/tags/v1.0` in `/repo` gives the name `v1.0` and the id
    // `/repo|tags/v1.0`.
    this.id = getTagId(init.repoPath, this.name)
    this.sha = init.sha
    this.message = init.message
    this.date = init.date
    this.commitDate = init.commitDate
    this.annotated = init.annotated
  }

  get ref(): string {
    return this.name
  }

  /**
   * The part after the last slash: `release/v1.0` gives `v1.0`. Without a slash `lastIndexOf`
   * returns -1, so the slice starts at 0 and keeps the whole name.
   */
  get basename(): string {
    return this.name.slice(this.name.lastIndexOf('/') + 1)
  }

  /**
   * Goes through the constructor again because the id contains the repository path.
   */
  withRepoPath(repoPath: string): _GitTag {
    if (repoPath === this.repoPath) return this
    const { refName, sha, message, date, commitDate, annotated } = this
    return new _GitTag({ repoPath, refName, sha, message, date, commitDate, annotated })
  }
}
