import { useEffect } from 'react'
import { isLaunchTimeOption, type OptionValue } from '#common/agents/selection/config-options.ts'
import {
  agentPresetsKey,
  parseAgentPresets,
  toSelectionOverrides,
  type LaunchOptions,
} from '#common/agents/selection/launch-options.ts'
import { resolveConfigOptions } from '#common/agents/selection/resolve-config-options.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSettingsPanel } from './agent-settings-panel.ts'
import { OrgModeBlockedLine } from './org-mode-blocked-line.tsx'
import {
  noLaunchOverrides,
  overridesFromSelection,
  withPresetAsSaved,
  type SessionLaunchOverrides,
} from '#ui/work/agents/launch-choice.ts'
import { readStoredLaunchChoice } from './stored-launch-choice.ts'
import { useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { ManageMcpServers } from '../mcp/manage-mcp-servers.tsx'
import { useMcpToggles, withMcpSwitch } from '../mcp/mcp-toggles.ts'
import type { PendingMcpLaunch } from '../mcp/use-mcp-changes.ts'
import { ComposerAgentSettings } from './composer-agent-settings.tsx'
import { LaunchAgentPicker } from './launch-agent-picker.tsx'
import { buildOptionGroups } from './option-groups.ts'
import { summarizePicks } from './picks-summary.ts'
import { defaultedSelectionFields, reconcileCatalogSelection } from './selection.ts'
import { SettingRow, SettingsGroupDropdown } from './settings-parts.tsx'
import { strategyGroup } from './strategy-group.ts'
import { useAppliedEffort } from './use-applied-effort.ts'
import { useLaunchCatalog } from './use-launch-catalog.ts'
import { useLaunchPresets } from './use-launch-presets.ts'

export interface LaunchAgentSettingsProps {
  /** The chosen agent, account and options. Without an agent, the person is asked to choose one. */
  value: SessionLaunchOverrides
  /** Called when the person picks something. */
  onChange: (value: SessionLaunchOverrides, picked: 'agent' | 'option') => void
  /** Called with the choices that remain when the account turns out not to offer all of them. */
  onCorrect: (value: SessionLaunchOverrides) => void
  /** Chat or terminal; undefined for the agent's default. */
  strategy: SessionStrategy | undefined
  /** Null where the value is stored for later sessions: it holds neither the strategy nor MCP servers. */
  onStrategyChange: ((strategy: SessionStrategy) => void) | null
  /** Where the agent will work, if that is there already: its MCP servers can depend on it. */
  worktreePath: string | undefined
  /** The repository whose own settings hold for the agent. */
  repoId: string | null
  /** Set where a preset itself is edited. */
  hidesPresets?: boolean
  /**
   * For automations and actions: the entry for running whatever agent is the default. Without it, an agent has to be
   * chosen.
   */
  inherit?: { label: string; description: string }
}

/** The button and panel that choose the agent, account and settings of a session before it starts. */
export function LaunchAgentSettings(props: LaunchAgentSettingsProps) {
  const { value, onChange, onCorrect, onStrategyChange, worktreePath, repoId, hidesPresets = false, inherit } = props
  const t = useTranslation()
  const { agents, strategyOf } = useAgentAccounts()
  const { accountId, adapterIdOverride, presetId } = value
  const adapterId = adapterIdOverride ?? ''
  const agent = agents.find(({ id }) => id === adapterId)
  const strategy = props.strategy ?? strategyOf(adapterId)
  const { catalog, isProbing } = useLaunchCatalog({ adapterId, accountId })
  const applied = useAppliedEffort({ adapterId, accountId, repoId })

  const corrected = reconcileCatalogSelection(catalog, value, {
    isProbing,
    terminalLaunch: strategy === 'terminal',
    presetChosen: presetId !== null,
  })
  useEffect(() => {
    if (corrected) onCorrect({ ...value, ...corrected })
  })

  const pickOption = (change: Partial<LaunchOptions>) =>
    onChange({ ...value, ...change, ...(presetId !== null && { presetEdited: true }) }, 'option')
  function onOption(option: SessionConfigOption, chosen: OptionValue): void {
    if (option.category === 'model') return pickOption({ modelId: String(chosen) })
    const member = isLaunchTimeOption(option) ? 'launchConfigOverrides' : 'configOverrides'
    pickOption({ [member]: { ...value[member], [option.id]: chosen } })
  }
  const overrides = toSelectionOverrides(value)
  const offered = catalog ? resolveConfigOptions(catalog, overrides) : undefined
  /** A new mode drops the `permissions` options that were picked with the earlier one: they must not outlast it. */
  function onMode(modeId: string): void {
    if (value.modeId === null) return pickOption({ modeId })
    const grants = offered?.configOptions.filter(({ category }) => category === 'permissions') ?? []
    const kept = Object.entries(value.configOverrides).filter(([id]) => !grants.some((option) => option.id === id))
    pickOption({ modeId, configOverrides: Object.fromEntries(kept) })
  }
  const { freedom, groups, mode, toggles, violation } = buildOptionGroups({
    t,
    configOptions: offered?.configOptions ?? [],
    availableModes: offered?.availableModes ?? [],
    currentModeId: (value.modeId === null ? applied.modeId : undefined) ?? offered?.currentModeId,
    strategy,
    agent,
    defaults: defaultedSelectionFields({ overrides }, offered ?? {}, catalog, null, {}),
    effortByModel: applied.effortByModel,
    orgModeCap: catalog?.orgModeCap,
    onMode,
    onOption,
  })

  const { agentControls, onAgentSettingsOpenChange } = useAgentSettingsPanel(
    { mcpSelection: agent ? { adapterId, accountId } : null, onRevalidateCapabilities: applied.refresh },
    { worktreePath: worktreePath ?? null },
  )
  const { mcp } = agentControls
  const target = { adapterId, accountId, cwd: worktreePath ?? null }
  const launch: PendingMcpLaunch = {
    overrides: value.mcpServers ?? {},
    onChange: (name, isOn) => pickOption({ mcpServers: withMcpSwitch(value.mcpServers, name, isOn) }),
  }
  const servers = useMcpToggles(mcp, target, { launch })
  const runsIn = onStrategyChange ? strategyGroup(t, agent, strategy, onStrategyChange) : undefined
  const { value: savedPresets } = useAppSetting(agentPresetsKey)
  const presets = useLaunchPresets(agent, value, (next) => onChange(next, 'option'))
  const isReading = !catalog && isProbing
  const more = (isReading || runsIn || violation) && (
    <>
      {isReading && <LoadingStatus label={t('composer.settings.loading')} />}
      {runsIn && (
        <SettingRow label={t('session.strategySwitch.label')}>
          <SettingsGroupDropdown group={runsIn} />
        </SettingRow>
      )}
      {violation && <OrgModeBlockedLine sentence={violation} />}
    </>
  )
  return (
    <>
      <LaunchAgentPicker
        pick={adapterIdOverride === null ? null : { adapterId: adapterIdOverride, accountId }}
        inherit={inherit && { ...inherit, onSelect: () => onChange(noLaunchOverrides, 'agent') }}
        // Each agent and account gets back what it was last used with.
        onPick={(pick) => {
          const { mcpServers, ...lastUsed } = overridesFromSelection(pick, readStoredLaunchChoice())
          if (inherit) {
            // Settings that can be inherited are for work that nobody watches, so permissions from a conversation don't
            // count.
            const { adapterIdOverride: chosen, accountId: account, modelId } = lastUsed
            return onChange({ ...noLaunchOverrides, adapterIdOverride: chosen, accountId: account, modelId }, 'agent')
          }
          const shown = onStrategyChange && mcpServers ? { ...lastUsed, mcpServers } : lastUsed
          onChange(withPresetAsSaved(shown, parseAgentPresets(savedPresets)), 'agent')
        }}
      />
      {agent && (
        <ComposerAgentSettings
          summary={summarizePicks({ groups }) || t('composer.settings.default')}
          mode={mode}
          freedom={freedom}
          onOpenChange={onAgentSettingsOpenChange}
          groups={groups}
          toggles={toggles}
          mcp={
            mcp && onStrategyChange
              ? { servers, count: mcp.servers.length, manage: <ManageMcpServers {...{ target, launch }} /> }
              : undefined
          }
          {...(!hidesPresets && presets)}
        >
          {more}
        </ComposerAgentSettings>
      )}
    </>
  )
}
