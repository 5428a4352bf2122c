/*
 * Takes one composer launch through fixed phases: links are read, open clones made, all places
 * merged, and only then is the task created. Progress and failure go to the pending-launch store
 * under the task's id, and the entry leaves the store once the back end has the task. A failure is
 * both stored there as a phase and thrown on, so the view and the caller each learn of it. What
 * came through only in part is told after the entry has gone.
 */
import type { RepoUntrustedData } from '#common/git/error-codes.ts'
import type { LaunchTaskResult } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { overridesFromSelection } from '#ui/work/agents/launch-choice.ts'
import { rememberLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { maybeShowNotificationIntro } from '#ui/shell/notifications/notification-intro.ts'
import { clonePendingRepositories } from './clone-repositories.ts'
import type { ComposerLaunchRequest } from './composer-launch-request.ts'
import { LaunchCancelledError, stopIfCancelled } from './launch-cancelled.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { launchTaskWithRetry } from '#ui/work/launch/launch-task.ts'
import { readPastedLinksForLaunch } from './links/launch-links.ts'
import { notifyPartialLaunch } from './partial-launch.ts'
import type { PendingLaunchPhase } from './pending-launch.ts'
import { pendingLaunchStore } from './pending-launches.ts'
import { withoutRepeatedPlaces } from './places/place-key.ts'

/**
 * Takes a new task from its composer to the back end: reads its links, clones what is not here yet, and launches it. Answers
 * nothing when the task was found to be there after its answer was lost.
 */
export async function runLaunchPipeline(
  deps: LaunchDeps,
  asked: ComposerLaunchRequest,
): Promise<LaunchTaskResult | undefined> {
  const { taskId, agentPick, launch } = asked
  // Comes before the first `await` and outside the `try`, so the choice is remembered at once and
  // also when the launch fails later.
  if (agentPick) {
    // A launch without overrides takes the agent's own settings, whatever was picked for it before.
    const { overrides = {}, preset } = launch
    rememberLaunchChoice(overridesFromSelection({ ...agentPick, overrides, ...(preset && { preset }) }, null))
  }
  try {
    const { request, unreadLabel } = await readPastedLinksForLaunch(deps, asked)
    const cloned = await clonePendingRepositories(deps, request)
    // Cloning can take long. A cancel that came meanwhile has to end the launch here, before the
    // task is asked for.
    stopIfCancelled(taskId)
    pendingLaunchStore.setPhase(taskId, { kind: 'creating' })
    const folders = request.folders.map(({ resourceId, path }): RepoConfig => ({
      strategy: 'direct',
      repoId: resourceId,
      repoPath: path,
    }))
    // A clone has its config only from the step above, so the places cannot be merged any earlier.
    const repos = withoutRepeatedPlaces([...request.repos, ...cloned.configs, ...folders])
    const result = await launchTaskWithRetry(deps, { ...request.launch, repos, taskId })

    pendingLaunchStore.remove(taskId)
    void maybeShowNotificationIntro(deps, deps.queryClient)
    // Without a result there is no `stagedMissing`, and the default empty list leaves out the
    // second toast. An unread link is still told.
    tellWhatIsMissing(deps, unreadLabel, result?.stagedMissing)
    if (result && result.errors.length > 0) void notifyPartialLaunch(deps, request, result, cloned.records)
    return result
  } catch (err) {
    // A cancel goes the same way as a failure, but is not logged.
    const cancelled = err instanceof LaunchCancelledError
    if (!cancelled) pageLog('task-launch', 'a launch failed', { taskId, err }, 'warn')
    pendingLaunchStore.setPhase(taskId, describeFailure(err, cancelled))
    throw err
  }
}

/**
 * Turns whatever was thrown into a phase that a view can show. A cancel has an empty message.
 * `REPO_UNTRUSTED` adds the places that want trust, as an empty list if the error's data names
 * none.
 */
function describeFailure(err: unknown, cancelled: boolean): PendingLaunchPhase {
  const failed = { kind: 'failed', message: cancelled ? '' : errorMessage(err), cancelled } as const
  if (errorCodeOf(err) !== 'REPO_UNTRUSTED') return failed
  const { locations } = errorDataOf(err) as Partial<RepoUntrustedData>
  return { ...failed, untrusted: true, untrustedLocations: locations ?? [] }
}

/** The task was launched without them. */
function tellWhatIsMissing({ toast, translate }: LaunchDeps, link?: string, staged: readonly string[] = []): void {
  if (link !== undefined) {
    toast.warning({
      title: translate('taskComposer.unreadLink.title', { link }),
      message: translate('taskComposer.unreadLink.message'),
    })
  }
  if (staged.length > 0) {
    toast.warning({
      title: translate('taskComposer.stagedMissing.title'),
      message: translate('taskComposer.stagedMissing.message'),
      items: staged.map((primary) => ({ primary })),
    })
  }
}
