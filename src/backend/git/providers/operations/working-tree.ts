import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { CheckoutError, ResetError } from '#backend/git/errors/working-tree-errors.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import { startPointMayTrack } from '#backend/git/process/classify.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { pathspecBatches, pathspecInput, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SubProviderContext } from '../context.ts'
import { announceHeadChanged, announceIndexChanged } from './announcements.ts'
import type { OperationsGitSubProvider, WriteRunOptions } from './types.ts'

type WorkingTreeOperations = Pick<OperationsGitSubProvider, 'checkout' | 'restore' | 'reset'>

function checkoutFailure(err: unknown, ref: string | undefined, repoPath: string, args: string[]): unknown {
  if (!(err instanceof GitError)) return err
  return new CheckoutError(
    { reason: findFailureReason('checkout', err) ?? 'other', ref, gitCommand: { repoPath, args } },
    err,
  )
}

/** Git answers with the status of the person's `post-checkout` hook, which runs last and undoes nothing. */
const onlyHookFailed = (err: unknown): boolean =>
  err instanceof GitError && typeof err.exitCode === 'number' && !/^(?:error|fatal): /m.test(err.stderr ?? '')

export function createWorkingTreeOperations(context: SubProviderContext): WorkingTreeOperations {
  const { git, indexRefresher, provider } = context

  /** Runs the command lines in order, as one write of the index. */
  const write = (repoPath: string, lines: string[][], run: WriteRunOptions | undefined) =>
    indexRefresher.refreshAfter(repoPath, async () => {
      for (const args of lines) {
        await git.run({ ...run, cwd: repoPath }, ...args).catch((err: unknown) => {
          if (args[0] !== 'checkout' || !onlyHookFailed(err)) throw err
        })
      }
    })

  const inBatches = (args: string[], paths: readonly string[]) =>
    pathspecBatches(paths, args).map((batch) => [...args, ...batch])

  return {
    async checkout(repoPath, ref, { createBranch, noTracking } = {}, run) {
      // A lone dash is the branch before.
      refuseOptionLike(ref === '-' ? undefined : ref, createBranch)
      git.assertPathTrusted(repoPath)
      const args = [
        'checkout',
        // An ignored file, such as one with local settings, would give way to a tracked one without a word.
        '--no-overwrite-ignore',
        ...(createBranch ? ['-b', createBranch, ...(noTracking ? ['--no-track'] : [])] : []),
        ref,
        '--',
      ]
      try {
        await write(repoPath, [args], run)
        if (createBranch) await provider.branches.forgetDeletedBranch(repoPath, createBranch)
      } catch (err) {
        throw checkoutFailure(err, ref, repoPath, args)
      } finally {
        announceHeadChanged(context, repoPath, createBranch ? { branch: `refs/heads/${createBranch}` } : undefined, {
          // A name that only a remote has makes git create a tracking branch unasked.
          configChanged: !(createBranch && noTracking) && startPointMayTrack(ref),
          worktreeMoved: true,
        })
      }
    },

    async restore(repoPath, given, { side, ref } = {}, run) {
      const paths = [given].flat().map((path) => getRelativePath(path, repoPath))
      if (paths.length === 0) return
      refuseOptionLike(ref)
      git.assertPathTrusted(repoPath)
      // Else git does not know a file outside of a sparse checkout once it is gone from the disk.
      const args = ['checkout', '--ignore-skip-worktree-bits', ...(side ? [`--${side}`] : ref ? [ref] : [])]
      const input = (await git.supports('git:pathspec-from-file')) && pathspecInput(paths)
      try {
        if (input) await write(repoPath, [[...args, ...input.args]], { stdin: input.stdin, ...run })
        else await write(repoPath, inBatches([...args, '--'], paths), run)
      } catch (err) {
        throw checkoutFailure(err, side ?? ref, repoPath, [...args, '--', ...paths])
      } finally {
        announceIndexChanged(context, repoPath)
      }
    },

    async reset(repoPath, rev, { mode = 'mixed' } = {}, run) {
      refuseOptionLike(rev)
      const args = ['reset', '--quiet', `--${mode}`, rev, '--']
      try {
        await write(repoPath, [args], { notify: 'infer', ...run })
      } catch (err) {
        if (!(err instanceof GitError)) throw err
        throw new ResetError(
          { reason: findFailureReason('reset', err) ?? 'other', gitCommand: { repoPath, args } },
          err,
        )
      }
    },
  }
}
