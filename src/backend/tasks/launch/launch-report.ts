/*
 * Turns the outcome of a launch into one `taskLaunched` event for the optional `track` function.
 * Both reporters send the same set of fields: one reads the choices from the launch request, the
 * other fills in fixed values for a task made around an existing place. Without `track`, neither
 * sends anything.
 */
import type { LaunchTaskInput, LaunchTaskResult } from '#common/tasks/launch.ts'
import type { BaseFetchOutcome, RepoConfig } from '#common/tasks/repo-config.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import { reportError } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import type { TaskParts } from '../service/task-parts.ts'

type Outcome = Pick<LaunchTaskResult, 'worktrees' | 'errors' | 'timings'> & {
  taskId: string
  /**
   * For a requested launch, entry i must belong to `repos[i]`, also when that place failed.
   */
  outcomes: readonly BaseFetchOutcome[]
}

export function reportTaskLaunched(
  { db, track }: Pick<TaskParts, 'db' | 'track'>,
  { taskId, worktrees, errors, timings, outcomes }: Outcome,
  { repos, adapterId, accountId, overrides, trigger, mode, startedFrom }: LaunchTaskInput,
  launchedBy: string,
): void {
  if (!track) return
  // Agent defaults are looked up for the first prepared place that isn't a folder. With folders
  // only, or no place at all, the lookup gets null as its repository.
  const repoId = worktrees.find(({ worktreeId }) => folderIdOfWorktreeId(worktreeId) === undefined)?.repoId ?? null
  const defaults = adapterId ? db.getAgentDefaults(adapterId, accountId ?? null, repoId) : undefined
  // An override wins over the stored default, and null means that neither names a model or mode.
  track('taskLaunched', {
    taskId,
    worktreeCount: worktrees.length,
    errorCount: errors.length,
    adapterId: adapterId ?? null,
    prepareOnly: !adapterId,
    launchedBy,
    trigger: trigger ?? 'unknown',
    modelId: overrides?.modelId ?? defaults?.defaultModelId ?? null,
    modeId: overrides?.modeId ?? defaults?.defaultModeId ?? null,
    baseFetchOutcomes: linedUpKinds(outcomes, repos),
    mode: (trigger === 'pull_request' && mode) || null,
    strategies: repos.map(({ strategy }) => strategy),
    timings,
    surface: startedFrom?.surface ?? 'unknown',
    startedIn: startedFrom?.startedIn ?? 'unknown',
    segment: startedFrom?.segment ?? null,
  })
}

/** Reports a new task that uses an existing place, and for which no agent was started. */
export function reportPreparedTaskLaunched(
  { track }: Pick<TaskParts, 'track'>,
  { taskId, worktrees, errors, timings, outcomes }: Outcome,
  adapterId: string,
  trigger: string,
): void {
  track?.('taskLaunched', {
    taskId,
    worktreeCount: worktrees.length,
    errorCount: errors.length,
    adapterId,
    prepareOnly: true,
    launchedBy: 'user',
    trigger,
    modelId: null,
    modeId: null,
    baseFetchOutcomes: outcomes.map(({ kind }) => kind),
    mode: null,
    strategies: ['existing-worktree'],
    timings,
    surface: 'unknown',
    startedIn: 'unknown',
    segment: null,
  })
}

/**
 * Answers the kinds only when both lists match by position. For repos [a, b] and outcomes [b, a],
 * `at` is 0, so the mismatch is reported and the list is empty.
 */
function linedUpKinds(outcomes: readonly BaseFetchOutcome[], repos: readonly RepoConfig[]): string[] {
  const at = repos.findIndex(({ repoId }, index) => outcomes[index]?.repoId !== repoId)
  // The length check is needed too: a surplus outcome leaves `at` at -1.
  if (outcomes.length === repos.length && at < 0) return outcomes.map(({ kind }) => kind)
  const fault =
    outcomes.length === repos.length
      ? `baseFetchOutcomes[${at}].repoId=${outcomes[at]?.repoId ?? '<missing>'} !== repos[${at}].repoId=${repos[at]?.repoId ?? '<missing>'}; positional invariant violated`
      : `baseFetchOutcomes length ${outcomes.length} !== repos length ${repos.length}; accumulator contract violated`
  // Reported instead of thrown, so that the launch event is still sent.
  reportError(new Error(fault), { tags: { 'api.group': 'app', 'api.method': 'launchTask' } })
  return []
}
