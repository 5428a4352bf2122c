/*
 * Switches a checkout to a branch in one of two ways, after refusing while an operation is paused
 * or while HEAD has commits that no ref names. It first tries to move HEAD to the branch's commit,
 * and otherwise runs a checkout through `workInReplica`.
 */
import { unlessMissingRevision } from '#backend/git/providers/failed-reads.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { moveHead } from '../checkout/head-moves.ts'
import { workInReplica } from '../checkout/replica.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { refusePaused } from './refuse-paused.ts'
import { runGit } from './run-git.ts'

/** Checks a branch out, unless that would leave commits behind that nothing else names. */
export async function switchBranch(lib: GitLibrary, repo: RepositoryHandle, name: string): Promise<void> {
  await refusePaused(repo)
  // Prints one commit that HEAD reaches but no branch, tag or remote ref does; any output is
  // enough to refuse. On a branch it prints nothing.
  const onlyHere = ['rev-list', '-n1', 'HEAD', '--not', '--branches', '--tags', '--remotes', '--']
  const [unnamed, [tip], worktrees, current] = await Promise.all([
    unlessMissingRevision(runGit(lib, repo.path, onlyHere)),
    repo.refs.resolveCommits([headsPrefix + name]),
    repo.worktrees.listWorktreesNow(),
    runGit(lib, repo.path, ['rev-parse', '--abbrev-ref', 'HEAD'], { errors: 'ignore' }),
  ])
  if (unnamed?.stdout)
    throw commandFailed(`${repo.path} has commits that are on no branch. Create a branch for them first.`)
  // Without a local branch of that name, or with a worktree that has it checked out, only the
  // checkout below decides.
  if (tip && !worktrees.some(({ branchName }) => branchName === name)) {
    const reason = `checkout: moving from ${current.stdout.trim()} to ${name}`
    if (await moveHead(lib, repo, { to: tip, branch: name, reason, hook: 'post-checkout' })) return
  }
  await workInReplica(lib, repo, 'post-checkout', (there) => there.operations.checkout(name))
}
