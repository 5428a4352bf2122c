/*
 * Starts the agent's work for a run whose plan has been made. `launch` sends the prompt to the
 * session of an earlier task if the caller found one, and makes a new task when there is none or
 * when that one answers false. Both ways tell the report queue which task belongs to the run,
 * store the launch with its key, and mark the prompt with its origin. The stored launch is what
 * `createFollowUps` reads when the next event of the same item comes, so a run that isn't recorded
 * can't be continued.
 */
import { hash, randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { WorkspaceTarget } from '#common/records/workspace-target.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { clipText } from '#common/text/clip-text.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { AutomationParts } from '../automation-parts.ts'
import type { ActionableEvent } from '../records.ts'
import type { AutomationReportQueue } from '../reports/report-queue.ts'
import type { RunPlan } from './event-check.ts'
import { createFollowUps } from './follow-ups.ts'
import { createItemReads, itemLinkOf } from './item-reads.ts'
import type { FollowUpTarget } from './process-events.ts'
import { prepareAutomationRepo, type PullRequestRead, type RepoOperations } from './repo-preparation.ts'
import { overridesForRun } from './run-rights.ts'

const triggerOfSource = { issue: 'issue', pr: 'pull_request', schedule: 'schedule' } as const
const maxNameLength = 120

/**
 * The item is the address of the source, or the run's name when there is none, cut to 2048
 * characters. Without a workspace the key is left out entirely, not set to undefined.
 */
const originOf = (
  { id: runId, sourceKind, sourceUrl }: ActionableEvent,
  name: string,
  phase: 'first' | 'follow_up',
  workspace: WorkspaceTarget | undefined,
): SessionOrigin => ({
  kind: 'automation',
  runId,
  phase,
  sourceKind,
  item: clipText(sourceUrl ?? name, 2048),
  ...(workspace && { workspace }),
})

/**
 * Uses `||` and not `??`, so that an empty name or reference also ends as 'Automation'. A schedule
 * is named after its trigger, an issue or pull request after its `sourceRef`.
 */
const nameOf = ({ event, trigger }: RunPlan) =>
  (event.sourceKind === 'schedule' ? trigger.name : event.sourceRef) || 'Automation'

/** Turns claimed runs into tasks, or into the next prompt of an earlier task. */
export function createAutomationLauncher(
  parts: AutomationParts,
  ops: RepoOperations,
  queue: Pick<AutomationReportQueue, 'noteTask'>,
) {
  const { db, events, logger, taskGroups } = parts
  const followUps = createFollowUps(parts, ops)
  const snapshotLink = createItemReads(parts)

  // Errors are only logged, because the task goes on without the record. The price is that a later
  // event won't find this task as the latest launch.
  function recordLaunch(event: ActionableEvent, taskId: string, launchKey: string): void {
    const { id: runId, provider, sourceKind, sourceRef, aiTriggerId: triggerId } = event
    try {
      const launch = { runId, provider, sourceKind, sourceRef, triggerId, taskId, launchKey }
      db.recordAutomationRunLaunch(launch, new Date().toISOString())
      events.emit('ai-trigger-launches-changed', { launches: db.listAutomationRunTasks() })
    } catch (err) {
      const facts = { taskId, runId, provider, sourceRef, err }
      logger.warn('failed to record an auto-launched task for follow-up tracking', facts)
    }
  }

  // Compares names without regard to case, so a task for "Bugs" joins an existing group "bugs" and
  // creates no second one. A failure is only logged, since the agent has its work by then.
  function joinGroup(taskId: string, name: string): void {
    try {
      const group = taskGroups.listTaskGroups().find((each) => each.name.toLowerCase() === name.toLowerCase())
      if (group) taskGroups.setTaskGroup([taskId], group.id)
      else taskGroups.createTaskGroup({ name, taskIds: [taskId] })
    } catch (err) {
      logger.warn("an automation's task did not join its group", { taskId, err })
    }
  }

  async function prepareRepo(
    { event, place }: RunPlan,
    read: PullRequestRead,
  ): Promise<{ repo: RepoConfig; workspace: WorkspaceTarget }> {
    // Hands over the read that `launchTask` has already made, wrapped as a function, so that the
    // item isn't read twice.
    if (place.kind !== 'folder') return prepareAutomationRepo(ops, event, place, async () => read)
    // A folder is worked in directly, without a worktree of its own. The base branch is only noted
    // in the workspace here, and only when the event names one.
    const { id: repoId, path: repoPath } = await parts.catalog.addFsResource({ path: place.path })
    const { baseBranch } = event
    return {
      repo: { strategy: 'direct', repoId, repoPath },
      workspace: { kind: 'folder', ...(baseBranch && { baseBranch }) },
    }
  }

  async function launchTask(plan: RunPlan, launchKey: string): Promise<void> {
    const { event, trigger, prompt, agent } = plan
    const { adapterId, accountId, overrides, preset } = agent
    const link = itemLinkOf(event)
    // Read before the repo is prepared, because the same answer serves the preparation, the task's
    // name and its link. An event without a link gets an empty read, and the name then comes from
    // `nameOf`.
    const read = link ? await snapshotLink(link) : {}
    const { title, identifier } = read.snapshot ?? {}
    const { repo, workspace } = await prepareRepo(plan, read)
    const adapter = parts.getAdapterMap().get(adapterId)
    // The id is made here and not taken from the launcher, so that the queue can know the task
    // before the launch begins. Its session is still unknown, hence the null.
    const taskId = randomUUID()
    queue.noteTask(event.id, taskId, null)
    // Kept as a promise at first, so that the launch is recorded without waiting for its end.
    // Nothing between here and the `await` gives up control, so a rejection still reaches the
    // caller.
    const launched = parts.launcher.launch(
      {
        taskId,
        prompt,
        taskName: clipText(title || nameOf(plan), maxNameLength),
        taskNameContext: { source: 'link', text: prompt, resourceLabels: [] },
        repos: [repo],
        adapterId,
        accountId,
        overrides,
        preset,
        // Only a chat tells for sure when its turn has ended, and takes a follow-up.
        strategy: adapter && effectiveStrategy(adapter, 'acp'),
        projectId: null,
        links: link ? [{ ...link, title, identifier }] : [],
        trigger: triggerOfSource[event.sourceKind],
        startedFrom: { surface: 'automation-run' },
      },
      {
        provenance: { addedBy: 'system' },
        launchedBy: 'automation',
        fetchIntent: 'unattended',
        promptOrigin: originOf(event, nameOf(plan), 'first', workspace),
      },
    )
    // The task is stored by now, and is launched also when the back end is killed over it.
    recordLaunch(event, taskId, launchKey)
    const { session } = await launched
    if (trigger.taskGroup) joinGroup(taskId, trigger.taskGroup)
    // The session has a promise of its own, which can report a failure as a value. Throwing it
    // makes both kinds of failure look the same to the caller.
    const started = await session
    if (started.kind === 'failed') throw new Error(started.error.message)
  }

  /** Gives the session the rights of a run. False when the agent keeps other rights. */
  async function giveRightsOfRun(
    sessionId: string,
    { adapterId, overrides }: RunPlan['agent'],
    { id: runId }: ActionableEvent,
  ): Promise<boolean> {
    // The session's own adapter counts, not the one in the plan. Without stored metadata the
    // plan's adapter is assumed, with no overrides.
    const { adapterId: sessionAdapterId = adapterId, overrides: stored = {} } = db.getSessionMetadata(sessionId) ?? {}
    const adapter = parts.getAdapterMap().get(sessionAdapterId)
    if (!adapter) return false
    // The automation may have another agent by now, whose modes mean nothing to this one.
    const wanted = overridesForRun(adapter, stored, (sessionAdapterId === adapterId && overrides) || {})
    try {
      if (!isDeepStrictEqual(wanted, stored)) await parts.agent.setSessionOverrides(sessionId, wanted)
      return true
    } catch (err) {
      logger.warn("an earlier automation session kept other rights than its automation's", { sessionId, runId, err })
      return false
    }
  }

  /** Sends the prompt to an earlier task. False when that can't continue, and the run needs a new one. */
  async function followUp(plan: RunPlan, launchKey: string, target: FollowUpTarget): Promise<boolean> {
    // Each step that can answer false comes before the run is tied to the earlier task, so that a
    // new task can still take over cleanly. From `noteTask` on, an error is thrown instead: a
    // second task would do the same work again.
    const { event, prompt, place, agent } = plan
    const { taskId, sessionId } = target
    if (target.restore && !(await followUps.restoreFollowUpWorktrees(target).catch(() => false))) return false
    // Work that an earlier run left there stays as it is, for the person to look at.
    const needsFreshBase = event.sourceKind === 'schedule' && place.kind !== 'folder'
    // A failed refresh becomes undefined through `warnOf`, which counts as false here and leads to
    // a new task.
    if (needsFreshBase && !(await followUps.refreshScheduleWorktree(event, taskId).catch(warnOf(event)))) return false
    // Here undefined doesn't stop the follow-up: the prompt is sent all the same, only without a
    // workspace in its origin.
    const pullRef = await followUps.refreshPullRef(event, taskId).catch(warnOf(event))
    const workspace = pullRef ? ({ kind: 'worktree', startsAt: pullRef, forkHeadRef: pullRef } as const) : undefined

    if (!(await giveRightsOfRun(sessionId, agent, event))) return false

    queue.noteTask(event.id, taskId, sessionId)
    recordLaunch(event, taskId, launchKey)
    const origin = originOf(event, nameOf(plan), 'follow_up', workspace)
    await parts.agent.sendPrompt(sessionId, { text: prompt, origin, unattended: true, afterTurn: true })
    return true
  }

  const warnOf = (event: ActionableEvent) => (err: unknown) => {
    logger.warn("could not bring an earlier automation task's worktree up to date", { runId: event.id, err })
    return undefined
  }

  return {
    isPriorStillRunning: followUps.isPriorStillRunning,
    findFollowUpTarget: followUps.findFollowUpTarget,
    /** Identifies what the automation asks, and of which agent, so that a change of either leads to a new task. */
    launchKeyOf: ({ event, prompt, agent }: RunPlan): string =>
      hash('sha256', JSON.stringify([prompt, agent, event.rootFolder, event.baseBranch])),
    async launch(this: void, plan: RunPlan, launchKey: string, target: FollowUpTarget | undefined): Promise<void> {
      // Only an answer of false leads to a new task. An error from `followUp` passes through to
      // the caller.
      if (!target || !(await followUp(plan, launchKey, target))) await launchTask(plan, launchKey)
    },
  }
}
