/*
 * Shapes a task's worktrees, folders and planned worktrees into plain rows with typed ids and
 * display names. Names come from the given repository names first, with a fallback for a
 * repository that is not among them.
 */
import type { TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { PlannedPlace } from '#backend/storage/tables/planned-places.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { plannedPlaceName, worktreePlaceName, type RepoNames } from '../creation/place-names.ts'

/** The tool to which messages send an agent that looks for a worktree. */
export const placeListing = 'task_get'

export function toWorktreeRow(worktree: WorktreeResource, repoNames: RepoNames) {
  const { worktreeId, repo, branch, base, mergeTarget, path, isMain, goneAt } = worktree
  // The name kept with the worktree serves only when the repository is not in `repoNames`.
  const repoName = repoNames.get(repo.id) ?? repo.name
  return {
    id: typedId('worktree', worktreeId),
    name: worktreePlaceName(repoName, branch),
    repoId: typedId('repo', repo.id),
    repoName,
    branch,
    base,
    mergeTarget: mergeTarget ?? base,
    path,
    isMain,
    gone: goneAt !== null,
  }
}

/** The rows of the worktrees and folders among a task's resources, followed by the worktrees that it plans. */
export function toPlaceRows(
  records: readonly TaskResourceRecord[],
  planned: readonly PlannedPlace[],
  repoNames: RepoNames,
): object[] {
  // Records of other kinds give an empty array, which `flatMap` drops, and the rest keep their
  // order.
  const present = records.flatMap((record): object[] => {
    if (record.kind === 'worktree') return [toWorktreeRow(record, repoNames)]
    if (record.kind !== 'folder') return []
    const { resourceId, name, kind, path, onDisk, bindingState } = record
    const setAside = bindingState === 'archived' && { archived: true }
    return [{ id: typedId('folder', resourceId), name, kind, path, gone: !onDisk, ...setAside }]
  })
  // A planned row carries the id of its repository, so two plans for one repository share an id
  // and differ by branch. Without a branch name, `branch` is null.
  const toCome = planned.map(({ repoId, config: { branchName: branch = null }, lastError }) => ({
    id: typedId('repo', repoId),
    name: plannedPlaceName(repoNames.get(repoId) ?? repoId, branch),
    planned: true,
    branch,
    ...(lastError && { error: lastError }),
  }))
  return [...present, ...toCome]
}
