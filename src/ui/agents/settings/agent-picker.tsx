/*
 * Draws the menu in which a prompt's agent and account are chosen. The options become rows, the
 * search text thins them out, and the dropdown that hosts them supplies both that text and the
 * function that closes it. Picking a row first asks the caller whether the session can go on with
 * it. If it can, the menu closes and the pick is reported; if not, the row is kept in state and a
 * confirmation takes the place of the list. Rows for adding accounts or agents can follow below,
 * and using one of them closes the menu as well.
 */
import { Check, Download, Gauge, Plus, UserPlus } from 'lucide-react'
import { useState } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { PickerActionRow, PickerItemText } from '#ui/components/menus/picker.tsx'
import type { ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { CommandItem, matchesSearch } from '#ui/components/surfaces/command-list.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AgentAccountLabel } from '../accounts/account-label.tsx'
import { AccountUsageSlot } from '#ui/work/usage/usage-meter.tsx'
import { useTurnOnUsageChecks } from '#ui/work/usage/usage-parts.tsx'
import { useUsageSupport } from '#ui/work/usage/use-agent-usage.ts'
import { decodeAgentOption, type AgentOption, type Continuation } from '#ui/work/agents/agent-options.ts'
import { buildAgentPickerRows, inheritAgentRows, type AgentRow } from '#ui/work/agents/picker-rows.ts'
import type { SettingsGroup } from './presets.ts'
import { NewSessionConfirm, SettingsGroupDropdown } from './settings-parts.tsx'
import styles from './settings.module.css'

/**
 * `group` and `byAgent` have to describe the same options: the rows are built from `byAgent`,
 * while the check mark and the usage support are taken from `group`.
 */
export interface AgentChoice {
  /** The entry that leaves the choice of an agent to the default; missing where an agent has to be chosen. */
  inherit?: InheritChoice | undefined
  /** All options; the current one is selected. */
  group: SettingsGroup<AgentOption>
  /** The options of the group, grouped by agent. */
  byAgent: readonly (readonly AgentOption[])[]
  /** Whether the session can go on with this option, or a new one has to start. */
  continuationOf: (value: string) => Continuation
  /** Runs once the person has agreed to a new session, or at once where none is needed. */
  onPick: (option: AgentOption, continuation: Continuation) => void
  /**
   * `onClose` is left out because the picker passes the dropdown's own close function.
   */
  footer?: Omit<AgentPickerFooterRowsProps, 'onClose'>
}

/**
 * `selected` draws a check mark independently of `group.selected`, so the caller has to keep the
 * two from holding at once.
 */
export interface InheritChoice {
  label: string
  description: string
  selected: boolean
  onSelect: () => void
}

/** The agent and account of a prompt. What the conversation itself can't follow is asked about in the menu's place. */
export function AgentPicker({ choice, variant }: { choice: AgentChoice } & Pick<ButtonProps, 'variant'>) {
  const t = useTranslation()
  const { byAgent, continuationOf, footer, group, inherit, onPick } = choice
  // The row that waits for consent to a new session; null while the list is shown.
  const [asked, ask] = useState<AgentRow | null>(null)
  // An option that can't be decoded adds nothing, and the set keeps one id per agent: three
  // accounts of one agent give a single entry.
  const adapterIds = [...new Set(group.options.flatMap(({ value }) => decodeAgentOption(value)?.adapterId ?? []))]
  const { canTurnOn, supportsUsage, usageEnabled } = useUsageSupport(adapterIds)
  const turnOnUsage = useTurnOnUsageChecks()

  function renderItems(search: string, close: () => void) {
    if (asked) {
      // Clears the question as well as closing the menu; otherwise the next opening would begin
      // with the old confirmation instead of the list.
      const end = () => {
        ask(null)
        close()
      }
      return (
        <NewSessionConfirm
          reason={t('composer.agentPicker.otherAgent', { name: asked.option.name })}
          onBack={() => ask(null)}
          onContinue={() => {
            end()
            // The kind is given outright, since the person has just agreed to it and
            // `continuationOf` need not be asked again.
            onPick(asked.option, { kind: 'new-session' })
          }}
        />
      )
    }
    const agentRows = buildAgentPickerRows(byAgent, search !== '')
    // The entry for the default comes before the agents. Rows without a `searchText` pass every
    // search, so the empty message below appears only when not even one of those is left.
    const rows = [
      ...(inherit ? inheritAgentRows(inherit.label, inherit.description, inherit.onSelect) : []),
      ...agentRows,
    ].filter((row) => !('searchText' in row) || matchesSearch(row.searchText, search))
    return (
      <>
        {rows.map((row) => {
          if (row.kind === 'divider') return <hr key={row.key} className={styles.divider} />
          if (row.kind === 'heading') {
            return (
              <p key={row.key} className={styles.heading}>
                {row.label}
              </p>
            )
          }
          // This entry doesn't go through `continuationOf`: it closes the menu and runs its own
          // handler without a question.
          if (row.kind === 'inherit') {
            return (
              <CommandItem
                key={row.key}
                value={row.searchText}
                onSelect={() => {
                  close()
                  row.onSelect()
                }}
              >
                <PickerItemText name={row.label} description={row.description} />
                {inherit?.selected && <Check aria-hidden className={iconClass()} />}
              </CommandItem>
            )
          }
          // The returns above have dealt with the other kinds, so only rows of an agent or account
          // get here.
          const { accountId, adapterId, form, option } = row
          return (
            <CommandItem
              key={row.key}
              value={row.searchText}
              disabled={option.disabledReason !== undefined}
              className={mergeClassNames(form === 'indented' && styles.indented)}
              onSelect={() => {
                const continuation = continuationOf(option.value)
                // Returns before `close()`, so the menu stays open and the next render shows the
                // confirmation in it.
                if (continuation.kind === 'new-session') return ask(row)
                close()
                onPick(option, continuation)
              }}
            >
              <AgentAccountLabel row={row} />
              {option.account && supportsUsage(adapterId) && (
                <AccountUsageSlot {...{ adapterId, accountId, usageEnabled }} shown />
              )}
              {option.value === group.selected && <Check aria-hidden className={iconClass()} />}
            </CommandItem>
          )
        })}
        {rows.length === 0 && (
          <p className={styles.empty}>
            {t(search === '' ? 'composer.settings.noAgents' : 'composer.settings.noResults')}
          </p>
        )}
        {canTurnOn && (
          <PickerActionRow icon={<Gauge aria-hidden />} label={t('chat.usage.turnOnChecks')} onSelect={turnOnUsage} />
        )}
        {footer && <AgentPickerFooterRows {...footer} onClose={close} />}
      </>
    )
  }
  return <SettingsGroupDropdown group={group} renderItems={renderItems} variant={variant} />
}

interface AgentPickerFooterRowsProps {
  /** The agents that take another account. */
  targets: readonly Pick<AgentListEntry, 'id' | 'name'>[]
  /**
   * Without this handler `targets` gives no rows, however many agents it holds.
   */
  onAddAccount?: (agent: Pick<AgentListEntry, 'id' | 'name'>) => void
  onInstallAgent?: (() => void) | undefined
  /** Makes a program that Orvane doesn't know an agent. */
  onAddAgent?: () => void
  onClose: () => void
}

/** What else can be done below the agents; nothing without anything to do. */
export function AgentPickerFooterRows(props: AgentPickerFooterRowsProps) {
  const { targets, onAddAccount, onAddAgent, onInstallAgent, onClose } = props
  const t = useTranslation()
  // A missing handler leaves `undefined` in the list, which the filter at the end removes. Two
  // targets with only `onAddAgent` beside them thus give three rows: two for accounts, then the
  // one for adding an agent.
  const rows = [
    ...(onAddAccount ? targets : []).map((agent) => ({
      key: agent.id,
      icon: <UserPlus aria-hidden />,
      label: t('composer.settings.addAccount', { name: agent.name }),
      onSelect: () => onAddAccount?.(agent),
    })),
    onInstallAgent && {
      key: 'install',
      icon: <Download aria-hidden />,
      label: t('composer.settings.installAgent'),
      onSelect: onInstallAgent,
    },
    onAddAgent && {
      key: 'add',
      icon: <Plus aria-hidden />,
      label: t('agentInstall.add'),
      onSelect: onAddAgent,
    },
  ].filter((row) => row !== undefined)
  // The divider belongs to whichever row comes first, so it parts the footer from the agents even
  // if no account can be added. `key` is taken out because React wants it passed directly and not
  // in a spread.
  return rows.map(({ key, ...row }, place) => (
    <PickerActionRow key={key} {...row} divider={place === 0} onAfterSelect={onClose} />
  ))
}
