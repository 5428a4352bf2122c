/*
 * Merges and rebases a branch, and reports, continues or aborts an operation that was left paused.
 * A merge tries a fast-forward before it makes a real merge, while a rebase is prepared first and
 * then run in a replica. Continuing reads the paused state and lets its type and its commands
 * decide where git runs: on the checkout with an index of its own, in a replica, or in both by
 * turns. Merge, rebase and continue go through the signing guard and answer in one shape, either
 * not conflicted or conflicted with the files.
 */
import { realpath } from 'node:fs/promises'
import type {
  CommitOptions,
  ConflictedFile,
  ConflictMarkerCheck,
  OperationOutcome,
  OperationStatus,
} from '#common/git/status.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { PausedOperationContinueError } from '#backend/git/errors/paused-operation-errors.ts'
import type { OperationResult } from '#backend/git/providers/operations/types.ts'
import type { ContinueOptions } from '#backend/git/providers/paused-operations/types.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import { fastForward } from '../checkout/head-moves.ts'
import type { OwnIndex } from '../checkout/own-index.ts'
import { workInReplica } from '../checkout/replica.ts'
import { branchRevision } from '../facade/branch-revision.ts'
import { mergeRevision } from '../facade/merge.ts'
import { prepareRebase } from '../facade/prepare-rebase.ts'
import { toConflictedFile } from '../facade/records.ts'
import { refusePaused } from '../facade/refuse-paused.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { resolveWorktreeFilePath } from '../files/worktree-paths.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitCaller } from '../signing/signing-guard.ts'
import { abortOperation } from './operation-abort.ts'
import type { GitServiceParts } from './parts.ts'
import { continueWithCommands } from './rebase-commands.ts'
import { announceUnreviewed, assertReviewed } from './reviewed-commit.ts'

const maxCheckedFileBytes = 32 * 1024 * 1024
/** Not the line of equals signs between them, which also underlines headings. */
const conflictMarker = /^(?:<{7,}|>{7,})(?: |\r?$)/m

const toOutcome = (result: OperationResult): OperationOutcome =>
  result.conflicted ? { conflicted: true, files: result.conflicts.map(toConflictedFile) } : { conflicted: false }

/**
 * A path that can't be resolved rejects, and so fails the whole `conflictMarkers` call. Only a
 * failed read becomes `unreadable`.
 */
async function checkMarkers(root: string, path: string): Promise<ConflictMarkerCheck['state']> {
  const { target, stats } = await resolveWorktreeFilePath(root, path, 'read')
  // A file that was deleted to settle its conflict has no markers left, and counts as clean.
  if (!stats?.isFile()) return 'clean'
  // Latin-1 gives each byte one character, so content in any encoding decodes without an error.
  // `<<<<<<< HEAD` matches, and so does a bare `>>>>>>>` before a CRLF, but `<<<<<<<HEAD` doesn't.
  return readOutsideFile(target, { maxBytes: maxCheckedFileBytes }).then(
    (content) => (conflictMarker.test(content.toString('latin1')) ? 'markers' : 'clean'),
    () => 'unreadable',
  )
}

/**
 * Where the conflicts of a picked or reverted commit are resolved as the branch has it, nothing is left of the commit. A
 * rebase leaves such a one out by itself.
 */
async function continueSkippingEmpty(repo: RepositoryHandle, options: ContinueOptions): Promise<void> {
  try {
    await repo.pausedOps.continuePausedOperation(options)
  } catch (err) {
    const isEmpty =
      PausedOperationContinueError.is(err, 'emptyCommit') && /^(?:cherry-pick|revert)$/.test(err.details.operation.type)
    // Status is read only for an empty pick or revert. Tracked changes that are still there might
    // be lost by a skip, so the error goes to the caller instead.
    if (!isEmpty || (await repo.status.readStatus({ untracked: 'no', branch: false })).files.length > 0) throw err
    // The next commit in a sequence may come out empty too. With two such in a row, this calls
    // itself twice, each time leaving out one commit.
    await continueSkippingEmpty(repo, { ...options, skip: true })
  }
}

