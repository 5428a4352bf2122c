/*
 * Builds a function that opens a scratch worktree for one branch and hands back a context for
 * replaying it there. The result leaves that worktree only through `publish`, which writes either
 * the branch itself or a custom ref. A custom ref is checked and its value read before the
 * worktree exists, and the later write succeeds only if the ref still has that value. Callers
 * replay first, then publish, then dispose, which deletes the worktree unless `keep` was called.
 */
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { explainRefFailure, readRef, resolveRef, updateRefGuarded, type OpOptions } from './git-port.ts'
import { publishToBranch } from './publish.ts'
import { createScratchWorktree, inScratchWorktree, removeSyncWorktree } from './scratch-worktree.ts'
import { SyncError } from './sync-error.ts'

export interface IsolationOptions {
  /** Where the result goes in place of the branch: a full ref name, or what gives one for a branch. */
  publishTo?: string | ((branch: string) => string)
  worktreeDir?: string
}

/** A scratch worktree that replays a branch while the person's own checkouts stay as they are. */
export interface IsolationContext extends AsyncDisposable {
  git: SyncGitPort
  path: string
  /** Where the branch was when the sync began. */
  tip: string
  /** The revision, in the scratch worktree, that holds the result. */
  source: 'HEAD'
  /**
   * Full name of the ref that `publish` writes: the custom target, or the branch under its heads
   * prefix.
   */
  publishedTo: string
  /** Answers the sha of the result. */
  publish(options?: OpOptions): Promise<string>
  /** Leaves the worktree in place. */
  keep(): void
}

export interface Isolation {
  (port: SyncGitPort, branch: string, options?: OpOptions): Promise<IsolationContext>
  /** The branch itself is never written, so another revision may be replayed. */
  publishesToCustomTarget?: true
}

export function createIsolation({ publishTo, worktreeDir }: IsolationOptions): Isolation {
  const isolate: Isolation = async (port, branch, { signal } = {}) => {
    const target = typeof publishTo === 'function' ? publishTo(branch) : publishTo
    // Comes before the worktree is made, so a refused target leaves nothing to remove. What is
    // read here is also the baseline that `publish` compares with.
    const before = target === undefined ? null : await validatePublishTarget(port, branch, target, { signal })
    const scratch = await createScratchWorktree(port, branch, { worktreeDir, signal })
    const { path, tip } = scratch
    const git = inScratchWorktree(port, scratch)
    let isKept = false
    return {
      git,
      path,
      tip,
      source: 'HEAD',
      publishedTo: target ?? headsPrefix + branch,
      // Takes whatever commit the scratch HEAD is on at the time of the call, so the replay must
      // be finished by then. It heeds the signal in its own options, not the one the worktree was
      // created with.
      async publish(options = {}) {
        const newSha = await resolveRef(git, 'HEAD', options)
        if (target === undefined) return publishToBranch(port, branch, tip, newSha, options)
        // Null means the target was absent at the start, so the write may only create it.
        // Otherwise it must still hold the sha read then: if it went from A to B during the
        // replay, the write fails and B stays.
        const guard = before === null ? { mustNotExist: true } : { previousSha: before }
        await updateRefGuarded(port, target, newSha, { ...guard, ...options }).catch(async (err: unknown) => {
          throw await explainRefFailure(port, target, before, 'PUBLISH_TARGET_CHANGED', err)
        })
        return newSha
      },
      keep: () => void (isKept = true),
      // Also runs when the replay or the publish throws, provided the caller holds the context
      // with `await using`. After `keep`, removing the worktree is left to others.
      async [Symbol.asyncDispose]() {
        if (!isKept) await removeSyncWorktree(port, path, { worktreeDir })
      },
    }
  }
  // The flag is set on the function itself, so a caller can tell before starting a sync whether
  // the branch will be written.
  return publishTo === undefined ? isolate : Object.assign(isolate, { publishesToCustomTarget: true as const })
}

/** Answers what the ref holds now. */
async function validatePublishTarget(
  port: SyncGitPort,
  branch: string,
  ref: string,
  options: OpOptions,
): Promise<string | null> {
  const refuse = (reason: string) => new SyncError('INVALID_OPTIONS', `publishTo resolved to '${ref}', ${reason}`)
  if (!ref.startsWith('refs/'))
    throw refuse(
      "which is not a fully-qualified ref. 'HEAD' and a bare branch name both resolve to a branch some checkout may be on, which a custom publish target must never move. Name the ref in full, starting with 'refs/'.",
    )
  if (ref === headsPrefix + branch)
    throw refuse(
      "the branch this sync would publish to by default. Declaring publishesToCustomTarget while aiming at that branch is not actually a custom target — it is a false declaration that lets syncBranch's 'source' option replay a different revision onto the branch as though isolation kept it out of the write path. Name a different ref, or drop publishTo to sync the branch itself.",
    )
  const [symref, worktrees, current] = await Promise.all([
    port.exec(['for-each-ref', '--format=%(symref)', ref], options),
    port.listWorktrees(options),
    readRef(port, ref, options),
  ])
  // Git prints an empty line for an ordinary ref and nothing for one that doesn't exist; trimming
  // turns both into an empty string, which passes.
  const symbolic = symref.trim()
  if (symbolic)
    throw refuse(
      `a symbolic ref pointing at '${symbolic}'. 'update-ref' writes through the indirection, so publishing there would move '${symbolic}' instead — a ref the caller never named, and one nothing refreshes a checkout for. Name the ref that should receive the result directly.`,
    )
  // Without the check for undefined, a detached worktree would be compared as a branch called
  // 'undefined'.
  const checkout = worktrees.find(({ branchName }) => branchName !== undefined && headsPrefix + branchName === ref)
  if (checkout)
    throw refuse(
      `the branch checked out at '${checkout.path}'. Publishing there would move that branch while its checkout still describes the pre-sync tree, and a custom publish target never refreshes a checkout. Publish to a ref no checkout is on, or drop publishTo to sync the branch itself.`,
    )
  // Null is a valid answer here: the target doesn't exist yet and will be created.
  return current
}
