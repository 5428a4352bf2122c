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
  /** Called when a run that had to wait may be able to begin. */
  onRoom: () => unknown
}

/**
 * How many agents of one automation may work at the same time, so that other automations get their turn. Agents that
 * wait for a usage limit count, because all would begin at the moment of its reset; those that wait for the person
 * don't.
 */
const maxAgentsAtWork = 5

/** How long one step of a run may hold up other runs. A clone from a slow host takes longer, and then others go on. */
const longestStepMs = 10 * 60_000

const itsTurn = (reason: string): LaunchObstacle[] => [{ fact: 'turn', reason, isUnderWay: true }]
const waitsForPlace = itsTurn('Another run is still being prepared in the same place.')
const waitsForItem = itsTurn('An agent is still at work on the same item.')
const waitsForOthers = itsTurn(
  `${maxAgentsAtWork} agents of this automation are at work, and no more may be at a time. It starts when one of them is done.`,
)

/**
 * The place in which a run will probably work, before its event was checked. Runs of one place wait for each other, so
 * that a silent host delays only its own.
 */
const placeOf = (event: ActionableEvent) =>
  event.rootFolder ?? repositoryPathOf(event)?.toLowerCase() ?? event.aiTriggerId ?? ''

/**
 * Remembers why an agent can't start, and asks again only from time to time: a program may take half a minute to answer
 * nothing about its sign-in.
 */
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

/**
 * Begins the runs that wait for this machine: one after another in the same place, and at the same time in different
 * ones.
 */
export function createEventRunner(parts: RunnerParts) {
  const { db, agent, client, queue, unattended, events, logger, authDigest, background, waits, onRoom } = parts
  /** Places in which runs are being prepared. `isWanted`: further runs have come for the place meanwhile. */
  const busyPlaces = new Map<string, { isWanted: boolean }>()
  /** Runs that are being launched, from before the claim until the launch is over. */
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

  /** Why a run must wait; undefined when it may begin now. */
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
    /** Begins the waiting runs. Completes when it is known which of them begin. */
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
