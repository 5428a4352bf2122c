/*
 * Holds one entry of a reflog: the commit, the time and the command that moved the ref. The fields
 * are fixed at construction except for the selector and the previous sha, which are private and
 * change only through `update`. The previous sha is not part of the init, so it is undefined until
 * `update` supplies it.
 */
import { shortenRevision } from '#common/git/revisions.ts'
import { formatDate, formatRelativeTime } from '#common/text/format-date.ts'
import { defaultDateFormat } from './tag.ts'

export interface GitReflogRecordInit {
  repoPath: string
  sha: string
  /** The ref whose reflog holds the entry. */
  selector: string
  date: Date
  /** `checkout`, `commit`, `pull` … */
  command: string
  commandArgs?: string
  /** What follows the colon. */
  details?: string
}

export class _GitReflogRecord {
  static is(value: unknown): value is _GitReflogRecord {
    return value instanceof _GitReflogRecord
  }

  static formatDate({ date }: _GitReflogRecord, format = defaultDateFormat): string {
    return formatDate(date, format)
  }

  static formatDateFromNow({ date }: _GitReflogRecord): string {
    return formatRelativeTime(date)
  }

  readonly repoPath: string
  readonly sha: string
  readonly date: Date
  readonly command: string
  readonly commandArgs: string | undefined
  readonly details: string | undefined
  #selector: string
  #previousSha: string | undefined

  constructor(init: GitReflogRecordInit) {
    this.repoPath = init.repoPath
    this.sha = init.sha
    this.#selector = init.selector
    this.date = init.date
    this.command = init.command
    this.commandArgs = init.commandArgs
    this.details = init.details
  }

  get selector(): string {
    return this.#selector
  }

  /**
   * Cuts the prefix of a local or remote branch, so `refs/heads/main` gives `main`. Other
   * selectors, tags included, come back whole.
   */
  get HEAD(): string {
    return this.#selector.replace(/^refs\/(?:heads|remotes)\//, '')
  }

  get previousSha(): string | undefined {
    return this.#previousSha
  }

  get shortSha(): string {
    return shortenRevision(this.sha)
  }

  get previousShortSha(): string {
    return shortenRevision(this.#previousSha)
  }

  /**
   * An argument left out keeps the present value, so neither field can be set back to undefined.
   * An empty string does replace it.
   */
  update(previousSha?: string, selector?: string): void {
    this.#previousSha = previousSha ?? this.#previousSha
    this.#selector = selector ?? this.#selector
  }
}
