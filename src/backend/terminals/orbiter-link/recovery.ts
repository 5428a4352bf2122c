import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore } from '#backend/storage/ledger/orbiter-conversation.ts'
import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import { asError } from './errors.ts'

const recoveryVersion = 1

/** The session whose state is kept for the next back end. */
export interface RecoveryHost {
  readonly logger: ScopedLogger
  /** The Orbiter that hosts the agent; absent when none does. */
  readonly orbiterBinding?: { readonly db: OrbiterConversationStore; readonly scope: OrbiterScope }
  /** The link to the agent. Its held frames are stored before the state that they led to. */
  readonly ledger?: { commitHeldRun(): void }
  /** Whether the state is incomplete, and can't be stored now. */
  readonly holdsRecoveryWrites: boolean
  recoverySnapshot(): unknown
  pendingPromptRows(): PendingPromptRow[]
  /** Stores only the queued prompts. */
  storePendingPrompts(): void
  invalidateRecovery(error: Error): void
}

export interface RecoverySettings {
  /** Whether a transaction of the ledger is being put together, which will store the state, too. */
  batching?: boolean
  /** Detaches from the Orbiter when the state could not be stored. */
  detach?: () => void
}

/** Stores what a back end needs for continuing the session. To be called whenever that changes. */
export function persistOrbiterRecovery(host: RecoveryHost, { batching, detach }: RecoverySettings = {}): void {
  const { orbiterBinding, logger } = host
  if (!orbiterBinding) return host.storePendingPrompts()
  if (batching) return
  if (host.holdsRecoveryWrites) return host.storePendingPrompts()
  try {
    host.ledger?.commitHeldRun()
    orbiterBinding.db.setOrbiterRecoveryState({
      ...orbiterBinding.scope,
      version: recoveryVersion,
      state: host.recoverySnapshot(),
      updatedAt: new Date().toISOString(),
      pendingPrompts: host.pendingPromptRows(),
    })
  } catch (err) {
    try {
      host.storePendingPrompts()
    } catch (fallbackFailure) {
      logger.warn('pending prompt persistence fallback failed', { err: fallbackFailure })
    }
    host.invalidateRecovery(asError(err, 'Orbiter recovery persistence failed'))
    detach?.()
    throw err
  }
}
