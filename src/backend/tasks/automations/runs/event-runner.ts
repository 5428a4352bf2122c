import type { SessionRecord } from '#common/session/record.ts'
import type { AutomationParts, RunVerdict } from '../automation-parts.ts'
import type { AutomationReportQueue } from '../reports/report-queue.ts'
import type { ActionableEvent } from '../records.ts'
import { isHeld } from '../reports/verdicts.ts'
import type { AutomationClient } from '../service/automation-client.ts'
import { createAutomationLauncher } from './automation-launcher.ts'
import { checkEvent } from './event-check.ts'
import type { RunWaits } from './run-waits.ts'
import { createGitOperations } from './git-operations.ts'
import type { AutomationLaunchResult } from './outcomes.ts'
import { processActionableEvents } from './process-events.ts'
import { recordSkippedTriggerNotice, runFailureForOutcome } from './skips.ts'

interface RunnerParts extends AutomationParts {
  client: AutomationClient
  queue: AutomationReportQueue
  authDigest: () => string | null
  background: AbortSignal
  waits: RunWaits
}

/** The others wait for a later pass, so that a flood of items doesn't start all its agents at once. */
const maxLaunches = 5
/**
 * Of one automation, so that the others go on beside it. One that waits for a usage limit counts, or all would begin in the
 * moment of the reset; one that waits for the person doesn't.
 */
const maxAgentsAtWork = 5

/** Leaves out the runs whose automation has enough agents at work. */
function takeWithRoom({ db, agent }: RunnerParts, waiting: readonly ActionableEvent[]): ActionableEvent[] {
  const taken = new Map<string | null, number>()
  function takePlace(triggerId: string | null): boolean {
    const before = taken.get(triggerId) ?? 0
    taken.set(triggerId, before + 1)
    return before < maxAgentsAtWork
  }
  const isAtWork = (session: SessionRecord) => session.state === 'running' || isHeld(session)
  for (const { taskId, triggerId } of db.listOpenAutomationRunReports()) {
    if (taskId && agent.listTaskSessions(taskId).some(isAtWork)) takePlace(triggerId)
  }
  return waiting.filter(({ aiTriggerId = null }) => takePlace(aiTriggerId))
}

/** Within a pass, an agent that can't start is asked about once: a program may take half a minute to say nothing of its sign-in. */
function rememberWaits(judge: AutomationParts['judgeLaunch']): AutomationParts['judgeLaunch'] {
  const waiting = new Map<string, RunVerdict>()
  return async (adapterId, accountId) => {
    const key = JSON.stringify([adapterId, accountId])
    const verdict = waiting.get(key) ?? (await judge(adapterId, accountId))
    if (verdict.is === 'wait') waiting.set(key, verdict)
    return verdict
  }
}

/** One pass over the runs that wait for this machine. */
export async function runWaitingEvents(parts: RunnerParts): Promise<void> {
  const { client, queue, events, logger, authDigest, background, waits } = parts
  const digest = authDigest()
  const ops = createGitOperations(parts)
  const launcher = createAutomationLauncher(parts, ops, queue)
  // What others say of an item while its agent works waits for the next turn. A schedule comes again by itself.
  const canBegin = (event: ActionableEvent) => event.sourceKind === 'schedule' || !launcher.isPriorStillRunning(event)
  const waiting = takeWithRoom(parts, (await client.listEvents()).filter(canBegin))
  if (waiting.length === 0) return
  const triggers = await client.listTriggers()
  const judging = { ...parts, judgeLaunch: rememberWaits(parts.judgeLaunch) }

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

  await processActionableEvents(waiting, {
    ...launcher,
    logger,
    maxLaunches,
    abortCause: () => (background.aborted ? 'shutdown' : digest === authDigest() ? undefined : 'account-changed'),
    check: (event) =>
      checkEvent(
        judging,
        ops,
        event,
        triggers.find(({ id }) => id === event.aiTriggerId),
      ),
    claim: queue.claim,
    holdTask: (taskId) => parts.tasks.holdTask(taskId),
    onOutcome,
  })
}
