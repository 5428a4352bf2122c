import { GitError } from './errors.ts'

/** What git writes when it fails. The runner makes it speak English. */
export const gitErrorPatterns = {
  notARepository: /not a git repository/i,
  mustRunInWorkTree: /this operation must be run in a work tree/i,
  /** Groups: the refused path in older and in newer gits' words, then the command that allows it. */
  unsafeRepository:
    /(?:unsafe repository \('([^\n]+)' is owned by someone else\)|detected dubious ownership in repository at '([^\n]+)')[\s\S]*?(git config --global --add safe\.directory [^\n]+)/i,
  invalidSearchPattern: /invalid (?:regular expression|regex|preceding regular expression|range end)|unmatched [[(\\]/i,
  /** Group: the argument. */
  ambiguousArgument: /ambiguous argument '(.*?)'/i,
  /** Group: the revision. */
  badRevision: /bad revision '(.*?)'/i,
  notAValidObjectName: /not a valid object name/i,
  noMergeBase: /no merge base/i,
  pathspecRefused: /is beyond a symbolic link|is in submodule|is outside repository|not a valid pathspec/i,
  vanishedWorktree: /failed to read '?[^\n]*[\\/]worktrees[\\/][^\n]*: no such file/i,
  indexLocked: /unable to create '[^\n]*index\.lock': file exists/i,
  /** Git's words for a commit or tree that is missing or damaged. */
  unreadObject: /^error: Could not read [0-9a-f]{40}/m,
  /** A checkout names no cause when its disk is full. What a server says of its own disk begins with `remote:`. */
  diskFull: /^(?!remote:).*(?:No space left on device|Out of diskspace|Disk quota exceeded|unable to write file )/im,
  /** Group: the changes that a rebase or merge had put aside, and could neither give back nor put into the stash. */
  unstoredAutostash: /^error: cannot store ([0-9a-f]{40,64})$/m,
  /** Only Windows writes it in these words. */
  pathTooLong: /^(?:fatal|error): .*: Filename too long$/im,
  /** A shell's words. Git itself only says then that the remote end hung up. */
  lfsNotFound: /: git-lfs: (?:command )?not found$/m,
  noIdentity:
    /Please tell me who you are|(?:Author|Committer) identity unknown|empty ident name|unable to auto-detect email/,
} as const

export interface SearchErrorClassification {
  reason: 'invalidPattern' | 'invalidRef'
  detail?: string
}

/** @uncalled */
export function classifySearchError(err: unknown): SearchErrorClassification | undefined {
  const stderr = err instanceof GitError ? err.stderr : undefined
  if (!stderr) return undefined
  const patternDetail = /^fatal:\s*(?:command line,\s*'.*?'\s*:|invalid regex:)[ \t]*(.*)$/im.exec(stderr)?.[1]
  if (patternDetail !== undefined) return { reason: 'invalidPattern', detail: patternDetail.trim() }
  if (gitErrorPatterns.invalidSearchPattern.test(stderr)) return { reason: 'invalidPattern' }
  const detail = (gitErrorPatterns.ambiguousArgument.exec(stderr) ?? gitErrorPatterns.badRevision.exec(stderr))?.[1]
  if (detail !== undefined) return { reason: 'invalidRef', detail }
  return /unknown revision/i.test(stderr) ? { reason: 'invalidRef' } : undefined
}

/** Git's message as part of one log line. */
export const flattenGitMessage = (message: string): string =>
  message
    .trim()
    .replace(/fatal:\s*/g, '')
    .replace(/\r\n|[\r\n]/g, ' \u00b7 ')
