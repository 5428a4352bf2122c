/*
 * Gathers what the composer shows for a session's agent: settings, presets, MCP servers, the chat
 * or terminal switch and the warning about a used-up account. The hook reads the session's options
 * as `shown` and passes them on to the summary and the presets. A change of account from the
 * picker or from the warning goes through one shared request by default. Dialogs are returned
 * apart from the controls, so the caller must draw `continueAsDialog` too, or the questions never
 * appear.
 */
import { useQuery } from '@tanstack/react-query'
import { RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { findModelOption, nameOfValue } from '#common/agents/selection/config-options.ts'
import {
  agentPresetsKey,
  defaultPresetId,
  parseAgentPresets,
  toSelectionOverrides,
  type AgentPreset,
} from '#common/agents/selection/launch-options.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { ComposerAgentSettings } from '#ui/agents/settings/composer-agent-settings.tsx'
import { buildPresetGroup, buildSavePresetProps } from '#ui/agents/settings/presets.ts'
import { selectionFromLiveOptions } from '#ui/agents/settings/selection.ts'
import { ComposerNoticeCard, SettingRow, SettingsGroupDropdown } from '#ui/agents/settings/settings-parts.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentPickKey, useCapabilitiesForSelections } from '#ui/work/agents/adapter-capabilities.ts'
import { useContinueAsRequest } from '#ui/session/view/accounts/continue-as-request.tsx'
import type { SessionSwitchOptions } from '#ui/session/view/accounts/session-switch-menu.ts'
import type { AccountRow } from '#ui/work/agents/use-account-data.ts'
import { useRestartSession } from '#ui/session/view/actions/lifecycle.ts'
import { useApplySessionPreset } from '#ui/session/view/actions/settings.ts'
import { isDormant } from '#ui/session/view/status/session-facts.ts'
import { LimitedAccount } from './limited-account.tsx'
import { OrgModeBlockedLine } from '#ui/agents/settings/org-mode-blocked-line.tsx'
import { useStrategySwitch } from './strategy-switch.tsx'
import { useAgentChoice } from './use-agent-choice.ts'
import { useSessionMcpServers } from './use-session-mcp-servers.tsx'
import { useSessionOptions } from './use-session-options.ts'

/**
 * The handlers for switching are optional. Without `onNewSession`, `useAgentChoice` lists only
 * accounts that can take over this session.
 */
interface AgentControlsOptions extends Partial<SessionSwitchOptions> {
  /** False where another control chooses the account. */
  accountPicks?: boolean
  /** False where the caller draws `strategySwitch` apart. */
  strategySwitch?: boolean
}

export interface SessionAgentControls {
  /** The controls beside the button that sends or resumes. */
  agentControls: ReactNode
  /** The question that comes before a change of account stops the agent's work. The caller draws it. */
  continueAsDialog: ReactNode
  /** The choice between chat and terminal, for callers that draw it apart; null for sessions that can't change. */
  strategySwitch: ReactNode
  /** Whether the agent takes prompts while its turn runs. */
  steering: boolean
}

/** The controls for a session's agent, account and options, for composers and for sessions that are to be resumed. */
export function useSessionAgentControls(
  session: SessionRecord,
  options: AgentControlsOptions = {},
): SessionAgentControls {
  const { accountPicks = true, strategySwitch = true } = options
  const t = useTranslation()
  const client = useBackendClient()
  const { accountId, adapterId, adapterName, id: sessionId, strategy } = session
  const { data: agents } = useQuery(agentsQuery(client))
  // Undefined until the list of agents has loaded, so the code that takes `agent` has to cope
  // without it.
  const agent = agents?.find(({ id }) => id === adapterId)
  // The same `pick` goes into the request and into the key, which is what makes the lookup find
  // its entry.
  const pick = { adapterId, accountId }
  const cache = useCapabilitiesForSelections([pick]).get(agentPickKey(pick))

  // A dormant terminal session has no running program to restart, so it gets neither the restart
  // notice nor the terminal handling of its options and servers.
  const runsInTerminal = strategy === 'terminal' && !isDormant(session)
  const { freedom, groups, mode, shown, toggles, violation } = useSessionOptions(session, agent, cache, runsInTerminal)
  // The last argument asks for the agent's capabilities again. A failure there is only logged,
  // because the controls can go on with what is already known.
  const { mcp, onOpenChange } = useSessionMcpServers(session, { enabled: true, terminal: runsInTerminal }, () =>
    logFailure(
      'reading what an agent offers',
      client.agent.refreshAdapterCapabilities(adapterId, { force: false, mount: true, accountId }),
    ),
  )
  const continueAs = useContinueAsRequest()
  const goOnAs = (row: AccountRow) => continueAs.request(session, row)
  // `options` is spread last, so a caller's own `onSameConversation` replaces `goOnAs` here. The
  // warning about a used-up account still uses `goOnAs`.
  const choice = useAgentChoice(session, { onSameConversation: goOnAs, ...options })
  const switching = useStrategySwitch(session, agent)
  const presets = usePresets(session, shown)
  const restart = useRestartSession()

  const model = findModelOption(shown.configOptions ?? [])
  // Falls back to the agent's name when there is no model option, or when its current value has no
  // name.
  const summary = (model && nameOfValue(model, String(model.currentValue))) || adapterName
  // The strategy switch is returned apart whenever the session has one, even if it is also drawn
  // as a row in the settings. A caller that draws it itself should pass `strategySwitch: false`,
  // or it appears twice. `steering` is false as long as the capabilities aren't known.
  return {
    agentControls: (
      <>
        <ComposerAgentSettings
          summary={summary}
          mode={mode}
          freedom={mode && freedom}
          onOpenChange={onOpenChange}
          agent={accountPicks ? choice : undefined}
          groups={groups}
          toggles={toggles}
          mcp={mcp}
          {...presets}
        >
          {strategySwitch && switching.group && (
            <SettingRow label={switching.group.label}>
              <SettingsGroupDropdown group={switching.group} />
            </SettingRow>
          )}
          {violation && <OrgModeBlockedLine sentence={violation} />}
          {runsInTerminal && (
            <ComposerNoticeCard
              role="note"
              icon={RotateCw}
              title={t('composer.settings.applyOnRestart')}
              action={
                <Button size="xs" loading={restart.isPending} onClick={() => restart.mutate({ sessionId })}>
                  {t('composer.settings.mcp.restartAction')}
                </Button>
              }
            />
          )}
        </ComposerAgentSettings>
        {accountPicks && <LimitedAccount session={session} onPick={goOnAs} />}
      </>
    ),
    steering: cache?.advertisesSteering === true,
    strategySwitch: switching.group ? <SettingsGroupDropdown group={switching.group} variant="ghost" /> : null,
    continueAsDialog: (
      <>
        {continueAs.dialog}
        {switching.dialog}
      </>
    ),
  }
}

/**
 * Returns the props for choosing and saving presets, which are spread into
 * `ComposerAgentSettings`. Storing a preset and applying it to the session are separate mutations,
 * so each save is followed by an apply.
 */
function usePresets(session: SessionRecord, shown: SessionRecord) {
  const t = useTranslation()
  const { adapterId, adapterName, id: sessionId, overrides, preset } = session
  const presets = parseAgentPresets(useAppSetting(agentPresetsKey).value)
  const { mutateAsync: store } = useChangeSharedSetting()
  const apply = useApplySessionPreset()
  // A preset that yields no overrides is applied as an empty object, so the preset's id is still
  // recorded with the request.
  const applyPreset = ({ id, options }: Pick<AgentPreset, 'id' | 'options'>) =>
    apply.mutate({ sessionId, preset: { id, applied: toSelectionOverrides(options) ?? {} } })
  // Undefined when the session has no preset, or when its preset is no longer among the stored
  // ones.
  const current = presets.find(({ id }) => id === preset?.id)
  return {
    preset: buildPresetGroup({
      presets,
      adapterId,
      presetId: preset?.id ?? null,
      dirty: preset?.edited === true,
      labels: {
        label: t('composer.settings.preset'),
        none: t('composer.settings.preset.none'),
        changed: (name) => t('composer.settings.preset.changed', { name }),
      },
      onPresetChange(id) {
        const chosen = presets.find((each) => each.id === id)
        // Without a preset, the agent makes its own choices again.
        if (chosen) applyPreset(chosen)
        else apply.mutate({ sessionId, preset: { id: defaultPresetId, applied: {} } })
      },
    }),
    savePreset: buildSavePresetProps({
      adapterId,
      adapterName,
      presets,
      current,
      // A function, so the selection is worked out when a preset is saved and not on each render.
      options: () => selectionFromLiveOptions(shown.configOptions ?? [], shown.currentModeId, overrides),
      // The change works on the list that the store hands over, not on `presets` from this render,
      // which may be out of date by then. Otherwise a preset stored in the meantime could be lost.
      persist: (change) => store({ key: agentPresetsKey, change: (stored) => change(parseAgentPresets(stored)) }),
      // `current` still holds the options from before the overwrite, so they are replaced with the
      // live selection here. Applying `current` as it is would put the old options back on the
      // session.
      afterOverwrite() {
        if (current)
          applyPreset({
            ...current,
            options: selectionFromLiveOptions(shown.configOptions ?? [], shown.currentModeId, overrides),
          })
      },
      // The id and options are passed in because `presets` of this render doesn't contain the new
      // preset yet.
      afterCreate: (id, options) => applyPreset({ id, options }),
    }),
  }
}
