import type { LaunchTaskResult } from '#common/tasks/launch.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { readEarlyWords, takeEarlyWords } from '#ui/session/composer/early-words.ts'
import { rememberPendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import type { ComposerLaunchRequest } from './composer-launch-request.ts'
import { forgetLaunch, keepLaunch, updateKeptLaunch } from './kept-launches.ts'
import { LaunchCancelledError } from './launch-cancelled.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { runLaunchPipeline } from './launch-pipeline.ts'
import { isFoundLaunchKept } from './launch-progress.ts'
import { agentFacts, itemRefOf } from '#ui/work/launch/launch-task.ts'
import { lookForTask } from '#ui/work/launch/look-for-task.ts'
import type { LaunchRetry } from './pending-launch.ts'
import { pendingLaunchStore } from './pending-launches.ts'

/** Starts a launch, and answers at once: from here on, `pendingLaunchStore` tells how it goes. */
export function startComposerLaunch(
  deps: LaunchDeps,
  request: ComposerLaunchRequest,
  taskName: string,
  retry: LaunchRetry,
): void {
  const { taskId, launch, repos, pendingClones, pasteRecords = [], effectiveStrategy = launch.strategy } = request
  const { toast, translate, reopenLaunch } = deps
  let seed = retry.kind === 'launcher' ? retry.seed : undefined
  const item = launch.links?.find(({ kind }) => kind === 'issue' || kind === 'pr') ?? launch.issueLink
  rememberPendingLaunchInfo(taskId, {
    ...agentFacts(deps.queryClient, { adapterId: launch.adapterId, strategy: effectiveStrategy }),
    itemRef: item && itemRefOf(item),
    stagesWorktree: repos.length + pendingClones.length + pasteRecords.length > 0,
    prompted: Boolean(launch.prompt || launch.attachments?.length),
  })
  const release = seed ? keepLaunch(taskId, seed) : () => {}

  /** What the person wrote, with what they have typed on since. */
  const withWords = (words: string) => seed && { ...seed, prompt: mergeTexts(seed.prompt ?? '', words) }

  let isDraftAgain = false
  /** Takes the launch away. What the person wrote goes back to where they write tasks. */
  async function giveUp(): Promise<void> {
    pendingLaunchStore.remove(taskId)
    seed = withWords(takeEarlyWords(taskId))
    isDraftAgain ||= seed !== undefined && (await deps.keepSeed(seed))
    release(isDraftAgain ? undefined : seed)
  }

  function openDraft(): void {
    if (!seed) return
    // It lives on in the launcher.
    if (!isDraftAgain) void forgetLaunch(taskId)
    reopenLaunch?.(isDraftAgain ? undefined : seed)
  }

  /** The last failure doesn't tell whether the back end has the launch. */
  let isUnsure = false

  async function send(): Promise<LaunchTaskResult | undefined> {
    const presence = isUnsure ? await lookForTask(deps.app, taskId) : 'missing'
    if (presence === 'missing') return runLaunchPipeline(deps, request)
    if (presence === 'seeded') return undefined
    const err = new ConnectionLostError()
    pendingLaunchStore.setPhase(taskId, { kind: 'failed', message: err.message, cancelled: false })
    throw err
  }

  async function run(): Promise<void> {
    try {
      const result = await send()
      pendingLaunchStore.remove(taskId)
      if (result || (await isFoundLaunchKept(deps.queryClient, taskId))) return release()
      await giveUp()
      tellFailure(new Error(translate('taskComposer.takenBack')))
    } catch (err) {
      // Another launch would do the work of one that is there again, so this one is kept.
      isUnsure = err instanceof ConnectionLostError
      const left = withWords(readEarlyWords(taskId))
      // The person may load the page anew before they decide what becomes of it.
      if (left) void updateKeptLaunch(taskId, left)
      // A view that shows the launch tells how it ended, and what can be done.
      if (pendingLaunchStore.isShown(taskId)) return
      if (!isUnsure) await giveUp()
      if (!(err instanceof LaunchCancelledError)) tellFailure(err)
    }
  }

  function relaunch(): void {
    if (pendingLaunchStore.get(taskId)?.phase.kind !== 'failed') return
    pendingLaunchStore.restart(taskId)
    void run()
  }

  function tellFailure(err: unknown): void {
    const reopen = seed && reopenLaunch && { effect: 'leaves' as const, run: openDraft }
    const again = isUnsure ? { effect: 'in-place' as const, run: relaunch } : reopen
    toast.error({
      title: translate('taskComposer.launchError'),
      cause: err,
      ...(again && {
        retry: again,
        actions: [{ label: translate('taskComposer.retry'), effect: again.effect, onClick: again.run }],
      }),
    })
  }

  pendingLaunchStore.register({
    taskId,
    taskName,
    repoIds: repos.map(({ repoId }) => repoId),
    phase: { kind: 'preparing' },
    retry,
    relaunch,
    dismiss: () => void giveUp().then(openDraft),
  })
  void run()
}
