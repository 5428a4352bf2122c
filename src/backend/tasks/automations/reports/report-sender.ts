import { minuteMs } from '#common/schedules/time-zones.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AutomationRunVerdict } from '#backend/storage/tables/automation-runs.ts'
import type { AutomationClient } from '../service/automation-client.ts'
import { refusalOf } from '../service/automation-service.ts'

export interface SenderParts {
  backend: Pick<AutomationClient, 'reportRun'>
  logger: ScopedLogger
  /** Answers a digest of the sign-in, which differs after every sign-in and sign-out. */
  authDigest: () => string | null
  clock: { now: () => number; sleep: (ms: number, signal: AbortSignal) => Promise<void> }
}

interface Report {
  runId: string
  verdict: AutomationRunVerdict
  reason: string | null
  /** The digest under which the run was claimed. */
  claimedAs: string | null
}

type ReportResult = 'ok' | 'auth' | 'elsewhere' | 'parked' | 'permanent' | 'transient-exhausted'

class ReportsPausedError extends Error {
  override name = 'ReportsPausedError'
}

const retryDelaysMs = [1_000, 5_000, 20_000]
const probeIntervalMs = 5 * minuteMs

/**
 * Sends verdicts. While the account isn't authorized, all reports pause, except for one that is tried from time to
 * time.
 */
export function createReportSender({ backend, logger, authDigest, clock }: SenderParts, disposed: AbortSignal) {
  let pause: { since: number; digest: string | null; probe: string | null } | undefined
  /**
   * Runs that were claimed under another sign-in and can't be reported with this one, with the digest that was refused.
   */
  const parked = new Map<string, string | null>()

  /** Sends a report. Undefined when it should be tried again. */
  async function attempt({ runId, verdict, reason, claimedAs }: Report): Promise<ReportResult | undefined> {
    const digest = authDigest()
    try {
      if (pause && pause.digest !== digest) pause = undefined
      if (pause && pause.probe !== runId) throw new ReportsPausedError()
      await backend.reportRun(runId, verdict, reason)
      return 'ok'
    } catch (err) {
      if (disposed.aborted) return 'transient-exhausted'
      if (err instanceof ReportsPausedError) return 'auth'
      const refusal = refusalOf(err)
      logger.debug('an automation run report failed', { runId, err })
      if (refusal === 'auth') {
        if (digest !== authDigest()) return undefined
        pause = { since: clock.now(), digest, probe: null }
      }
      if (refusal !== 'permanent' || claimedAs === digest) return refusal
      parked.set(runId, digest)
      return 'parked'
    }
  }

  const isParked = (runId: string) => parked.has(runId) && parked.get(runId) === authDigest()

  return {
    isParked,

    async send(report: Report): Promise<ReportResult> {
      const { runId, verdict } = report
      parked.delete(runId)
      let result = await attempt(report)
      for (const delayMs of retryDelaysMs) {
        if (result) break
        await clock.sleep(delayMs, disposed)
        result = disposed.aborted ? 'transient-exhausted' : await attempt(report)
      }
      result ??= 'transient-exhausted'
      if (pause?.probe === runId && result !== 'auth') {
        if (result === 'transient-exhausted') pause.probe = null
        else {
          pause = undefined
          logger.info('resuming automation run reports after a probe', { runId, action: verdict })
        }
      }
      return result
    },

    /**
     * Chooses the report that is tried while the others pause. `waiting` are the runs with a verdict that is not being
     * sent.
     */
    chooseProbe(waiting: string[], isStillDue: (runId: string) => boolean): void {
      if (!pause) return
      if (pause.probe && !isStillDue(pause.probe)) pause.probe = null
      if (clock.now() - pause.since < probeIntervalMs) return
      pause.probe ??= waiting.find((runId) => !isParked(runId)) ?? null
    },
  }
}
