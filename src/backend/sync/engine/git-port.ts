import { isCancellation } from '#common/async/cancellation.ts'
import { isFullSha } from '#common/git/revisions.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix, localBranchName, remotesPrefix } from '#backend/git/records/ref-names.ts'
import type { Draft } from '#backend/repos/checkout/checkout-change.ts'
import type { RefMove } from '#backend/repos/checkout/ref-moves.ts'
import { bringTree, throwIfEdited, throwUnlessDone } from '#backend/repos/checkout/tree-moves.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { shortSha, SyncError, UnwrittenFilesError } from './sync-error.ts'

export interface OpOptions {
  signal?: AbortSignal
}

/** Git answers 1 for what isn't there; any other failure is one. */
export const orNull = (read: Promise<string>): Promise<string | null> =>
  read.then(
    (output) => output.trim() || null,
    (err: unknown) => {
      if ((err as { exitCode?: unknown }).exitCode === 1) return null
      throw err
    },
  )

/** The full sha of a commit; fails when the revision doesn't resolve. */
export async function resolveRef(port: SyncGitPort, revision: string, { signal }: OpOptions = {}): Promise<string> {
  if (isFullSha(revision)) return revision
  refuseOptionLike(revision)
  return (await port.exec(['rev-parse', '--verify', `${revision}^{commit}`], { signal })).trim()
}

/** The commit of a branch, of a remote's branch, or of any other revision. To git, a tag of the same name would come first. */
export async function resolveTarget(port: SyncGitPort, name: string, options: OpOptions = {}): Promise<string> {
  const refs = [headsPrefix + name, remotesPrefix + name] as const
  const shas = await readRefs(port, refs, options)
  return shas.get(refs[0]) ?? shas.get(refs[1]) ?? resolveRef(port, name, options)
}

/** What those of the refs hold that exist, by their full names. */
export async function readRefs(port: SyncGitPort, refs: readonly string[], options?: OpOptions) {
  const found = await port.exec(['for-each-ref', '--format=%(refname) %(objectname)', ...refs], options)
  return new Map(found.split('\n').map((line) => line.split(' ', 2) as [string, string]))
}

/** What a ref holds, by its full name. */
export const readRef = (port: SyncGitPort, ref: string, { signal }: OpOptions = {}): Promise<string | null> =>
  orNull(port.exec(['rev-parse', '--verify', '--quiet', ref], { signal }))

/** The branch that the port's worktree has checked out; null when detached. */
export async function currentBranchOf(port: SyncGitPort, { signal }: OpOptions = {}): Promise<string | null> {
  const ref = await orNull(port.exec(['symbolic-ref', '--quiet', 'HEAD'], { signal }))
  return (ref && localBranchName(ref)) ?? null
}

export const mergeBaseOf = (
  port: SyncGitPort,
  a: string,
  b: string,
  { signal }: OpOptions = {},
): Promise<string | null> => {
  refuseOptionLike(a, b)
  return orNull(port.exec(['merge-base', a, b], { signal }))
}

export async function listUnmergedPaths(port: SyncGitPort, { signal }: OpOptions = {}): Promise<string[]> {
  const entries = splitNul(await port.exec(['ls-files', '--unmerged', '-z'], { signal }))
  return [...new Set(entries.map((entry) => entry.slice(entry.indexOf('\t') + 1)))]
}

export async function countCommits(port: SyncGitPort, args: readonly string[]) {
  return Number(await port.exec(['rev-list', '--count', ...args, '--']))
}

export interface RefGuard extends OpOptions {
  /** The write fails, and changes nothing, unless the ref still holds this. */
  previousSha?: string
  mustNotExist?: boolean
  remove?: boolean
}

