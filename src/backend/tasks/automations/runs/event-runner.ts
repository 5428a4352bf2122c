import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { AiTrigger } from '#common/automations/automation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { UnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import type { AutomationParts, RunVerdict } from '../automation-parts.ts'
import type { AutomationReportQueue } from '../reports/report-queue.ts'
import type { ActionableEvent } from '../records.ts'
import { isHeld, isStarting } from '../reports/verdicts.ts'
import type { AutomationClient } from '../service/automation-client.ts'
import { createAutomationLauncher } from './automation-launcher.ts'
import { checkEvent } from './event-check.ts'
import { repositoryPathOf } from './event-item.ts'
import type { RunWaits } from './run-waits.ts'
import { createGitOperations } from './git-operations.ts'
import type { AutomationLaunchResult } from './outcomes.ts'
import { processActionableEvents } from './process-events.ts'
import { recordSkippedTriggerNotice, runFailureForOutcome } from './skips.ts'

interface RunnerParts extends AutomationParts {
  client: AutomationClient
  queue: AutomationReportQueue
  unattended: UnattendedQueue
  authDigest: () => string | null
  background: AbortSignal
  waits: RunWaits
  /** Something may let a run begin that had to wait. */
  onRoom: () => unknown
}

/**
 * Of one automation, so that the others go on beside it. One that waits for a usage limit counts, or all would begin in the
 * moment of the reset; one that waits for the person doesn't.
 */
const maxAgentsAtWork = 5

/** Whatever takes longer, such as a clone from a slow host, keeps no agent elsewhere from its place. */
const longestStepMs = 10 * 60_000

const itsTurn = (reason: string): LaunchObstacle[] => [{ fact: 'turn', reason, isUnderWay: true }]
const waitsForPlace = itsTurn('Another run is still being prepared in the same place.')
const waitsForItem = itsTurn('An agent is still at work on the same item.')
const waitsForOthers = itsTurn(
  `${maxAgentsAtWork} agents of this automation are at work, and no more may be at a time. It starts when one of them is done.`,
)

/** Where the work of a run begins, as far as is known before it is looked at. A silent host keeps only this place waiting. */
const placeOf = (event: ActionableEvent) =>
  event.rootFolder ?? repositoryPathOf(event)?.toLowerCase() ?? event.aiTriggerId ?? ''

/** An agent that can't start is asked about once in a while: a program may take half a minute to say nothing of its sign-in. */
function rememberWaits(judge: AutomationParts['judgeLaunch']): AutomationParts['judgeLaunch'] {
  const asked = new Map<string, Promise<RunVerdict>>()
  return async (adapterId, accountId) => {
    const key = JSON.stringify([adapterId, accountId])
    const known = await asked.get(key)
    if (known?.is === 'wait') return known
    const answer = judge(adapterId, accountId)
    asked.set(key, answer)
    return answer
  }
}

