/*
 * Takes events through check, claim and launch one at a time, and reports each outcome before the
 * next event starts. The check yields a plan or a reason to skip; only a claimed event goes on to
 * the launch. Reasons to stop are looked for before each event, after its check and after its
 * claim. Failures of a check or launch become outcomes, while a failed report or an unexpected
 * claim error rejects the whole call.
 */
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ActionableEvent } from '../records.ts'
import { refusalOf } from '../service/automation-service.ts'
import type { AbortCause, AutomationLaunchResult, SkippedOutcome } from './outcomes.ts'

/** The task of an earlier run for the same item, and its session that gets the next prompt. */
export interface FollowUpTarget {
  taskId: string
  sessionId: string
  /** The worktrees to restore, when all those of the task are gone. */
  restore?: { repoId: string; worktreeId: string }[]
}

/** Options for handling events. `Plan` is what the check of an event has found out for its launch. */
export interface RunOptions<Plan> {
  logger: ScopedLogger
  maxLaunches?: number
  abortCause(): AbortCause | undefined
  check(event: ActionableEvent): Promise<SkippedOutcome | { plan: Plan }>
  claim(event: ActionableEvent): Promise<string>
  isPriorStillRunning(event: ActionableEvent): boolean
  launchKeyOf(plan: Plan): string
  findFollowUpTarget(event: ActionableEvent, launchKey: string): FollowUpTarget | undefined
  holdTask(taskId: string): Disposable | undefined
  launch(plan: Plan, launchKey: string, target: FollowUpTarget | undefined): Promise<void>
  onOutcome(outcome: AutomationLaunchResult): Promise<void>
}

/**
 * A failed launch counts too, so a series of failures can't exceed maxLaunches.
 */
const isLaunch = ({ result }: AutomationLaunchResult) => result === 'launched' || result === 'launch-failed'

/** Handles events one after another, in the given order. */
export async function processActionableEvents<Plan>(
  events: readonly ActionableEvent[],
  options: RunOptions<Plan>,
): Promise<AutomationLaunchResult[]> {
  const { logger, maxLaunches = Infinity } = options
  const outcomes: AutomationLaunchResult[] = []
  for (const event of events) {
    if (outcomes.filter(isLaunch).length >= maxLaunches || options.abortCause()) break
    const outcome = await processEvent(event, options)
    // No outcome means that processing was stopped before the claim, so there is nothing to
    // report.
    if (!outcome) break
    outcomes.push(outcome)
    try {
      await options.onOutcome(outcome)
    } catch (failure) {
      // The launch was already attempted, so a second, simpler report is tried. Its own failure is
      // only logged, so that the first error is the one thrown.
      if (isLaunch(outcome)) {
        await options
          .onOutcome({ event, result: 'aborted', cause: 'error' })
          .catch((err: unknown) =>
            logger.warn('failed to report an aborted actionable event', { runId: event.id, err }),
          )
      }
      throw failure
    }
    if (outcome.result === 'aborted') break
  }
  return outcomes
}

async function processEvent<Plan>(
  event: ActionableEvent,
  options: RunOptions<Plan>,
): Promise<AutomationLaunchResult | undefined> {
  const { logger } = options
  const runId = event.id

  // For steps whose failure shouldn't prevent a launch: a failed check for a prior run counts as
  // none running, and a failed lookup as no task to follow up. It catches only what a synchronous
  // step throws.
  function orWarn<T>(message: string, step: () => T): T | undefined {
    try {
      return step()
    } catch (err) {
      logger.warn(message, { runId, err })
      return undefined
    }
  }

  const checked = await options
    .check(event)
    .catch((error: unknown) => ({ event, result: 'skipped-error', error }) as const)
  if (!('plan' in checked)) return checked
  // The check may have taken a while. Stopping here leaves the event unclaimed.
  if (options.abortCause()) return undefined

  const claim = await options.claim(event).catch((err: unknown) => {
    // A refusal concerns this event alone and becomes a lost claim. Other errors end the loop.
    if (!refusalOf(err)) throw err
    logger.warn('the server refused to claim an actionable event', { runId, message: errorMessage(err) })
    return 'rejected'
  })
  if (claim !== 'claimed') return { event, result: 'claim-lost', claim }
  // From here on the event is claimed, so a stop has to be returned as an outcome instead of
  // undefined.
  const cause = options.abortCause()
  if (cause) return { event, result: 'aborted', cause }
  if (orWarn('failed to check for a running prior automation task', () => options.isPriorStillRunning(event))) {
    return { event, result: 'prior-still-running' }
  }

  const launchKey = options.launchKeyOf(checked.plan)
  const target = orWarn('failed to look for an earlier automation task to follow up', () =>
    options.findFollowUpTarget(event, launchKey),
  )
  // The hold lasts until this function returns, also when the launch fails. If the task can't be
  // held, the launch gets no target and doesn't follow up.
  using held = target && options.holdTask(target.taskId)
  try {
    await options.launch(checked.plan, launchKey, held && target)
    return { event, result: 'launched' }
  } catch (error) {
    return { event, result: 'launch-failed', error }
  }
}
