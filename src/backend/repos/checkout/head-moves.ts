import { headsPrefix } from '#backend/git/records/ref-names.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { bringTree } from './tree-moves.ts'

interface HeadMove {
  to: string
  /** As git writes them into the reflog, where `git checkout -` looks. */
  reason: string
  /** The branch to check out. Without it the present one moves. */
  branch?: string
  /** What git runs afterwards; nothing after a reset. */
  hook?: 'post-checkout' | 'post-merge'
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
  const from = await repo.refs.validateReference('HEAD', { force: true })
  const { stdout } = await runGit(lib, repo.path, ['symbolic-ref', '--quiet', 'HEAD'], { errors: 'ignore' })
  const ref = stdout.trim() || null
  // An older git can't run a hook that it would have run itself.
  if (!from || !(await lib.provider.git.supports('git:hook:run'))) return false
  const change = {
    reason,
    whileOn: ref,
    // The branch may get a commit meanwhile, which the files would lack.
    refs: branch !== undefined ? [{ ref: headsPrefix + branch, from: to, to }] : ref ? [{ ref, from, to }] : [],
    head: branch === undefined ? (ref ? undefined : to) : headsPrefix + branch,
    prepare: bringTree(from, to),
  }
  const outcome = await lib.checkouts.change(repo.path, change).catch(goOnWithout('a change in one step'))
  if (outcome?.is !== 'done') return false
  if (!hook) return true
  const args = hook === 'post-merge' ? ['0'] : [from, to, '1']
  await runGit(lib, repo.path, ['hook', 'run', '--ignore-missing', hook, '--', ...args], { errors: 'ignore' })
  return true
}

/** What a merge does where the branch has no commits of its own. False where the person's settings ask for more than that. */
export async function fastForward(lib: GitLibrary, repo: RepositoryHandle, to: string, how: string): Promise<boolean> {
  const wishes = String.raw`^(merge\.(ff|verifysignatures)|pull\.ff|branch\..*\.mergeoptions)$`
  const { stdout } = await runGit(lib, repo.path, ['config', '--get-regexp', wishes], { errors: 'ignore' })
  if (stdout || (await repo.pausedOps.hasPausedOperation())) return false
  if (!(await repo.commits.isAncestorOf('HEAD', to))) return false
  return moveHead(lib, repo, { to, reason: `${how}: Fast-forward`, hook: 'post-merge' })
}
