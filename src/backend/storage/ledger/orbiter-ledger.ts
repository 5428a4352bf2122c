import type { PendingPromptStore } from '../pending-prompts.ts'
import type { SessionLogStore } from '../session-log/session-log.ts'
import type { TableContext } from '../table-context.ts'
import { createLedgerTransaction } from './ledger-transaction.ts'
import { createOrbiterConversationStore, type OrbiterConversationStore } from './orbiter-conversation.ts'
import { createOrbiterSessionStore, type OrbiterSessionStore } from './orbiter-sessions.ts'

/**
 * The back end's durable side of its conversations with Orbiters. Every line is stored here with its effects before it
 * is sent, shown or acknowledged, so that a back end that starts again can go on where the last one stopped.
 */
export type OrbiterLedgerStore = OrbiterSessionStore & OrbiterConversationStore

export function createOrbiterLedgerStore(
  context: TableContext,
  session: Pick<SessionLogStore, 'appendSessionUpdate'> & Pick<PendingPromptStore, 'replaceSessionPendingPrompts'>,
): OrbiterLedgerStore {
  const ledger = createLedgerTransaction(context)
  return { ...createOrbiterSessionStore(context, ledger), ...createOrbiterConversationStore(context, ledger, session) }
}
