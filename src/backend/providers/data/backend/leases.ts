import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'

/** The owner of the provider data: the signed-in account, or the local owner where there is no account service. */
export interface ProviderOwner {
  /** The owner's id, which is the same after a restart. */
  id: string
  /** A number that changes with the account and with its token. */
  tenure: number
}

/** The right to use the integrations as they are now. */
export interface IntegrationLease {
  manager: IntegrationService
  /** Updates the connections from the token service, unless that was done already. Never fails. */
  sync(force: boolean): Promise<void>
  /** Whether the account and the connections are still the same. */
  isCurrent(): boolean
}

export interface IntegrationLeases {
  acquire(): IntegrationLease
  /** Ends all leases, because the connections have changed. */
  invalidate(): void
}

/** How long a read waits for the token service. Afterwards it goes on with the stored sessions. */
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
