import type { PlaceStrategy, PreparedPlace, RepoConfig } from '#common/tasks/repo-config.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { claimWorktreeLock } from '../locks/worktree-locks.ts'
import { recordWorktreeInRegistry } from '../locks/worktree-registry.ts'
import { bindFsResource } from '../service/task-bindings.ts'
import { requireTask } from '../service/task-errors.ts'
import { findRepo, type TaskParts } from '../service/task-parts.ts'
import { generateBranchName } from './branch-names.ts'
import type { BegunBranch, PlaceContext, PlaceOptions } from './place-context.ts'
import type { PreparePlace } from './prepare-repo-place.ts'

export type BindContext = PlaceContext & Pick<TaskParts, 'runCreatedWorktreeCommands' | 'track'>

/** Names a new branch. `identifier` is that of the task's first issue or pull request. */
export type NameBranch = (config: RepoConfig, task: TaskRecord, identifier: string | undefined) => string

/** The strategies that may create a worktree. */
const creatingStrategies = new Set<PlaceStrategy>(['new-branch', 'branch', 'pr-branch'])

/** Prepares one place, adds it to the task, and begins the setup commands of a new worktree. */
export async function bindTaskPlace(
  context: BindContext,
  prepare: PreparePlace,
  taskId: string,
  config: RepoConfig,
  options: PlaceOptions,
  provenance: Provenance,
  nameBranch: NameBranch = ({ repoId }, task) => generateBranchName(context.db, task, repoId),
): Promise<PreparedPlace> {
  const { db, events, logger, track } = context
  const { repoId } = config
  const { addedBy = 'user', sessionId = null } = provenance
  const task = requireTask(db, taskId)
  const item = task.links.find(({ link }) => link.kind === 'issue' || link.kind === 'pr')?.link
  const createdBy = addedBy === 'agent' ? 'agent' : 'user'
  const name = nameBranch(config, task, item?.identifier ?? undefined)

  const place = await prepare(context, config, name, [], {
    ...options,
    creator: { createdBy, sessionId },
    pullRequests: task.links.flatMap(({ link }) => (link.kind === 'pr' ? link : [])),
    begun: findBegunBranch(db, taskId, repoId),
  })
  const { worktreeId, worktreePath, newWorktreeSetup: setup } = place
  const folderId = folderIdOfWorktreeId(worktreeId)
  if (folderId !== undefined) {
    bindFsResource(context, taskId, folderId, provenance)
    return place
  }

  const repo = findRepo(db, repoId)
  // One transaction, and so one announcement.
  db.transaction(() => {
    db.addTaskWorktree(taskId, repoId, worktreeId, place.branch, provenance)
    db.removeTaskPlannedPlace(taskId, repoId)
    const isMade = setup && creatingStrategies.has(config.strategy)
    recordWorktreeInRegistry(db, logger, repoId, place, isMade ? createdBy : null, isMade ? sessionId : null)
  })
  track?.('taskResourceAdded', { taskId, kind: 'worktree', addedBy })
  // Beside the agent: a command may be a server that never ends. At once: the next start knows only of those begun.
  if (repo && setup) {
    context
      .runCreatedWorktreeCommands(repo, setup.sourcePath, worktreePath)
      .catch((err: unknown) => logger.warn('the setup commands of a new worktree failed', { worktreePath, err }))
  }
  if (repo && !place.isMainWorktree) {
    await claimWorktreeLock(context, { repoPath: repo.path, worktreePath, worktreeId, taskId })
  }
  events.emit('task-resources-changed', { taskId })
  return place
}

/**
 * The branch that was begun for a place. It is noted in the plan of the place, which is deleted when the task has its
 * worktree.
 */
function findBegunBranch(db: AppDatabase, taskId: string, repoId: string): BegunBranch {
  const [planned] = db.listTaskPlannedPlaces(taskId, repoId)
  const { begunBranch } = planned?.config ?? {}
  return {
    name: typeof begunBranch === 'string' ? begunBranch : undefined,
    note: (name) => planned && db.saveTaskPlannedPlace(taskId, repoId, { ...planned.config, begunBranch: name }),
  }
}
