/*
 * Holds a contributor as an immutable record and reads people out of git's text output. The
 * shortlog parser merges lines by name and email and then builds the records. The batch reader
 * works on raw bytes instead and fills a map that its caller owns.
 */
import { formatDate, formatRelativeTime } from '#common/text/format-date.ts'
import { isCurrentUser, type GitIdentityUser } from '#backend/git/records/commit.ts'
import type { GitCommitStats } from '#backend/git/records/fileset.ts'

interface GitContributorInit {
  repoPath: string
  name: string
  email?: string
  /** The identity is the repository's own user. */
  current: boolean
  contributionCount: number
  contributions?: readonly { sha: string; date: Date }[]
  latestCommitDate?: Date
  firstCommitDate?: Date
  stats?: GitCommitStats
  username?: string
  avatarUrl?: string
  id?: string
}

/**
 * The cast gives the subclass readonly fields from the interface without declaring each one. The
 * constructor copies whatever keys `init` has.
 */
const ContributorFields = class {
  constructor(init: GitContributorInit) {
    Object.assign(this, init)
  }
} as new (init: GitContributorInit) => Readonly<GitContributorInit>

export class _GitContributor extends ContributorFields {
  static is(value: unknown): value is _GitContributor {
    return value instanceof _GitContributor
  }

  get coauthor(): string {
    return this.email ? `${this.name} <${this.email}>` : this.name
  }

  get label(): string | undefined {
    return this.name || this.username
  }

  withRepoPath(repoPath: string): _GitContributor {
    // An unchanged path returns the same instance. The spread copies own fields and leaves out the
    // getters, which live on the prototype.
    return repoPath === this.repoPath ? this : new _GitContributor({ ...(this as GitContributorInit), repoPath })
  }

  formatDate(format = 'MMMM Do, YYYY h:mma'): string {
    return this.latestCommitDate ? formatDate(this.latestCommitDate, format) : ''
  }

  formatDateFromNow(): string {
    return this.latestCommitDate ? formatRelativeTime(this.latestCommitDate) : ''
  }
}

/** Reads `git shortlog -sne`. */
export function parseContributorSummary(text: string, repoPath: string, user: GitIdentityUser | undefined) {
  const found = new Map<string, GitContributorInit>()
  for (const line of text.split('\n')) {
    const [, count, identity] = /^(\d+)\t\s*(.*)$/.exec(line.trim()) ?? []
    if (identity === undefined) continue
    // An identity without angle brackets becomes the name as a whole, and the email stays
    // undefined.
    const [, name = identity, email] = /^(.*) <(.*)>[^>]*$/.exec(identity) ?? []
    const key = `${name}\0${email}`
    // Repeated identities add up: 3 and then 2 make 5.
    const contributionCount = Number(count) + (found.get(key)?.contributionCount ?? 0)
    found.set(key, { repoPath, name, email, current: isCurrentUser(user, name, email), contributionCount })
  }
  return { repoPath, contributors: Array.from(found.values(), (init) => new _GitContributor(init)) }
}

interface ObjectIdentity {
  /** Names the commit, alike for its rebased or amended copies, which keep the author and the author's time. */
  key: string
  name: string
  email: string
}

/** Reads the bytes of `git cat-file --batch` into `target`: of a commit its author, of a tag its tagger. @uncalled */
export function readBatchObjectIdentities(
  output: Buffer,
  wanted: ReadonlySet<string>,
  target: Map<string, ObjectIdentity>,
): void {
  // Each header line is followed by `size` bytes and a newline. With a header that ends at 60 and
  // a size of 200, the content is 61 up to 261 and the next header starts at 262.
  for (let at = 0, end = output.indexOf('\n'); end >= 0; end = output.indexOf('\n', at)) {
    const [, sha, size] =
      /^([0-9a-f]{40,64}) (?:commit|tag|blob|tree) (\d+)$/.exec(output.toString('latin1', at, end)) ?? []
    at = end + 1
    // A line that is no such header, as for a missing object, has no content to step over.
    if (!sha) continue
    const content = output.subarray(at, at + Number(size))
    at += Number(size) + 1
    if (!wanted.has(sha)) continue
    // Cutting at the first blank line keeps the message out, where a line could also start with
    // 'author'.
    const [, name, email, time] =
      /^(?:author|tagger) (.*?) ?<(.*)> (\d+)/m.exec(content.toString().split('\n\n', 1)[0]!) ?? []
    if (name !== undefined && email !== undefined) target.set(sha, { key: `${email}\0${time}`, name, email })
  }
}