/** Writes a ref only while it is where the caller last saw it. */
export async function updateRefGuarded(
  port: SyncGitPort,
  ref: string,
  sha: string,
  { previousSha, mustNotExist, remove, signal }: RefGuard,
): Promise<void> {
  if (mustNotExist && (previousSha !== undefined || remove)) {
    const other = previousSha === undefined ? 'remove' : 'previousSha'
    throw new SyncError(
      'INVALID_OPTIONS',
      `Refusing 'update-ref' on '${ref}' with both ${other} and mustNotExist: a ref cannot be absent and already there to compare against or delete. Pass previousSha to compare-and-swap, remove to delete, mustNotExist to create.`,
    )
  }
  await port.updateRef(ref, sha, { remove, mustNotExist, previousSha: previousSha || undefined, signal })
}

/**
 * Names a failed guarded write after its cause: somebody else moved the ref. One that still holds what was expected failed
 * for another reason, and keeps git's own words.
 */
export async function explainRefFailure(
  port: SyncGitPort,
  ref: string,
  expected: string | null,
  code: 'BRANCH_HAS_NEW_COMMITS' | 'PUBLISH_TARGET_CHANGED',
  error: unknown,
): Promise<unknown> {
  if (isCancellation(error)) return error
  const current = await readRef(port, ref).catch(() => expected)
  if (current === expected) return error
  const [before, now] = [expected, current].map((sha) => (sha ? `at ${shortSha(sha)}` : 'absent'))
  return new SyncError(
    code,
    `'${localBranchName(ref) ?? ref}' moved while the sync ran (it was ${before}, now it is ${now}). Nothing was changed; sync again.`,
    error,
  )
}

/** What git says when it fails in the midst of writing files, as on a full disk. */
const unwrittenFile =
  /unable to (?:write|create|unlink) (?:file|symlink|old|new index)\b(?!.*\.git\/).*|cannot create directory at .*|\S+: smudge filter .*|index\.lock' write error.*/

interface CheckoutMove {
  reason: string
  /** Is checked out in the port's worktree. */
  branch: string
  refs: readonly RefMove[]
  from: string
  to: string
}

/**
 * Moves refs, index and working tree of the port's worktree in one step, from one commit's tree to another's. Local changes
 * stay; where they are in the way, it fails and changes nothing.
 */
export async function moveCheckout(
  port: SyncGitPort,
  { reason, branch, refs, from, to }: CheckoutMove,
  { signal }: OpOptions = {},
): Promise<void> {
  const bring = bringTree(from, to)
  async function prepare(draft: Draft) {
    return bring(draft).catch((err: unknown) => {
      const [reason] = unwrittenFile.exec(errorMessage(err)) ?? []
      throw reason ? new UnwrittenFilesError(reason, err) : err
    })
  }
  const outcome = await port.changeCheckout({ reason, refs, whileOn: headsPrefix + branch, prepare }, { signal })
  throwIfEdited(outcome)
  throwUnlessDone(outcome)
}

/** The worktree that has the branch checked out. */
export async function findCheckoutOf(port: SyncGitPort, branch: string) {
  const worktrees = await port.listWorktrees()
  return worktrees.find(({ branchName, prunable }) => branchName === branch && !prunable)?.path
}

/** Gives the port of the same repository whose every operation runs in another of its worktrees. */
export const inWorktree = (port: SyncGitPort, worktreePath: string): SyncGitPort => ({
  exec: (args, options) => port.exec(args, { ...options, worktreePath }),
  findCommonGitDir: () => port.findCommonGitDir(),
  listWorktrees: (options) => port.listWorktrees(options),
  changeCheckout: (change, options) => port.changeCheckout(change, { ...options, worktreePath }),
  applyStash: (sha, options) => port.applyStash(sha, { ...options, worktreePath }),
  mergeBaseIsAncestor: (ancestor, descendant, options) =>
    port.mergeBaseIsAncestor(ancestor, descendant, { ...options, worktreePath }),
  planReplay: (head, target, options) => port.planReplay(head, target, { ...options, worktreePath }),
  findSquashed: (head, target, options) => port.findSquashed(head, target, { ...options, worktreePath }),
  updateRef: (ref, sha, options) => port.updateRef(ref, sha, { ...options, worktreePath }),
})
