/*
 * Reads commits through `git log` and writes new ones with `git commit-tree`. `readCommitLog` runs
 * the command for a format, and the format and its parser have to agree line by line, because
 * fields are told apart only by their position. Making a commit moves no ref, so the caller chains
 * commits by passing each returned sha as the next parent.
 */
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { shortSha } from '../engine/sync-error.ts'
import { ComposeError } from './compose-errors.ts'
import type { CommitIdentity } from './hunks.ts'

export interface CommitLogOptions {
  /** One of git's pretty formats. */
  format: string
  /** One commit, in place of a range. */
  sha?: string
  /** Revisions between blanks. */
  range?: string
  reverse?: boolean
  noMerges?: boolean
  topoOrder?: boolean
  limit?: number
}

export function readCommitLog(
  git: SyncGitPort,
  { format, sha, range = '', reverse, noMerges, topoOrder, limit }: CommitLogOptions,
): Promise<string> {
  // A single `sha` wins over `range`. A range such as "main ^dev" becomes two arguments.
  const revisions = sha ? ['-1', sha] : range.split(/\s+/).filter(Boolean)
  // Revisions stand before the closing `--`, so one that starts with a dash would be taken for an
  // option.
  refuseOptionLike(sha, ...range.split(/\s+/))
  return git.exec([
    'log',
    `--format=${format}`,
    ...(noMerges ? ['--no-merges'] : []),
    ...(reverse ? ['--reverse'] : []),
    ...(topoOrder ? ['--topo-order'] : []),
    ...(limit === undefined ? [] : ['-n', String(limit)]),
    ...revisions,
    '--',
  ])
}

export interface CommitRecord {
  sha: string
  authorName: string
  authorEmail: string
  /** With the author's own time zone. */
  authorDate?: string
  message: string
}

/** No message can hold what ends a record. */
export const commitRecordFormat = '%H%n%an%n%ae%n%aI%n%B%x00'

export const parseCommitRecords = (log: string): CommitRecord[] =>
  log.split('\0').flatMap((piece) => {
    // Git puts a line break between records, which would shift every field by one if it stayed.
    // The message is all that follows the fourth line, blank lines included. What comes after the
    // last NUL is empty and is dropped.
    const [sha, authorName, authorEmail, date, ...message] = piece.replace(/^\n+/, '').split('\n')
    if (!sha || authorName === undefined || authorEmail === undefined || date === undefined) return []
    return [{ sha, authorName, authorEmail, ...readDate('authorDate', date), message: message.join('\n').trimEnd() }]
  })

/**
 * A date that can't be parsed leaves the field out altogether, so spreading the result adds
 * nothing.
 */
const readDate = <Name extends string>(name: Name, text: string) =>
  (Number.isNaN(Date.parse(text)) ? {} : { [name]: text }) as { [Key in Name]?: string }

export interface CommitInfo {
  tree: string
  parents: string[]
  author: CommitIdentity
  message: string
}

export async function readCommitInfo(git: SyncGitPort, sha: string): Promise<CommitInfo> {
  const lines = (await readCommitLog(git, { format: '%T%n%P%n%an%n%ae%n%aI%n%B', sha })).split('\n')
  // Tree, parents, name, email and date take five lines even when some are empty. Fewer means that
  // git gave no full record.
  if (lines.length < 5) throw new ComposeError('OPERATION_FAILED', `Unable to read commit info for ${shortSha(sha)}`)
  const [tree, parents, name, email, date, ...message] = lines as [string, string, string, string, string]
  return {
    tree: tree.trim(),
    parents: parents.trim().split(/\s+/).filter(Boolean),
    author: { name, email, ...readDate('date', date) },
    message: message.join('\n').trimEnd(),
  }
}

/** What the repository says of signing. Without a key git takes its own. */
export interface CommitSigning {
  enabled: boolean
  signingKey?: string
  gpgProgram?: string
}

export interface CommitOptions {
  author?: CommitIdentity
  signing?: CommitSigning
}

/** Makes a commit that no ref holds yet. Git's own identity stands where no author is given. */
export async function createCommitFromTree(
  git: SyncGitPort,
  tree: string,
  parents: readonly string[],
  message: string,
  { author, signing }: CommitOptions,
): Promise<string> {
  // The author is set as committer too. Only the author date is carried over, so the committer
  // date is the time of making. Without an author nothing is set, and git uses its configured
  // identity.
  const env = author && {
    GIT_AUTHOR_NAME: author.name,
    GIT_AUTHOR_EMAIL: author.email,
    GIT_COMMITTER_NAME: author.name,
    GIT_COMMITTER_EMAIL: author.email,
    ...(author.date && { GIT_AUTHOR_DATE: author.date }),
  }
  // The key is attached to `-S` with no blank between, since git would read a separate word as
  // another argument.
  const sign = signing?.enabled ? [`-S${signing.signingKey ?? ''}`] : ['--no-gpg-sign']
  const program = signing?.enabled && signing.gpgProgram ? ['-c', `gpg.program=${signing.gpgProgram}`] : []
  // Settings given by `-c` must stand before the subcommand. The encoding is fixed so that a
  // repository's own setting doesn't mislabel the message.
  const configs = ['-c', 'i18n.commitEncoding=UTF-8', ...program]
  // The message goes in by stdin, so neither its length nor a leading dash matters. The order of
  // `parents` becomes the order in the commit.
  const output = await git.exec(
    [...configs, 'commit-tree', tree, ...parents.flatMap((parent) => ['-p', parent]), ...sign, '-F', '-'],
    { env, stdin: `${message}\n` },
  )
  return output.trim()
}