/** Begins the runs that wait for this machine: those of one place one after another, and of all places beside each other. */
export function createEventRunner(parts: RunnerParts) {
  const { db, agent, client, queue, unattended, events, logger, authDigest, background, waits, onRoom } = parts
  /** With whether others have come meanwhile. */
  const busyPlaces = new Map<string, { isWanted: boolean }>()
  /** From before the claim until the launch is over. */
  const beginning = new Map<string, ActionableEvent>()

  function listOpenRuns() {
    const open = db.listOpenAutomationRunReports().filter(({ runId }) => !beginning.has(runId))
    return open.filter(({ taskId, pendingVerdict }) => {
      return taskId && !pendingVerdict && agent.listTaskSessions(taskId).some(isAtWork)
    })
  }
  const isAtWork = (session: SessionRecord) =>
    session.state === 'running' || isHeld(session) || (isStarting(session) && !session.launchObstacles)

  // From its first prompt on, the agent of a run is followed like any other.
  const stopCounting = unattended.follow(() => beginning.keys())

  function countOfAutomation(triggerId: string | null): number {
    const open = listOpenRuns()
    const begun = [...beginning.values()].map(({ aiTriggerId = null }) => aiTriggerId)
    return [...open.map((run) => run.triggerId), ...begun].filter((id) => id === triggerId).length
  }

  /** Undefined when it may begin now. */
  function findWait(event: ActionableEvent): LaunchObstacle[] | undefined {
    const { id, aiTriggerId = null } = event
    if (countOfAutomation(aiTriggerId) >= maxAgentsAtWork) return waitsForOthers
    if (unattended.enter({ id, kind: 'automation' }, onRoom)) return undefined
    return itsTurn(unattended.waitsFor(id)!)
  }

  async function onOutcome(outcome: AutomationLaunchResult): Promise<void> {
    // What a shutdown has cut short is settled at the next start.
    if (background.aborted) return
    const runId = outcome.event.id
    waits.note(runId, outcome.result === 'waiting' ? outcome.obstacles : [])
    if ('error' in outcome) logger.warn('an automation run did not start', { runId, err: outcome.error })
    queue.noteOutcome(outcome)
    recordSkippedTriggerNotice(parts, outcome)
    const failure = runFailureForOutcome(outcome)
    if (failure) await client.skipRun(runId, failure)
    if (failure || outcome.result === 'launched') events.emit('automation-runs-changed', {})
  }

  function stopCountingStep(runId: string): void {
    beginning.delete(runId)
    unattended.look()
  }

  async function workAt(place: string, waiting: ActionableEvent[], triggers: AiTrigger[], judging: AutomationParts) {
    const digest = authDigest()
    const ops = createGitOperations(parts)
    const launcher = createAutomationLauncher(parts, ops, queue)
    const abortCause = () =>
      background.aborted ? 'shutdown' : digest === authDigest() ? undefined : ('account-changed' as const)
    const busy = { isWanted: false }
    busyPlaces.set(place, busy)
    try {
      for (const event of waiting) {
        if (abortCause()) break
        // What others say of an item while its agent works waits for the next turn. A schedule comes again by itself.
        const isItemBusy = event.sourceKind !== 'schedule' && launcher.isPriorStillRunning(event)
        const obstacles = isItemBusy ? waitsForItem : findWait(event)
        if (obstacles) {
          waits.note(event.id, obstacles)
          continue
        }
        beginning.set(event.id, event)
        const limit = setTimeout(stopCountingStep, longestStepMs, event.id).unref()
        const trigger = triggers.find(({ id }) => id === event.aiTriggerId)
        try {
          await processActionableEvents([event], {
            ...launcher,
            logger,
            abortCause,
            check: () => checkEvent(judging, ops, event, trigger),
            claim: queue.claim,
            holdTask: (taskId) => parts.tasks.holdTask(taskId),
            onOutcome,
          })
        } finally {
          clearTimeout(limit)
          beginning.delete(event.id)
        }
      }
    } catch (err) {
      if (!background.aborted) logger.warn('the runs of a place did not begin', { place, err })
    } finally {
      busyPlaces.delete(place)
      unattended.look()
      if (busy.isWanted) void onRoom()
    }
  }

  return {
    /** Completes when it is known which runs begin. */
    async run(this: void): Promise<void> {
      const waiting = Map.groupBy(await client.listEvents(), placeOf)
      if (waiting.size === 0) return
      const triggers = await client.listTriggers()
      if (background.aborted) return
      const judging = { ...parts, judgeLaunch: rememberWaits(parts.judgeLaunch) }
      for (const [place, ofPlace] of waiting) {
        const busy = busyPlaces.get(place)
        if (!busy) {
          void workAt(place, ofPlace, triggers, judging)
          continue
        }
        const others = ofPlace.filter(({ id }) => !beginning.has(id))
        busy.isWanted ||= others.length > 0
        for (const { id } of others) waits.note(id, waits.of(id) ?? waitsForPlace)
      }
    },
    dispose: stopCounting,
  }
}
