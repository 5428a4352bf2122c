import { rejectOnAbort, throwIfCancelled } from '#common/async/cancellation.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { CommitOptions, LastCommit } from '#common/git/status.ts'
import { CommitError } from '#backend/git/errors/commit-errors.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { unlessMissingRevision } from '#backend/git/providers/failed-reads.ts'
import type { OwnIndex } from '../checkout/own-index.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitCaller } from '../signing/signing-guard.ts'
import type { GitServiceParts } from './parts.ts'
import { announceUnreviewed, assertReviewed } from './reviewed-commit.ts'

const headOf = (repo: RepositoryHandle) => repo.refs.validateReference('HEAD', { force: true })

/** Not a hook's refusal, for which git has no word of its own. */
const isGitsOwn = (err: unknown): boolean =>
  err instanceof CommitError &&
  err.original instanceof GitError &&
  (err.original.exitCode !== 1 || err.details.reason !== 'other')

/** Whether the commit was made all the same, as when it is cancelled in a hook that runs after it. */
async function wasMade(
  lib: GitServiceParts['lib'],
  repo: RepositoryHandle,
  message: string,
  { before, amend }: { before: string | undefined; amend: boolean },
): Promise<boolean> {
  if ((await headOf(repo)) === before) return false
  const { stdout } = await runGit(lib, repo.path, ['log', '-1', '--format=%P%n%B'])
  const [parents = '', subject = ''] = stdout.split('\n')
  const expected = before && amend ? `${before}^` : before
  const parent = expected && (await repo.refs.validateReference(expected, { force: true }))
  // A hook may have put a word before it. An agent's own commit has another one.
  return parents.split(' ')[0] === (parent ?? '') && subject.includes(message.trim().split('\n', 1)[0]!.trim())
}

export function createCommitOperations({
  lib,
  events,
  signing,
  credentials,
}: Pick<GitServiceParts, 'lib' | 'events' | 'signing' | 'credentials'>) {
  const queue = createKeyedQueue()
  /** What cancels the commits of each repository that wait or run. */
  const cancellations = new Map<string, Set<AbortController>>()

  const commitInTurn = repositoryOperation(
    lib,
    async (repo, message: string, options: CommitOptions, caller: GitCaller, signal: AbortSignal) => {
      const commitIndex = async (index: OwnIndex, given: NodeJS.ProcessEnv) => {
        await assertReviewed(repo, options)
        const { amend = false } = options
        const before = await headOf(repo)
        try {
          const run = { ...index, env: { ...given, ...index.env }, cancellation: signal }
          await repo.operations.commit(message, { amend }, run)
        } catch (err) {
          if (await wasMade(lib, repo, message, { before, amend })) return
          // Git names the branch that it could not move. Some agents remove a lock that they meet, and commit what is staged.
          if (isGitsOwn(err) && (await headOf(repo)) !== before)
            throw new GitCommandError(
              'INDEX_CHANGED',
              'Somebody else committed there meanwhile. Look at what is staged, then try again.',
              { cause: err },
            )
          throw err
        }
      }
      // With its hooks a commit may take minutes. What an agent stages meanwhile must not get into it.
      const commit = async () => {
        const env = await credentials.gitCredentialEnvironment()
        await lib.checkouts.withOwnIndex(repo.path, (index) => commitIndex(index, env), { isLong: true })
      }
      const started = Promise.withResolvers<void>()
      const done = queue.run(repo.path, async () => {
        throwIfCancelled(signal)
        started.resolve()
        await signing.withSigningGuard(repo, 'commit', caller, commit, signal)
      })
      // One that waits ends at once; one that runs, only when git has let go of the index.
      await Promise.all([rejectOnAbort(started.promise, signal), done])
    },
  )

  return {
    async commit(
      repoPath: string,
      message: string,
      options: CommitOptions | undefined,
      caller: GitCaller,
    ): Promise<void> {
      const key = normalizePath(repoPath)
      const handle = new AbortController()
      const handles = cancellations.getOrInsert(key, new Set()).add(handle)
      try {
        await commitInTurn(repoPath, message, options ?? {}, caller, handle.signal)
      } catch (err) {
        if (handle.signal.aborted) throw new GitCommandError('CANCELLED', 'The commit was cancelled')
        announceUnreviewed(events, key, err)
        throw err
      } finally {
        handles.delete(handle)
        if (handles.size === 0) cancellations.delete(key)
      }
    },

    cancelCommit: repositoryOperation(lib, async ({ path }) => {
      for (const handle of cancellations.get(path) ?? []) handle.abort()
    }),

    provideGpgPassphrase: signing.provideGpgPassphrase,

    getLastCommit: repositoryOperation(lib, async (repo): Promise<LastCommit | null> => {
      const [commit] = (await repo.commits.getLog('HEAD', { limit: 1 })).commits.values()
      if (!commit) return null
      const { sha, message = '', author, committedDate } = commit
      return {
        sha,
        summary: message.split('\n', 1)[0]!,
        message,
        author: author.name,
        committedAt: committedDate.toISOString(),
      }
    }),

    /** Whatever branch it went to: an agent's plain push sets no upstream. */
    isHeadPushed: repositoryOperation(lib, async (repo): Promise<boolean> => {
      const unpushed = ['rev-list', '-n1', 'HEAD', '--not', '--remotes', '--']
      // Before the first commit, there is none to be pushed.
      return (await unlessMissingRevision(runGit(lib, repo.path, unpushed)))?.stdout === ''
    }),
  }
}
