/*
 * Builds the object through which a transport reads and changes its chat session without holding
 * the session itself. Some members hand on to the queue, steering and snapshot modules, others
 * read or set fields of the session directly. What is staged for an outgoing request ends up in
 * the session, from which the recovery snapshot is taken.
 */
import { methods } from '@agentclientprotocol/sdk/unstable'
import { createClient } from '../agent/agent-requests.ts'
import type { OrbiterTransportHost } from './orbiter-transport.ts'
import { pendingPromptRows, publishStored, settleDelivery } from '../queue/prompt-queue.ts'
import type { QueuedPromptEntry } from '../queue/queued-prompt.ts'
import { recoverySnapshotOf } from './recovery-snapshot.ts'
import type { ChatSession } from '../state.ts'
import { stageOrbiterSteeringRequest, steeringMethod } from '../queue/steering.ts'

/** The functions by which a transport calls back into its session. */
export function transportHostOf(session: ChatSession): OrbiterTransportHost<QueuedPromptEntry> {
  const { services, logger, id } = session
  return {
    logger,
    handlers: createClient(session),
    // A getter, like the three after it: the session's field is read at each access, so a value
    // set after this object was made is still seen.
    get orbiterBinding() {
      return session.orbiterBinding
    },
    get ledger() {
      return session.transport.ledger
    },
    get isLetGo() {
      return session.isLetGo
    },
    get holdsRecoveryWrites() {
      return session.holdsRecoveryWrites
    },
    recoverySnapshot: () => recoverySnapshotOf(session),
    pendingPromptRows: () => pendingPromptRows(session),
    storePendingPrompts() {
      if (!session.ephemeralProbe) services.database.replaceSessionPendingPrompts(id, pendingPromptRows(session))
    },
    invalidateRecovery(error) {
      session.orbiterRecoveryInvalidated = error
      logger.error('the state of a hosted session could not be stored', { sessionId: id, err: error })
    },
    // `written` is undefined when no prompt is in flight.
    commitInjectedBlocks: (entry, options) =>
      session.injectedBlocks.commit(entry.injected, { ...options, written: session.inFlightPrompt?.written.promise }),
    settleAbsorbed: (entry) => settleDelivery(session, entry, { dispatched: true }),
    publishStored(updates) {
      // One time for the whole batch, so updates published together carry the same `at`.
      const at = new Date().toISOString()
      publishStored(
        session,
        updates.map((update) => ({ update, at })),
      )
    },
    stageRequest(request) {
      if (request.method === steeringMethod) {
        stageOrbiterSteeringRequest(session, request)
        // Comes after staging, so that what staging changed in the session can be part of what is
        // stored.
        session.transport.persistRecovery()
      } else if (request.method === methods.agent.session.prompt && session.inFlightPrompt) {
        // The snapshot keeps this id with the turn. After a restart it finds the prompt's ledger
        // entry; a turn without it would be taken as ended.
        session.inFlightPrompt.rpcId = request.id
      }
    },
    withRequest(requestId, restoredAt, run) {
      session.orbiterRequestId = requestId
      session.orbiterRestoredReceivedAt = restoredAt
      try {
        // The two fields are cleared as soon as `run` returns or throws. If it returns a promise,
        // code after its first wait no longer sees them.
        return run()
      } finally {
        session.orbiterRequestId = undefined
        session.orbiterRestoredReceivedAt = undefined
      }
    },
  }
}
