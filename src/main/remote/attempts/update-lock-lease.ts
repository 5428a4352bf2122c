/*
 * Takes the update lock on a host and keeps it alive until it is released. Each take makes a claim
 * with a fresh owner and notes it in the ledger before asking the host; the note goes when the
 * lock is released or was clearly not given. A lease then refreshes the lock on a timer, and its
 * release is retried in the background if the host cannot be reached. What is still noted after a
 * crash lets a later run give the lock back.
 */
import { randomUUID } from 'node:crypto'
import { hostname } from 'node:os'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { abortError } from '#backend/foundation/processes/sleep.ts'
import type { UpdateLockClaim } from '#backend/remote/connection-resolver.ts'
import type { OnProgress } from '#backend/remote/install/staged-command.ts'
import type { UpdateLockClient, UpdateLockHolder } from '#backend/remote/install/update-lock.ts'
import type { ConnectCredentials } from '#backend/remote/ssh/askpass/credentials.ts'
import type { LockLedger } from './held-update-locks.ts'

export interface LockContext {
  lockClient: UpdateLockClient
  config: ConnectionConfig
  credentials: ConnectCredentials
}

export interface LockTimers {
  /** Well within the time after which others take the lock for dead. */
  heartbeatMs: number
  releaseRetriesMs: readonly number[]
}

/**
 * A release that keeps failing is tried five times in all: at once, then after waits of 1, 5, 15
 * and 30 seconds, each counted from the failure before.
 */
export const standardLockTimers: LockTimers = {
  heartbeatMs: 30_000,
  releaseRetriesMs: [1_000, 5_000, 15_000, 30_000],
}

export interface UpdateLockLease {
  readonly owner: string
  /** Somebody else had the lock until now, and may have changed what is installed. */
  readonly waitedForOther: boolean
  /**
   * Leaves the lock on the host and its note in the ledger.
   */
  stopHeartbeat(): void
  /**
   * Settles after the first try, whether or not the host could be reached.
   */
  release(): Promise<void>
}

export type TakeOutcome =
  | { kind: 'acquired'; lease: UpdateLockLease }
  | { kind: 'held'; holder: UpdateLockHolder }
  | { kind: 'unavailable'; error: unknown }

interface TakeOptions {
  signal?: AbortSignal
  ledger: LockLedger
  timers?: LockTimers
}

/**
 * Counts only answers that name neither a success nor a holder; any other outcome ends the loop at
 * once.
 */
const maxAttempts = 3

export const createClaim = (): UpdateLockClaim => ({
  owner: `orvane-${randomUUID()}`,
  host: hostname(),
  startedAt: new Date().toISOString(),
})

export const nameOf = ({ name, id }: ConnectionConfig): string => name || id

/** @uncalled */
export async function tryTakeUpdateLock(
  context: LockContext,
  { signal, ledger, timers = standardLockTimers }: TakeOptions,
): Promise<TakeOutcome> {
  const { lockClient, config, credentials } = context
  const claim = createClaim()
  // Noted before the host is asked, since a crash right after the take would otherwise leave a
  // lock that no later run knows of.
  ledger.record(claim.owner)
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    if (signal?.aborted) {
      ledger.forget(claim.owner)
      throw abortError(signal)
    }
    try {
      const taken = await lockClient.tryAcquire(config, credentials, claim, signal)
      if (taken.acquired)
        return { kind: 'acquired', lease: makeUpdateLockLease(context, claim.owner, false, ledger, timers) }
      if (taken.holder) {
        ledger.forget(claim.owner)
        return { kind: 'held', holder: taken.holder }
      }
    } catch (error) {
      // The note stays after an error, because the host may have taken the claim before the answer
      // was lost.
      if (signal?.aborted) throw abortError(signal)
      return { kind: 'unavailable', error }
    }
  }
  ledger.forget(claim.owner)
  return { kind: 'unavailable', error: new Error(`could not take the update lock after ${maxAttempts} attempts`) }
}

/** Takes a host's update lock. Undefined when the host gives none: the connect goes on without. */
export async function takeUpdateLock(
  context: LockContext,
  { signal, ledger, timers = standardLockTimers, onProgress }: TakeOptions & { onProgress?: OnProgress },
): Promise<UpdateLockLease | undefined> {
  if (signal?.aborted) throw abortError(signal)
  const { lockClient, config, credentials } = context
  const claim = createClaim()
  ledger.record(claim.owner)
  try {
    const options = { ...(signal && { signal }), ...(onProgress && { onProgress }) }
    const { waited } = await lockClient.acquire(config, credentials, claim, options)
    return makeUpdateLockLease(context, claim.owner, waited, ledger, timers)
  } catch (err) {
    // An abort has to stop the connect, whereas any other failure lets it go on without a lock.
    // The note stays in both cases.
    if (signal?.aborted) throw abortError(signal)
    console.error(
      `[update-lock] could not take the update lock for ${nameOf(config)}; proceeding without it: ${errorMessage(err)}`,
    )
    return undefined
  }
}

function makeUpdateLockLease(
  { lockClient, config, credentials }: LockContext,
  owner: string,
  waitedForOther: boolean,
  ledger: LockLedger,
  { heartbeatMs, releaseRetriesMs }: LockTimers,
): UpdateLockLease {
  const name = nameOf(config)
  let isRefreshing = false
  let hasLost = false
  let isStopped = false
  let releasing: Promise<void> | undefined

  async function refresh() {
    // A slow refresh makes later beats drop out instead of piling up.
    if (isRefreshing || isStopped) return
    isRefreshing = true
    try {
      const isOurs = await lockClient.refresh(config, credentials, owner)
      // `isStopped` is checked again because a release may have come during the wait, after which
      // a missing lock is expected. A loss is logged once.
      if (!isOurs && !hasLost && !isStopped) {
        hasLost = true
        console.error(`[update-lock] lost the update lock for ${name}`)
      }
    } catch (err) {
      if (!isStopped) console.error(`[update-lock] heartbeat for ${name} failed: ${errorMessage(err)}`)
    } finally {
      isRefreshing = false
    }
  }
  // `unref` keeps the timer from holding the process open.
  const heartbeat = setInterval(() => void refresh(), heartbeatMs).unref()

  async function releaseOnHost() {
    await lockClient.release(config, credentials, owner)
    // Reached only if the host's release did not throw, so a failed one stays noted.
    ledger.forget(owner)
  }
  function retry(index: number) {
    const delayMs = releaseRetriesMs[index]
    // Past the last delay: with four of them, `retry(4)` gives up. The note stays in the ledger.
    if (delayMs === undefined) {
      console.error(`[update-lock] gave up releasing the update lock for ${name}; it goes stale on its own`)
      return
    }
    setTimeout(() => {
      releaseOnHost().catch((err: unknown) => {
        console.error(
          `[update-lock] retry ${index + 1} to release the update lock for ${name} failed: ${errorMessage(err)}`,
        )
        retry(index + 1)
      })
    }, delayMs).unref()
  }
  function stopHeartbeat() {
    isStopped = true
    clearInterval(heartbeat)
  }

  return {
    owner,
    waitedForOther,
    stopHeartbeat,
    release() {
      stopHeartbeat()
      // Repeated calls share one promise and so one round of retries. The catch makes it resolve,
      // and the retries are not waited for.
      releasing ??= releaseOnHost().catch((err: unknown) => {
        console.error(
          `[update-lock] could not release the update lock for ${name}; retrying in the background: ${errorMessage(err)}`,
        )
        retry(0)
      })
      return releasing
    },
  }
}
