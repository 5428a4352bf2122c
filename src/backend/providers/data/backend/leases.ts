import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'

/** Whose provider data it is: the signed-in account, or the local owner where there is no account service. */
export interface ProviderOwner {
  /** The same after a restart. */
  id: string
  /** Changes whenever the account or its token does. */
  tenure: number
}

/** The right to use the integrations as they were when it was taken. */
export interface IntegrationLease {
  manager: IntegrationService
  /** Brings the connections up to date with the token service, unless that was done already. Never fails. */
  sync(force: boolean): Promise<void>
  /** Neither the account nor the connections have changed. */
  isCurrent(): boolean
}

export interface IntegrationLeases {
  acquire(): IntegrationLease
  /** The connections have changed: the leases taken so far end. */
  invalidate(): void
}

/** A token service that hangs must not hold up reads, which can go on with the stored sessions. */
const syncWaitMs = 10_000

export function createIntegrationLeases({
  manager,
  tenure,
}: {
  manager: IntegrationService
  tenure: () => number
}): IntegrationLeases {
  let generation = 0
  let synced: { key: string; isDone: boolean; succeeded: Promise<boolean> } | undefined

  function sync(key: string, force: boolean): Promise<boolean> {
    if (synced?.key === key && !(force && synced.isDone)) return synced.succeeded
    const succeeded = manager.syncCloudIntegrations(force).then(Boolean, () => false)
    const run = { key, isDone: false, succeeded }
    synced = run
    void succeeded.then((ok) => {
      run.isDone = true
      if (!ok && synced === run) synced = undefined
    })
    return succeeded
  }

  return {
    acquire() {
      const taken = { tenure: tenure(), generation }
      const key = JSON.stringify(taken)
      return {
        manager,
        async sync(force) {
          await waitWithTimeout(sync(key, force), syncWaitMs)
        },
        isCurrent: () => tenure() === taken.tenure && generation === taken.generation,
      }
    },
    invalidate() {
      generation++
    },
  }
}
