import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { IntegrationService } from '../../integrations/frame/integration-service.ts'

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
  /** The same, but it fails when the token service gives no list. */
  syncStrict(): Promise<void>
  /** Neither the account nor the connections have changed. */
  isCurrent(): boolean
  isCredentialCurrent(): boolean
}

export interface IntegrationLeases {
  acquire(): Promise<IntegrationLease>
  /** The connections have changed: the leases taken so far end. */
  invalidate(): void
}

/** A token service that hangs must not hold up reads, which can go on with the stored sessions. */
const syncWaitMs = 10_000

export function createIntegrationLeases({
  loadManager,
  tenure,
}: {
  loadManager: () => Promise<IntegrationService>
  tenure: () => number
}): IntegrationLeases {
  let generation = 0
  let synced: { key: string; isDone: boolean; succeeded: Promise<boolean> } | undefined

  function sync(manager: IntegrationService, key: string, force: boolean): Promise<boolean> {
    if (synced?.key === key && !(force && synced.isDone)) return synced.succeeded
    const succeeded = manager.syncCloudIntegrations(force).then(Boolean, () => false)
    const run = (synced = { key, isDone: false, succeeded })
    void succeeded.then((ok) => {
      run.isDone = true
      if (!ok && synced === run) synced = undefined
    })
    return succeeded
  }

  return {
    async acquire() {
      const taken = { tenure: tenure(), generation }
      const key = JSON.stringify(taken)
      const manager = await loadManager()
      const isCredentialCurrent = () => tenure() === taken.tenure
      return {
        manager,
        sync: async (force) => void (await waitWithTimeout(sync(manager, key, force), syncWaitMs)),
        async syncStrict() {
          if (!(await sync(manager, key, true))) throw new Error('The provider connections could not be listed.')
        },
        isCurrent: () => isCredentialCurrent() && generation === taken.generation,
        isCredentialCurrent,
      }
    },
    invalidate: () => void generation++,
  }
}
