/*
 * Lets a person choose the agent and account for a session that hasn't begun, and feeds the shared
 * picker with what it needs for that. Agents and accounts from the queries become options, and the
 * current pick is matched against them to find the text on the button. Each way to choose ends in
 * `onPick`: a row of the menu, a newly added account, or an agent that one of the two dialogs has
 * just installed or added.
 */
import { useState } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAddAgentAccount } from '#ui/work/agents/adapter-queries.ts'
import type { AgentPick } from '#ui/work/agents/adapter-capabilities.ts'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { accountPlainName, useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { AddAgentDialog } from '../install/add-agent-dialog.tsx'
import { InstallAgentsDialog } from '../install/install-agents-dialog.tsx'
import { isStartable } from '../startable-agents.ts'
import {
  buildAgentAccountOptions,
  decodeAgentOption,
  encodeAgentOption,
  listAddAccountTargets,
} from '#ui/work/agents/agent-options.ts'
import { AgentPicker, type InheritChoice } from './agent-picker.tsx'

interface LaunchAgentPickerProps {
  /** Null: nobody has chosen an agent yet. */
  pick: AgentPick | null
  onPick: (pick: AgentPick) => void
  /** The entry that leaves the choice to the default; missing where an agent has to be chosen. */
  inherit?: Pick<InheritChoice, 'label' | 'description' | 'onSelect'> | undefined
}

/** The agent and account that are to run a new session. Agents that are missing here are installed or added from it. */
export function LaunchAgentPicker({ pick, onPick, inherit }: LaunchAgentPickerProps) {
  const t = useTranslation()
  const { accounts, areAccountsKnown, agents } = useAgentAccounts()
  // One state for both dialogs, so they can't be open together; adding an own agent from the
  // install dialog swaps one for the other.
  const [dialog, setDialog] = useState<'install' | 'add' | null>(null)
  const addAccount = useAddAgentAccount()
  const openSignIn = useOpenAttemptDialog()

  // The picked agent is kept even if it has been disabled, and below even if it can't be started,
  // so that the button can still name it. In the latter case its options carry a reason for being
  // disabled.
  const enabled = agents.filter((agent) => agent.enabled || agent.id === pick?.adapterId)
  const byAgent = enabled
    .filter((agent) => isStartable(agent) || agent.id === pick?.adapterId)
    .map((agent) =>
      buildAgentAccountOptions({
        agent,
        accounts: accounts.filter(({ baseAdapterId }) => baseAdapterId === agent.id),
        loginLabel: accountPlainName,
        disabledReason: isStartable(agent) ? undefined : t('agentInstall.notInstalled'),
      }),
    )
  const options = byAgent.flat()
  const selected = pick ? encodeAgentOption(pick) : ''
  // A newly installed or added agent is picked without an account.
  const choose = (adapterId: string) => onPick({ adapterId, accountId: null })
  const close = () => setDialog(null)

  const current = options.find(({ value }) => value === selected)
  const name = current?.adapterName ?? enabled.find(({ id }) => id === pick?.adapterId)?.name
  // The account is added only where it says more than the agent's name, as in "Agent One · home".
  const account = current?.groupName && current.name !== name ? ` · ${current.name}` : ''
  // Waits until the accounts are known, or a valid account would be reported as missing while they
  // load. The account must also belong to the picked agent; a matching id alone isn't enough.
  const isAccountMissing =
    areAccountsKnown &&
    Boolean(pick?.accountId) &&
    !accounts.some(({ id, baseAdapterId }) => id === pick?.accountId && baseAdapterId === pick.adapterId)
  const named = name && (isAccountMissing ? t('composer.settings.accountNotFound', { name }) : name + account)
  // An empty agent list proves nothing about the pick, so it doesn't count as removed then.
  const isRemoved = pick !== null && agents.length > 0
  const unnamed = t(isRemoved ? 'composer.settings.agentRemoved' : 'composer.settings.chooseAgent')
  return (
    <>
      <AgentPicker
        variant="ghost"
        choice={{
          group: {
            id: 'agent',
            label: t('composer.settings.agent'),
            options,
            selected,
            selectedLabel: named ?? inherit?.label ?? unnamed,
            // Stays empty because the rows of the picker report through `onPick` below.
            onSelect() {},
          },
          byAgent,
          inherit: inherit && { ...inherit, selected: pick === null },
          // No conversation exists yet that could be broken off, so the picker never asks for
          // consent here.
          continuationOf: () => ({ kind: 'current' }),
          onPick({ value }) {
            const next = decodeAgentOption(value)
            if (next) onPick(next)
          },
          footer: {
            targets: openSignIn ? listAddAccountTargets(options, agents, pick?.adapterId ?? null) : [],
            // The account has to exist before it can be picked or signed in to, so both wait for
            // the mutation to succeed. If it fails, the pick stays as it was.
            onAddAccount: ({ id: adapterId, name: adapterName }) =>
              addAccount.mutate(adapterId, {
                onSuccess({ id: accountId }) {
                  onPick({ adapterId, accountId })
                  openSignIn?.({ prompt: { adapterId, adapterName, authMethods: [] }, accountId })
                },
              }),
            onInstallAgent: enabled.every(isStartable) ? undefined : () => setDialog('install'),
            onAddAgent: () => setDialog('add'),
          },
        }}
      />
      {dialog === 'install' && (
        <InstallAgentsDialog onClose={close} onInstalled={choose} onAddOwn={() => setDialog('add')} />
      )}
      <AddAgentDialog open={dialog === 'add'} onClose={close} onAdded={choose} />
    </>
  )
}
