/*
 * Puts the main worktree of a repository on another branch, either an existing one or a new one,
 * instead of creating a worktree. Both ways hold the repository's worktree lock from reading the
 * branches until the place is returned, so the facts they decide on are read under the same lock
 * as the switch. Before a switch they refuse if an agent is busy there, then fetch where that
 * applies, create the branch if needed and check it out.
 */
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { isBusy } from '#common/session/state.ts'
import type { PreparedPlace, RepoConfig, RepoConfigOf } from '#common/tasks/repo-config.ts'
import { repoHasNoCommits } from '#backend/repos/errors/reason-mappings.ts'
import { toPlace } from '../locks/worktree-registry.ts'
import { TaskRequestRefusal } from '../service/task-errors.ts'
import { withRepoWorktreeLock } from '../service/task-parts.ts'
import {
  branchIsGone,
  ensureBranchStillExists,
  fetchBranchForSwitch,
  fetchRemoteBranch,
  readDefaultBase,
  resolveRequestedBranch,
  takenBranchNames,
} from './base-branches.ts'
import { uniqueBranchName } from './branch-names.ts'
import { findMainWorktree, placeRefusal, type PlaceContext, type PlaceOptions, type Prepared } from './place-context.ts'

/** Whether an agent in the worktree is in the middle of a turn, or about to begin one. */
export const isAgentAtWork = ({ agent }: PlaceContext, { id, path }: WorktreeEntry): boolean =>
  agent.getLiveSessionsForWorktree(id, path).some(({ state }) => state === 'spawning' || isBusy(state))

/** Refuses to switch a worktree while an agent works in it, because the agent would go on writing on another branch. */
export function refuseWhileAgentWorks(context: PlaceContext, worktree: WorktreeEntry): void {
  if (!isAgentAtWork(context, worktree)) return
  throw placeRefusal(
    'worktree_busy',
    `An agent is working in ${worktree.path}, so its branch cannot be changed. Wait for it, or start the task in a worktree of its own.`,
  )
}

/** Switches to a branch. One that was created for this is deleted when the switch fails. */
async function switchTo({ git, events }: PlaceContext, { repoPath }: RepoConfig, branch: string, isNew: boolean) {
  try {
    await git.branchSwitch(repoPath, branch)
  } catch (err) {
    // A failed deletion is ignored, so that the caller gets the reason why the switch failed.
    if (isNew) await git.branchDelete(repoPath, branch, { force: true }).catch(() => {})
    throw err
  }
  events.emit('git-changed', { repoPath, scopes: ['all'] })
}

/**
 * The entry of the main worktree was read before the switch, so its branch and head are replaced
 * here. Call this only after switching, or HEAD is still that of the previous branch.
 */
const placeOn = async (
  { git }: PlaceContext,
  main: WorktreeEntry,
  branch: string,
  base: string | null,
): Promise<PreparedPlace> => ({ ...toPlace(main, base), branch, head: await git.resolveRef(main.path, 'HEAD') })

export async function prepareBranchInPlace(
  context: PlaceContext,
  config: RepoConfigOf<'branch-in-place'>,
  { fetchIntent }: PlaceOptions,
): Promise<Prepared> {
  const { git, logger } = context
  const { repoPath, branch } = config
  if (!branch) throw new TaskRequestRefusal('branch-in-place requires a branch')
  return withRepoWorktreeLock(context, repoPath, async () => {
    const [main, branches] = await Promise.all([findMainWorktree(context, config), git.branchList(repoPath)])
    const { target, createFrom, hasRemote } = resolveRequestedBranch(branches, branch)
    let fetched: Prepared['fetched'] = 'skipped'
    // When the main worktree is already on the branch, nothing is fetched or switched, and a busy
    // agent is no obstacle.
    if (createFrom || main.branch !== target) {
      refuseWhileAgentWorks(context, main)
      // With only `origin/fix` listed, a request for `fix` gives the target `fix` and `createFrom`
      // `origin/fix`. The fetch must come before the creation, which starts at that remote ref.
      if (createFrom) fetched = (await fetchRemoteBranch(context, config, branches, createFrom, fetchIntent)) ?? fetched
      else if (hasRemote) fetched = await fetchBranchForSwitch(context, config, target, fetchIntent)
      try {
        if (createFrom) await git.branchCreate(repoPath, target, createFrom)
        // Git would take a tag or a file of that name in place of a branch that is gone.
        else if (!(await git.resolveRef(repoPath, `refs/heads/${target}`))) throw branchIsGone(context, config, branch)
        await switchTo(context, config, target, createFrom !== undefined)
      } catch (err) {
        // This throws a refusal of its own if the branch is gone. If it returns, the first error
        // still holds.
        await ensureBranchStillExists(context, config, branch, err)
        throw err
      }
    }
    // The switch is already done here, so an unreadable default branch only leaves the place
    // without a base.
    const base = await readDefaultBase(context, repoPath).catch(() => {
      logger.warn('failed to resolve base for branch-in-place switch', { branch: target })
    })
    return { place: await placeOn(context, main, target, base && base !== target ? base : null), fetched }
  })
}

export function prepareNewBranchInPlace(
  context: PlaceContext,
  config: RepoConfigOf<'new-branch-in-place'>,
  generatedName: string,
  { fetchIntent }: PlaceOptions,
): Promise<Prepared> {
  const { git } = context
  const { repoPath } = config
  const baseBranch = config.baseBranch || undefined
  return withRepoWorktreeLock(context, repoPath, async () => {
    const main = await findMainWorktree(context, config)
    refuseWhileAgentWorks(context, main)
    const branches = await git.branchList(repoPath)
    // A chosen name is also changed when it is taken: with `origin/fix` listed, `fix` becomes
    // `fix-2`.
    const name = uniqueBranchName(config.branchName || generatedName, takenBranchNames(branches))
    const base = baseBranch ?? main.branch
    // The result of this fetch is not passed on: the place is reported as `skipped` either way.
    if (baseBranch && !config.baseRefOverride)
      await fetchRemoteBranch(context, config, branches, baseBranch, fetchIntent)
    // Without a base branch, git starts at the current head. If HEAD resolves to nothing, the
    // failure is reported as a repository without commits.
    await git.branchCreate(repoPath, name, baseBranch, { noTrack: true }).catch(async (err: unknown) => {
      throw (await git.resolveRef(repoPath, 'HEAD')) ? err : repoHasNoCommits()
    })
    await switchTo(context, config, name, true)
    if (base) await git.storeBranchBase(repoPath, name, base)
    return { place: await placeOn(context, main, name, base), fetched: 'skipped' }
  })
}
