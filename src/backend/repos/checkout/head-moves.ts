import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { tellHook, type CheckoutHook } from './person-programs.ts'
import { workInReplica } from './replica.ts'
import { bringTree } from './tree-moves.ts'

interface HeadMove {
  to: string
  /** As git writes them into the reflog, where `git checkout -` looks. */
  reason: string
  /** The branch to check out. Without it the present one moves. */
  branch?: string
  /** What git runs afterwards; nothing after a reset. */
  hook?: CheckoutHook
}

/**
 * Brings a checkout to another commit. False when that can't be, and nothing has changed: git itself then says why, or puts
 * local changes aside.
 */
export async function moveHead(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { to, reason, branch, hook }: HeadMove,
): Promise<boolean> {
  const [from, { stdout }] = await Promise.all([
    repo.refs.validateReference('HEAD', { force: true }),
    runGit(lib, repo.path, ['symbolic-ref', '--quiet', 'HEAD'], { errors: 'ignore' }),
  ])
  const ref = stdout.trim()
  if (!from) return false
  const change = {
    reason,
    whileOn: ref || from,
    // The branch may get a commit meanwhile, which the files would lack.
    refs: branch !== undefined ? [{ ref: headsPrefix + branch, from: to, to }] : ref ? [{ ref, from, to }] : [],
    head: branch === undefined ? (ref ? undefined : to) : headsPrefix + branch,
    prepare: bringTree(from, to),
  }
  // People go back there after a merge, a pull or a reset; what an earlier one left would lead them elsewhere.
  if (branch === undefined) await runGit(lib, repo.path, ['update-ref', 'ORIG_HEAD', from])
  const outcome = await lib.checkouts.change(repo.path, change).catch(goOnWithout('a change in one step'))
  if (outcome?.is !== 'done') return false
  if (!hook) return true
  await tellHook(async (args) => (await runGit(lib, repo.path, args)).stdout, repo.path, hook, from, to)
  return true
}

/** Moves the branch that is checked out, or what is on none, to a commit. Local changes stay, or git says what is in the way. */
export async function followRevision(
  lib: GitLibrary,
  repo: RepositoryHandle,
  revision: string,
  reason: string,
): Promise<void> {
  const [to] = await repo.refs.resolveCommits([revision])
  if (to && (await moveHead(lib, repo, { to, reason }))) return
  await workInReplica(lib, repo, undefined, (there) => there.operations.reset(to ?? revision, { mode: 'keep' }))
}

/** What a merge does where the branch has no commits of its own. False where the person's settings ask for more than that. */
export async function fastForward(lib: GitLibrary, repo: RepositoryHandle, to: string, how: string): Promise<boolean> {
  const wishes = String.raw`^(merge\.(ff|verifysignatures)|pull\.ff|branch\..*\.mergeoptions)$`
  const [{ stdout }, isPaused, isBehind] = await Promise.all([
    runGit(lib, repo.path, ['config', '--get-regexp', wishes], { errors: 'ignore' }),
    repo.pausedOps.hasPausedOperation(),
    repo.commits.isAncestorOf('HEAD', to),
  ])
  if (stdout || isPaused || !isBehind) return false
  return moveHead(lib, repo, { to, reason: `${how}: Fast-forward`, hook: 'post-merge' })
}

/** Brings a checkout to a revision where nobody watches: it fails rather than put local changes aside. */
export async function catchUpTo(lib: GitLibrary, repo: RepositoryHandle, revision: string): Promise<void> {
  const [to] = await repo.refs.resolveCommits([revision])
  if (to && (await fastForward(lib, repo, to, 'catch up'))) return
  const options = { fastForward: 'only', spareLocalFiles: true } as const
  await workInReplica(lib, repo, 'post-merge', (there) => there.operations.merge(to ?? revision, options))
}
