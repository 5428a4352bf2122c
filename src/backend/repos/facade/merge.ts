/*
 * Collects in the checkout what git would take from the current branch, then has the merge run in
 * a replica. The first round of reads resolves the revision, its full ref name and the branch. The
 * second needs these for the default message and the branch's merge options, which are handed to
 * the merge explicitly.
 */
import type { OperationResult } from '#backend/git/providers/operations/types.ts'
import { workInReplica } from '../checkout/replica.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { runGit } from './run-git.ts'

/** Merges a revision into what is checked out, as the person's settings say. Conflicts stay to be resolved. */
export async function mergeRevision(
  lib: GitLibrary,
  repo: RepositoryHandle,
  revision: string,
  { env }: { env: NodeJS.ProcessEnv | undefined },
): Promise<OperationResult> {
  // An unset option or a detached HEAD makes git exit with an error. Ignored, it reads as an empty
  // string.
  const read = async (args: string[], stdin?: string) =>
    (await runGit(lib, repo.path, args, { errors: 'ignore', stdin })).stdout.trim()
  const [[sha], fullName, branch] = await Promise.all([
    repo.refs.resolveCommits([revision]),
    read(['rev-parse', '--symbolic-full-name', revision, '--']),
    read(['symbolic-ref', '--quiet', '--short', 'HEAD']),
  ])
  // `refs/remotes/origin/topic` gives `remotes` and `origin/topic`. A bare hash has no full name,
  // so it stays a commit under the name that was passed in.
  const [, kind = 'commits', name = revision] = /^refs\/(heads|remotes|tags)\/(.+)/.exec(fullName) ?? []
  const origin = { heads: 'branch', remotes: 'remote-tracking branch', tags: 'tag', commits: 'commit' }[kind]
  // The replica is on no branch, of which git would tell otherwise.
  const [message, flags] = await Promise.all([
    read(['fmt-merge-msg', '--no-log'], `${sha}\t\t${origin} '${name}' of .\n`),
    branch ? read(['config', '--get', `branch.${branch}.mergeOptions`]) : '',
  ])
  const options = { message: message || undefined, flags: flags.split(/\s+/).filter(Boolean) }
  return workInReplica(lib, repo, 'post-merge', (there) => there.operations.merge(revision, options, { env }))
}