/** Merging, rebasing, and the operation that either leaves paused. */
export function createMergeOperations({
  lib,
  events,
  signing,
  credentials,
}: Pick<GitServiceParts, 'lib' | 'events' | 'signing' | 'credentials'>) {
  // A function, so that each operation asks for the credentials anew.
  const running = async () => ({ env: await credentials.gitCredentialEnvironment() })

  return {
    merge: repositoryOperation(lib, (repo, branch: string, caller: GitCaller) =>
      signing.withSigningGuard(repo, 'merge', caller, async (): Promise<OperationOutcome> => {
        const revision = await branchRevision(repo, branch)
        const [tip] = await repo.refs.resolveCommits([revision])
        // Without a resolved tip, or where the fast-forward doesn't happen, the real merge below
        // decides the outcome.
        if (tip && (await fastForward(lib, repo, tip, `merge ${branch}`))) return { conflicted: false }
        return toOutcome(await mergeRevision(lib, repo, revision, await running()))
      }),
    ),

    rebase: repositoryOperation(lib, (repo, upstream: string, caller: GitCaller) =>
      signing.withSigningGuard(repo, 'rebase', caller, async () => {
        await refusePaused(repo)
        const revision = await branchRevision(repo, upstream)
        const { env } = await running()
        // `pull` passes false for `mayHaveLanded`.
        const { begin } = await prepareRebase(repo, revision, { env, mayHaveLanded: true })
        const rebase = (there: RepositoryHandle) => begin(there, {}, { env })
        return toOutcome(await workInReplica(lib, repo, 'post-checkout', rebase))
      }),
    ),

    getOperationStatus: repositoryOperation(lib, async (repo): Promise<OperationStatus | null> => {
      const operation = await repo.pausedOps.getPausedOperationStatus()
      if (!operation) return null
      const { type, incoming, onto, commit, steps } = operation
      return { type, incoming: shortRefName(incoming.name), onto, commit, steps }
    }),

    abortOperation: repositoryOperation(lib, (repo) => abortOperation(lib, repo)),

    continueOperation: repositoryOperation(
      lib,
      async (repo, options: Pick<CommitOptions, 'expected'>, caller: GitCaller): Promise<OperationOutcome> => {
        const operation = await repo.pausedOps.getPausedOperationStatus({ force: true })
        // Nothing paused is no error: the answer is the same as after a clean finish.
        if (!operation) return { conflicted: false }
        const resume = async () => {
          const { env } = await running()
          // Also with no file left in conflict: git stops even when it has replayed a recorded resolution.
          const goOn = async (where: RepositoryHandle, index?: OwnIndex) => {
            // Without an index, the spreads add nothing. With one, its variables win over those of
            // the credentials.
            const run = { ...index, env: { ...env, ...index?.env } }
            return continueSkippingEmpty(where, run).then(
              () => false,
              (err: unknown) => {
                if (!PausedOperationContinueError.is(err, 'conflicts')) throw err
                return true
              },
            )
          }
          // The check runs where git is about to go on, and only before the first round. Later
          // rounds of a rebase with commands use `goOn` directly.
          const begin: typeof goOn = async (where, index) => {
            await assertReviewed(where, options)
            return goOn(where, index)
          }
          // A merge is only committed, and its hooks may take as long as those of any commit.
          if (operation.type === 'merge')
            return lib.checkouts.withOwnIndex(repo.path, (index) => begin(repo, index), { isLong: true })
          // For the steps pick, exec, pick, `begin` runs the first in a replica, then `goOn` runs
          // the exec in the checkout and the last pick in a replica again.
          return operation.hasCommands
            ? continueWithCommands(lib, repo, { first: begin, next: goOn })
            : workInReplica(lib, repo, 'post-checkout', begin)
        }
        const stopped = await signing.withSigningGuard(repo, 'continue', caller, resume).catch((err: unknown) => {
          announceUnreviewed(events, repo.path, err)
          throw err
        })
        // Also after a success: the changes that a rebase had put aside may conflict.
        const conflicts = await repo.status.getConflictingFiles()
        // Either sign is enough: a run that ended without a stop still counts as conflicted if one
        // file is listed, and a stop with none listed gives an empty `files`.
        return toOutcome({ conflicted: stopped || conflicts.length > 0, conflicts })
      },
    ),

    getConflictingFiles: repositoryOperation(lib, async (repo): Promise<ConflictedFile[]> =>
      (await repo.status.getConflictingFiles()).map(toConflictedFile),
    ),

    conflictMarkers: repositoryOperation(lib, async (repo, paths: readonly string[]) => {
      const root = await realpath(repo.path)
      const checks: ConflictMarkerCheck[] = []
      // One after another, so that no more than one file's content is read at a time, and the
      // answers keep the order of `paths`.
      for (const path of paths) checks.push({ path, state: await checkMarkers(root, path) })
      return checks
    }),
  }
}
