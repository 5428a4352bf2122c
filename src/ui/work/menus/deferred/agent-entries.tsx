/*
 * Turns agents and their accounts into menu rows that each report one pick through `onPick`. The
 * agent list is first narrowed to the usable ones, then every agent is expanded into its sorted
 * accounts, or into a single row of its own when it has none. A link to the agent settings follows
 * the rows, so the menu still offers a way on when there is nothing to pick.
 */
import { useRouter } from '@tanstack/react-router'
import { Settings2 } from 'lucide-react'
import type { ComponentType } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import { AccountSwatch } from '#ui/work/agents/account-items.tsx'
import { agentPickerRowLabel } from '#ui/work/agents/picker-rows.ts'
import type { MenuItemProps } from '#ui/components/menus/menu-parts.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentPick } from '#ui/work/agents/adapter-capabilities.ts'
import { accountIdOf, sortAccounts, useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'

interface AgentPickEntriesProps {
  item: ComponentType<MenuItemProps>
  onPick: (pick: AgentPick) => void
  /**
   * Disables only the rows that pick an agent; the settings link below them stays usable.
   */
  disabled?: boolean
  /** Called when the person goes to the settings, to close the menu. */
  onNavigate: () => void
}

/** The agents that can start a session, each with its accounts. */
export function AgentPickEntries({ item: Item, onPick, disabled = false, onNavigate }: AgentPickEntriesProps) {
  const t = useTranslation()
  const { accounts, agents, orderOf } = useAgentAccounts()
  // Both flags are needed: an agent that is installed but turned off, or turned on but not
  // installed, gets no row. When none is left, a disabled placeholder takes the place of the rows.
  const pickable = agents.filter(({ enabled, installed }) => enabled && installed)
  return (
    <>
      {pickable.length === 0 && <Item disabled>{t('taskDetail.session.noAgents')}</Item>}
      {pickable.flatMap((agent) =>
        listAccountPlaces(agent, accounts, orderOf(agent.id)).map((account) => {
          // Null both for an agent without accounts and for an account whose own id is null. The
          // row's key still tells these apart: agent `a` gives `a` in the first case and
          // `a:default` in the second.
          const accountId = account ? accountIdOf(account) : null
          return (
            <Item
              key={account ? `${agent.id}:${accountId ?? 'default'}` : agent.id}
              disabled={disabled}
              onSelect={() => onPick({ adapterId: agent.id, accountId })}
            >
              <AgentMark adapterId={agent.id} className={iconClass()} />
              {account ? <AccountEntryLabel agentName={agent.name} account={account} /> : agent.name}
            </Item>
          )
        }),
      )}
      <ManageAgentsItem item={Item} onNavigate={onNavigate} />
    </>
  )
}

/** The accounts of an agent. Undefined stands for the agent without a chosen account. */
function listAccountPlaces(
  { id }: AgentListEntry,
  accounts: readonly ListedAgentAccount[],
  order: readonly (string | null)[],
): (ListedAgentAccount | undefined)[] {
  const own = accounts.filter(({ baseAdapterId }) => baseAdapterId === id)
  // The list is never empty, because the caller makes one row per element: an agent with two
  // accounts gives two rows, and one without accounts still gives one.
  return own.length > 0 ? sortAccounts(own, order) : [undefined]
}

function AccountEntryLabel({ agentName, account }: { agentName: string; account: ListedAgentAccount }) {
  const option = { value: '', name: agentName, account }
  // Parts without text are dropped before joining, so a label with no status ends after `primary`
  // and has no stray dot.
  const { lead, primary, status } = agentPickerRowLabel({ adapterName: agentName, form: 'qualified', option })
  return (
    <>
      {[lead, primary, status].filter(Boolean).join(' · ')}
      <AccountSwatch account={account} />
    </>
  )
}

function ManageAgentsItem({ item: Item, onNavigate }: Pick<AgentPickEntriesProps, 'item' | 'onNavigate'>) {
  const t = useTranslation()
  const router = useRouter()
  // Where the page directory lacks the agent settings, the link would lead nowhere, so it is left
  // out.
  if (!usePages().has('settings-agents')) return null
  return (
    <Item
      handsOffFocus
      onSelect={() => {
        // The menu is told to close before the navigation starts, and nothing waits for the
        // navigation to finish.
        onNavigate()
        void toPlace(router, 'settings', { to: '/settings/agents' })
      }}
    >
      <Settings2 aria-hidden className={iconClass()} />
      {t('taskDetail.session.manageAgents')}
    </Item>
  )
}
