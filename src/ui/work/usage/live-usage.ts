import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { pageAttention } from '#ui/foundation/page-attention.ts'
import { createAttendedGate } from './attended-gate.ts'

const graceMs = 60_000

/** Stops the readings when nobody looks at the window: each one costs a request to the agent's maker. */
const gate = createAttendedGate({
  isAttended: pageAttention.isAttended,
  subscribeAttended: pageAttention.subscribe,
  setTimer: setTimeout,
  clearTimer: clearTimeout,
  graceMs,
})

interface Job {
  users: number
  stop: () => void
}
const jobsOf = new WeakMap<BackendClient, Map<string, Job>>()

/** Has the back end keep an account's usage current, until the answered function is called. */
export function keepUsageCurrent(client: BackendClient, adapterId: string, accountId: string | null): () => void {
  const jobs = jobsOf.getOrInsertComputed(client, () => new Map())
  const key = JSON.stringify([adapterId, accountId])
  const job = jobs.getOrInsertComputed(key, () => ({ users: 0, stop: startJob(client, adapterId, accountId) }))
  job.users++
  return () => {
    if (--job.users > 0) return
    jobs.delete(key)
    job.stop()
  }
}

function startJob(client: BackendClient, adapterId: string, accountId: string | null) {
  const { agent, events } = client
  let isStopped = false
  let isSubscribed = false
  let last: Promise<unknown> = Promise.resolve()
  /** Subscribes or unsubscribes, one request after another, so that the last wish decides. */
  const update = () => {
    last = last.then(async () => {
      const isWanted = !isStopped && gate.isActive()
      if (isWanted === isSubscribed) return
      isSubscribed = isWanted
      try {
        const callerId = await client.getCallerId()
        await (isWanted
          ? agent.subscribeUsage(adapterId, callerId, accountId)
          : agent.unsubscribeUsage(adapterId, callerId, accountId))
      } catch (err) {
        isSubscribed = !isWanted
        throw err
      }
    })
    logFailure('following the usage of an account', last)
    last = last.catch(() => {})
  }
  const leaveGate = gate.subscribe(update)
  // A subscription ends with its connection.
  const unsubscribe = events.onReconnect?.(() => {
    isSubscribed = false
    update()
  })
  update()
  return () => {
    isStopped = true
    leaveGate()
    unsubscribe?.()
    update()
  }
}
