/*
 * Holds three checks that don't call each other and change nothing. Those of the relationship and
 * of the strategies throw a `TaskRequestRefusal`, while the branch check, which has to await git,
 * returns its sentence and leaves the throwing to the caller.
 */
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { PlaceStrategy } from '#common/tasks/repo-config.ts'
import type { TaskRelation } from '#common/tasks/task-summary.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { TaskRequestRefusal } from '../service/task-errors.ts'

// What refuses an agent's request for a task, before anything is created. Each sentence says what to pass instead.

interface BranchFields {
  branchName?: string
  baseBranch?: string
}

/**
 * Undefined means that the branches are accepted, so a caller that ignores the answer lets a bad
 * request through.
 */
export async function checkPlaceBranchRequest(
  git: Pick<GitService, 'resolveRef'>,
  { id, path }: Pick<RepoRecord, 'id' | 'path'>,
  { branchName, baseBranch }: BranchFields,
): Promise<string | undefined> {
  if (branchName !== undefined && !isValidRefName(branchName)) {
    return `${branchName} is not a valid branch name for repo:${id}. Pick another branchName.`
  }
  // The syntax is tested before `resolveRef`, so a malformed name never gets to git. It is refused
  // with the same sentence as a branch that doesn't exist.
  if (baseBranch === undefined || (isValidRefName(baseBranch) && (await git.resolveRef(path, baseBranch))))
    return undefined
  return `repo:${id} has no branch ${baseBranch} to start from. Pick an existing baseBranch, or leave it out for the default branch.`
}

export function checkTaskRelationRequest(
  db: Pick<AppDatabase, 'taskRelationships'>,
  relationship: { creatorTaskId: string; newTaskIs?: TaskRelation['relation'] } | undefined,
): void {
  // A missing relationship ends here too, as do relations that don't form a parent chain.
  if (relationship?.newTaskIs !== 'parent-of' && relationship?.newTaskIs !== 'subtask-of') return
  const { ancestors, reachedCap } = db.taskRelationships.parentChain(relationship.creatorTaskId, 'subtask')
  // The new task would become the parent of the creator's task, so a single ancestor is enough to
  // refuse it.
  if (relationship.newTaskIs === 'parent-of' && ancestors.length > 0) {
    throw new TaskRequestRefusal(
      'This task already has a parent task, and a task can be a sub-task of only one other, so the new task cannot be its parent. Create it with another relationship or none.',
    )
  }
  // The new task would lie one level below the creator's, so a chain already at the cap has no
  // room for it.
  if (relationship.newTaskIs === 'subtask-of' && reachedCap) {
    throw new TaskRequestRefusal(
      'This task is already 32 sub-task levels deep, the most Orvane allows, so the new task cannot be its sub-task. Create it with another relationship or none.',
    )
  }
}

export function checkPlaceStrategyRequest(
  places: readonly (BranchFields & { strategy: PlaceStrategy; repoId: string })[],
  folderLabel: (id: string) => string,
): void {
  for (const { strategy, repoId, branchName, baseBranch } of places) {
    // Empty names drop out here. With only `baseBranch` given, `fields` is "baseBranch"; with both
    // it is "branchName and baseBranch", and the count picks "is" or "are" below.
    const given = [branchName && 'branchName', baseBranch && 'baseBranch'].filter(Boolean)
    const fields = given.join(' and ')
    // A `new-branch` place passes both tests, since its branch fields are allowed.
    if (strategy === 'direct' && fields) {
      throw new TaskRequestRefusal(
        `${folderLabel(repoId)} is a folder, which has no branch or working copy. Drop ${fields} for it.`,
      )
    }
    if (strategy === 'main' && fields) {
      throw new TaskRequestRefusal(
        `${fields} ${given.length > 1 ? 'are' : 'is'} only for a place with a worktree or branch of its own, but repo:${repoId} runs on the current branch. Drop ${fields}, or give it a worktree or branch of its own.`,
      )
    }
  }
}
