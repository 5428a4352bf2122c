import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { StoredWake } from '#backend/storage/tables/task-holds.ts'
import type { HoldService } from './hold-service.ts'
import { buildWakeContext } from './wake-context.ts'
import { evaluateWakeCondition } from './wake-evaluation.ts'
import { parseWakeTime } from './wake-validation.ts'

export interface HeldTaskWakeScheduler {
  /** Judges every held task by what is stored. No host is asked. */
  run(): void
  /** Plans a run. Many calls in a row cause one. */
  schedule(): void
  dispose(): void
}

/**
 * The longest delay of a timer. Timers stand still while the machine sleeps, so a long one would be late by that time.
 */
const maxTimerDelayMs = 60_000

export function createHeldTaskWakeScheduler<Timer>({
  db,
  holds,
  now,
  setTimer,
  clearTimer,
  logger,
}: {
  db: AppDatabase
  holds: Pick<HoldService, 'wake' | 'awaitsReviewBaseline'>
  now: () => number
  setTimer: (run: () => void, delayMs: number) => Timer
  clearTimer: (timer: Timer) => void
  logger: ScopedLogger
}): HeldTaskWakeScheduler {
  let isDisposed = false
  let scheduled: Timer | undefined
  let timeTimer: Timer | undefined

  /** Checks a task's condition. Answers when to look again although nothing has changed. */
  function check(taskId: string, { wake, reviewsSeen = null, prsSeen = null }: StoredWake, time: number): number {
    const verdict = evaluateWakeCondition(wake, reviewsSeen, buildWakeContext(db, taskId, wake, time), prsSeen)
    // That no checks begin after a push shows only with time.
    const again = wake.on === 'time' ? parseWakeTime(wake.at) : wake.on === 'ci' ? time + maxTimerDelayMs : Infinity
    if (!verdict) return again
    if ('reason' in verdict) {
      holds.wake(taskId, verdict.reason, verdict.url)
      return Infinity
    }
    if (!holds.awaitsReviewBaseline(taskId)) {
      const { baseline } = verdict
      db.setTaskHoldWake(taskId, wake, Array.isArray(baseline) ? { reviewsSeen: baseline } : { prsSeen: baseline })
    }
    return again
  }

  function run(): void {
    if (isDisposed || db.isClosed()) return
    const time = now()
    let earliest = Infinity
    try {
      for (const { taskId, ...stored } of db.listWakeHolds()) {
        try {
          earliest = Math.min(earliest, check(taskId, stored, time))
        } catch (err) {
          logger.warn('failed to check the wake condition of a held task', { taskId, err })
        }
      }
    } catch (err) {
      logger.warn('failed to check the wake conditions of held tasks', { err })
    }
    if (timeTimer !== undefined) clearTimer(timeTimer)
    const delayMs = Math.min(Math.max(earliest - now(), 0), maxTimerDelayMs)
    timeTimer = earliest < Infinity && !isDisposed ? setTimer(run, delayMs) : undefined
  }

  return {
    run,
    schedule() {
      if (isDisposed) return
      scheduled ??= setTimer(() => {
        scheduled = undefined
        run()
      }, 0)
    },
    dispose() {
      isDisposed = true
      for (const timer of [scheduled, timeTimer]) if (timer !== undefined) clearTimer(timer)
    },
  }
}
