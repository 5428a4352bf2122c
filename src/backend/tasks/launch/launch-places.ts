import type { RepoUntrustedData } from '#common/git/error-codes.ts'
import { recordOf } from '#common/json/read.ts'
import { CodedError, isCodedError } from '#common/server/coded-error.ts'
import type { LaunchedPlace, PlaceError } from '#common/tasks/launch.ts'
import type { BaseFetchOutcome, RepoConfig } from '#common/tasks/repo-config.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { repoUntrusted } from '#backend/repos/errors/git-command-error.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { PlannedPlaceConfig } from '#backend/storage/tables/planned-places.ts'
import type { Provenance } from '#backend/storage/tables/task-worktrees.ts'
import { bindTaskPlace, type BindContext, type NameBranch } from '../places/bind-task-place.ts'
import { generateBranchName } from '../places/branch-names.ts'
import { placeRefusal, type PlaceOptions } from '../places/place-context.ts'
import { prepareRepoPlace, type PreparePlace } from '../places/prepare-repo-place.ts'
import { findRepo } from '../service/task-parts.ts'

/** None of a launch's places could be prepared. */
export class WorktreeCreateAggregateError extends CodedError {
  override name = 'WorktreeCreateAggregateError'
  /** Groups crash reports about the same failure. */
  readonly fingerprint: string[]

  constructor(message: string, kinds: readonly string[], failures: readonly PlaceError[]) {
    const [kind = 'unknown'] = kinds.length === 1 ? kinds : []
    const named = failures.flatMap(({ data }) => (recordOf(data) as RepoUntrustedData | undefined)?.locations ?? [])
    const locations = [...new Map(named.map((location) => [`${location.kind}:${location.id}`, location])).values()]
    super(kind === 'unknown' ? 'worktree_create_failed' : kind, message, {
      kind: 'conflict',
      data: kind === 'REPO_UNTRUSTED' ? { locations } : undefined,
    })
    this.fingerprint = ['worktree-create-aggregate', ...kinds]
  }
}

export interface LaunchedPlaces {
  /** The prepared worktrees; like the folders, in the order in which they were requested. */
  worktrees: LaunchedPlace[]
  errors: PlaceError[]
  /** One outcome for every place, also for those that failed. */
  outcomes: BaseFetchOutcome[]
}

/** Prepares all places at once. When one fails, the others are kept. */
export async function prepareLaunchPlaces(
  context: BindContext,
  taskId: string,
  configs: readonly RepoConfig[],
  options: PlaceOptions,
  provenance: Provenance,
): Promise<LaunchedPlaces> {
  const { db, logger } = context
  const outcomes = configs.map(({ repoId }): BaseFetchOutcome => ({ repoId, kind: 'skipped' }))
  const nameBranch: NameBranch = ({ repoId }, task, identifier) => generateBranchName(db, task, repoId, identifier)

  const settled = await Promise.allSettled(
    configs.map((config, index) => {
      const prepare: PreparePlace = async (place, asked, name, own, placeOptions) => {
        if (asked.strategy === 'direct') checkFolder(db, asked.repoId)
        const prepared = await prepareRepoPlace(place, asked, name, own, placeOptions)
        outcomes[index] = own[0]!
        return prepared
      }
      return bindTaskPlace(context, prepare, taskId, config, options, provenance, nameBranch)
    }),
  )

  const result: LaunchedPlaces = { worktrees: [], errors: [], outcomes }
  for (const [index, outcome] of settled.entries()) {
    const { repoId, strategy } = configs[index]!
    if (outcome.status === 'fulfilled') {
      const { newWorktreeSetup: _setup, ...place } = outcome.value
      result.worktrees.push({ repoId, ...place })
      if (strategy === 'direct') db.recordFsResourceUse(repoId)
      else db.recordRepoUse(repoId, new Date().toISOString())
      continue
    }
    const err: unknown = outcome.reason
    logger.warn('a place of a launch could not be prepared', { taskId, repoId, strategy, err })
    const { code, data } = isCodedError(err) ? err.toWire() : {}
    result.errors.push({ repoId, error: errorMessage(err), ...(code && { code }), ...(data !== undefined && { data }) })
  }
  return result
}

/**
 * Refuses a folder that isn't trusted. An agent runs what the settings in a folder tell it to, as git does in a
 * repository.
 */
function checkFolder(db: AppDatabase, id: string): void {
  const folder = db.getFsResource(id)
  if (folder?.kind !== 'folder') return
  const { path, trusted } = folder
  if (!isFolder(path)) throw placeRefusal('PATH_NOT_FOUND', `The folder ${path} no longer exists. Pick another.`)
  if (!trusted) throw repoUntrusted({ path, locations: [{ kind: 'folder', id }] })
}

export function toAggregateError(errors: readonly PlaceError[]): WorktreeCreateAggregateError {
  const kinds = [...new Set(errors.map(({ code }) => code ?? 'unknown'))]
  return new WorktreeCreateAggregateError([...new Set(errors.map(({ error }) => error))].join('\n'), kinds, errors)
}

/**
 * Stores the new worktrees of a new task as planned until they exist, so that the task gets them even when the back end
 * is killed in between.
 */
export function planNewWorktrees(db: AppDatabase, taskId: string, configs: readonly RepoConfig[]): void {
  for (const { repoId, ...config } of configs) {
    if (config.strategy === 'new-branch' && findRepo(db, repoId)) db.saveTaskPlannedPlace(taskId, repoId, config)
  }
}

/** Keeps a new worktree that could not be created as planned, with the reason, so that it can be tried again. */
export function keepFailedPlaces(
  db: AppDatabase,
  taskId: string,
  configs: readonly RepoConfig[],
  errors: PlaceError[],
) {
  const bound = new Set(db.getTaskWorktreeEntries(taskId).map(({ repoId }) => repoId))
  db.transaction(() => {
    for (const { repoId, error } of errors) {
      const config = configs.find((asked) => asked.repoId === repoId && asked.strategy === 'new-branch')
      if (config && !bound.has(repoId) && findRepo(db, repoId)) {
        db.saveTaskPlannedPlace(taskId, repoId, config as PlannedPlaceConfig)
      }
      db.recordTaskPlannedPlaceFailure(taskId, repoId, error, new Date().toISOString())
    }
  })
}

/** The configurations for creating the task's planned places, or only that of one repository. */
export const listPlannedConfigs = (db: AppDatabase, taskId: string, ofRepoId?: string): RepoConfig[] =>
  db.listTaskPlannedPlaces(taskId, ofRepoId).flatMap(({ repoId, config }) => {
    const repo = findRepo(db, repoId)
    return repo ? { ...config, strategy: 'new-branch', repoId, repoPath: repo.path } : []
  })
