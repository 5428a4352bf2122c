import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import {
  findModelOption,
  findModeOption,
  isLaunchTimeOption,
  valuesOf,
  type OptionValue,
} from '#common/agents/selection/config-options.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode, SessionRecord } from '#common/session/record.ts'
import type { SettingsGroup } from '#ui/agents/settings/presets.ts'
import { defaultedSelectionFields, isEffortOption } from '#ui/agents/settings/selection.ts'
import { booleanGroupToggle, type SettingToggle } from '#ui/agents/settings/settings-parts.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AccountCapabilities } from '#ui/session/data/capabilities/adapter-capabilities.ts'
import { useSetSessionConfigOption, useSetSessionMode } from '#ui/session/view/actions/settings.ts'
import { orgCapViolation } from '#ui/session/view/failures/organisation.ts'
import { applyPendingOptions } from './apply-pending-options.ts'

type PendingConfig = Readonly<Record<string, OptionValue>>

/**
 * The mode and the options of a session. What the person chooses is shown at once; what the agent refuses goes back to what
 * it was, and a toast says so.
 */
export function useSessionOptions(
  session: SessionRecord,
  agent: AgentListEntry | undefined,
  cache: AccountCapabilities | undefined,
) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { id: sessionId, strategy } = session
  const [pendingMode, setPendingMode] = useState<string | null>(null)
  const [pendingConfig, setPendingConfig] = useState<PendingConfig>({})
  const { mutateAsync: sendMode } = useSetSessionMode()
  const { mutateAsync: sendOption } = useSetSessionConfigOption()
  const shown = applyPendingOptions(session, { pendingMode, pendingConfig, cache })
  const { availableModes = [], configOptions = [], currentModeId } = shown

  /** Until the page has the session as it is now, the choice stands. */
  async function settle(request: Promise<unknown>, forget: () => void): Promise<void> {
    // The action has told of a failure.
    await request.catch(() => {})
    const queryKey = session.archived ? queryKeys.archivedSessions() : queryKeys.agentSessions()
    await queryClient.invalidateQueries({ queryKey })
    forget()
  }
  function chooseMode(modeId: string): void {
    setPendingMode(modeId)
    void settle(sendMode({ sessionId, modeId }), () => setPendingMode((now) => (now === modeId ? null : now)))
  }
  function chooseOption(configId: string, value: OptionValue): void {
    setPendingConfig((before) => ({ ...before, [configId]: value }))
    void settle(sendOption({ sessionId, configId, value }), () =>
      setPendingConfig((now) => {
        const { [configId]: sent, ...others } = now
        return sent === value ? others : now
      }),
    )
  }

  const support = strategy === 'terminal' ? agent?.terminal : undefined
  const isOffered = (option: SessionConfigOption): boolean => {
    if (isLaunchTimeOption(option) && strategy !== 'terminal') return false
    if (!support) return true
    if (option === findModelOption(configOptions)) return support.pickers.model
    return support.pickers.config && (support.configOptionIds?.includes(option.id) ?? true)
  }
  const modeOption = findModeOption(configOptions)
  const options = configOptions.filter((option) => option !== modeOption && isOffered(option))
  const defaults = defaultedSelectionFields(
    {
      overrides: session.overrides,
      observed: session.observed,
      ownOptions: session.configOptions,
      external: session.external,
    },
    shown,
    cache,
    pendingMode,
    pendingConfig,
  )

  const groupOf = (option: SessionConfigOption): SettingsGroup => {
    const isModel = option.category === 'model'
    const isEffort = isEffortOption(option)
    const isDefault = isModel ? defaults?.model : isEffort && defaults?.effort
    return {
      id: option.id,
      label: isModel ? t('composer.settings.model') : isEffort ? t('composer.settings.effort') : option.name,
      options: valuesOf(option),
      selected: String(option.currentValue),
      ...(isDefault && {
        selectedLabel: t(isModel ? 'composer.settings.defaultModel' : 'composer.settings.defaultEffort'),
      }),
      onSelect: (value) => chooseOption(option.id, value),
    }
  }
  const selects = options.filter(({ type }) => type === 'select').map(groupOf)
  const groups: SettingsGroup[] = []
  const toggles: SettingToggle[] = options
    .filter(({ type }) => type === 'boolean')
    .map(({ currentValue, description, id, name }) => ({
      key: id,
      name,
      description: description ?? undefined,
      checked: currentValue === true,
      onChange: (checked) => chooseOption(id, checked),
    }))
  for (const group of selects) {
    const toggle = booleanGroupToggle(group)
    if (toggle) toggles.push(toggle)
    else groups.push(group)
  }
  const rank = ({ id }: SettingsGroup) => {
    const option = options.find((each) => each.id === id)
    return option?.category === 'model' ? 0 : option && isEffortOption(option) ? 1 : 2
  }

  const modes: readonly AgentMode[] =
    availableModes.length > 0 ? availableModes : valuesOf(modeOption).map(({ name, value }) => ({ id: value, name }))
  const violation = (modeId: string) =>
    orgCapViolation(t, { orgModeCap: cache?.orgModeCap }, { overrides: { modeId }, availableModes: modes, strategy }) ??
    undefined
  const selectedMode = pendingMode ?? currentModeId ?? String(modeOption?.currentValue ?? '')
  const mode: SettingsGroup | undefined =
    modes.length < 2 || support?.pickers.mode === false
      ? undefined
      : {
          id: 'mode',
          label: t('composer.settings.mode'),
          options: modes.map((each) => ({
            value: each.id,
            name: each.name,
            description: each.description ?? undefined,
            disabledReason: violation(each.id),
          })),
          selected: selectedMode,
          ...(defaults?.mode && { selectedLabel: t('composer.settings.defaultMode') }),
          onSelect: chooseMode,
        }
  return {
    shown,
    mode,
    /** Why the session's mode isn't allowed, where it isn't. */
    violation: selectedMode ? violation(selectedMode) : undefined,
    groups: groups.toSorted((one, other) => rank(one) - rank(other)),
    toggles,
  }
}
