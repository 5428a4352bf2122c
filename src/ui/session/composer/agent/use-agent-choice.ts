/*
 * Builds the picker of agents and accounts for a running or resting session. Options are made for
 * each agent, filtered to those that can be reached from here, and dropped altogether when there
 * is no real choice. A pick comes back with its continuation, which decides between moving this
 * conversation to another account and starting a new session.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionRecord } from '#common/session/record.ts'
import {
  buildAgentAccountOptions,
  decodeAgentOption,
  encodeAgentOption,
  listAddAccountTargets,
  resolveAccountSwitchContinuation,
  type AgentOption,
  type Continuation,
} from '#ui/work/agents/agent-options.ts'
import type { AgentChoice } from '#ui/agents/settings/agent-picker.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAddAgentAccount } from '#ui/work/agents/adapter-queries.ts'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { useSessionSwitchMenu, type SessionSwitchOptions } from '#ui/session/view/accounts/session-switch-menu.ts'
import { accountPlainName } from '#ui/work/agents/use-account-data.ts'

/** The agents and accounts with which a session can continue; undefined when there is no other one. */
export function useAgentChoice(session: SessionRecord, options: SessionSwitchOptions): AgentChoice | undefined {
  const t = useTranslation()
  const openAttempt = useOpenAttemptDialog()
  const addAccount = useAddAgentAccount()
  const { accounts, agents, onNewSession, onSameConversation, rows } = useSessionSwitchMenu(session, options)
  const { accountId, adapterId, adapterName } = session

  const isUsable = ({ enabled, id, installed }: AgentListEntry) => id === adapterId || (enabled && installed)
  const optionsOf = (agent: AgentListEntry) =>
    buildAgentAccountOptions({
      agent,
      accounts: accounts.filter(({ baseAdapterId }) => baseAdapterId === agent.id),
      loginLabel: accountPlainName,
    })
  const own = agents.filter(({ id }) => id === adapterId)
  // Another agent can't take over this conversation, so it is listed only where `onNewSession`
  // exists, and only when it is enabled and installed.
  const others = onNewSession ? agents.filter((agent) => agent.id !== adapterId && isUsable(agent)) : []
  // An account in one of these two states is one that the conversation can move to.
  const canMove = rows.some(({ state }) => state === 'available' || state === 'no-login')
  // Where no new session can be started, only the accounts that can take over this one are listed.
  const isReachable = (option: AgentOption) => {
    // The session's own account passes even when no row has it, so that the current choice stays
    // in the list.
    const accountOf = decodeAgentOption(option.value)?.accountId
    return onNewSession !== undefined || accountOf === accountId || rows.some((row) => row.accountId === accountOf)
  }
  const byAgent = [...own, ...others].map((agent) => optionsOf(agent).filter(isReachable))
  const all = byAgent.flat()
  // Two options alone aren't enough: without `onNewSession`, at least one account must also be
  // able to take over.
  if (all.length < 2 || (!canMove && !onNewSession)) return undefined

  // Built with the same encoding as the option values, because the two are compared as plain
  // values below.
  const selected = encodeAgentOption({ adapterId, accountId })
  function onPick({ value }: AgentOption, continuation: Continuation): void {
    if (continuation.kind === 'same-conversation') {
      const { row, signInFirst } = continuation
      // An account that needs a sign-in takes over the conversation only from `onSignedIn`; any
      // other does so right away.
      if (!signInFirst) return onSameConversation(row)
      openAttempt?.({
        prompt: { adapterId, adapterName, authMethods: [] },
        accountId: row.accountId,
        onSignedIn: () => onSameConversation(row),
      })
    }
    const pick = decodeAgentOption(value)
    if (continuation.kind === 'new-session' && pick) onNewSession?.(pick)
  }
  return {
    group: {
      id: 'agent',
      label: t('composer.settings.agent'),
      options: all,
      selected,
      selectedLabel: all.some(({ value }) => value === selected) ? undefined : adapterName,
      // Picks go through `onPick`, which needs the continuation besides the option, so there is
      // nothing to do here.
      onSelect: () => {},
    },
    byAgent,
    continuationOf: (value) => resolveAccountSwitchContinuation(adapterId, selected, value, rows),
    onPick,
    ...(openAttempt && {
      footer: {
        targets: listAddAccountTargets(all, agents, adapterId),
        // The account is created first, because the sign-in dialog needs its id.
        onAddAccount: ({ id, name }) =>
          addAccount.mutate(id, {
            onSuccess: (added) =>
              openAttempt({ prompt: { adapterId: id, adapterName: name, authMethods: [] }, accountId: added.id }),
          }),
      },
    }),
  }
}
