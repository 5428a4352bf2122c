import { use } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { SessionPaneContext, type SessionTarget } from '../session-pane.ts'
import { useAccountRows, useAgentAccounts, type AccountRow } from '#ui/work/agents/use-account-data.ts'

export interface SessionSwitchOptions {
  /** Continues the conversation itself with another account of its agent. */
  onSameConversation: (row: AccountRow) => void
  /** The session whose conversation a new session continues, when it isn't this one. */
  continuationSource?: SessionRecord | undefined
  /** The session runs in another program, from which Orvane takes it over. */
  externalTakeover?: boolean
}

export interface SessionSwitchMenu extends Pick<SessionSwitchOptions, 'onSameConversation'> {
  agents: readonly AgentListEntry[]
  accounts: readonly ListedAgentAccount[]
  orderOf: (adapterId: string) => readonly (string | null)[]
  /** The accounts that can take over the conversation. */
  rows: readonly AccountRow[]
  /** Continues in a new session; undefined where none can be started. */
  onNewSession: ((target: SessionTarget) => void) | undefined
}

/** The accounts and agents with which a session can be continued. */
export function useSessionSwitchMenu(session: SessionRecord, options: SessionSwitchOptions): SessionSwitchMenu {
  const { continuationSource, externalTakeover, onSameConversation } = options
  const { accounts, agents, orderOf } = useAgentAccounts()
  const rows = useAccountRows(session, { externalTakeover }) ?? []
  const { onNewSessionFromSource: startNew, openContinuationDraft: openDraft } = use(SessionPaneContext)

  function onNewSession(target: SessionTarget): void {
    const { strategy } = session
    if (continuationSource && openDraft) openDraft(continuationSource, { ...target, strategy })
    else if (startNew) startNew(session, { ...target, ...(target.adapterId === session.adapterId && { strategy }) })
    else openDraft?.(session, target)
  }
  return {
    // The docked assistant (scope `panel`) runs only as a chat.
    agents: session.scope === 'panel' ? agents.filter(({ terminal }) => offersChat(terminal)) : agents,
    accounts,
    orderOf,
    rows,
    onSameConversation,
    onNewSession: startNew || openDraft ? onNewSession : undefined,
  }
}

const offersChat = (terminal: AgentListEntry['terminal']) => !terminal || terminal.strategies.includes('acp')
