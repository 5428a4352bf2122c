import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InsightsStore } from '../store/insights-store.ts'

const tickMs = 15_000
/** A timer that is late by more than this means that the machine slept; a busy machine delays it by less. */
const sleepMs = 60_000
const ticksPerNote = 4

/** Notes when the machine slept and when no back end ran, so that neither counts as work of an agent. */
export function watchAwakeTimes({
  store,
  now,
  logger,
}: {
  store: Pick<InsightsStore, 'addPause' | 'getMeta' | 'setMeta'>
  now: () => number
  logger: ScopedLogger
}): () => void {
  const attempt = (write: () => void) => {
    try {
      write()
    } catch (err) {
      logger.warn('insights pause not recorded', { err })
    }
  }
  let last = now()
  attempt(() => {
    const before = store.getMeta('awake_at')
    if (store.getMeta('pauses_noted_since') === null) store.setMeta('pauses_noted_since', String(last))
    else if (before !== null && Number(before) < last) store.addPause([Number(before), last])
    store.setMeta('awake_at', String(last))
  })

  let ticks = 0
  const timer = setInterval(() => {
    const [before, time] = [last, now()]
    last = time
    const hasSlept = time - before > sleepMs
    ticks += 1
    if (!hasSlept && ticks % ticksPerNote > 0) return
    attempt(() => {
      if (hasSlept) store.addPause([before, time])
      store.setMeta('awake_at', String(time))
    })
  }, tickMs).unref()

  return () => {
    clearInterval(timer)
    attempt(() => store.setMeta('awake_at', String(now())))
  }
}
