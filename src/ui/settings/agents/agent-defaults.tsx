/*
 * Shows which agent new sessions start with, for the launcher and for the ask panel, and the mode
 * agents run in. Each of the two surfaces pairs a choice of how the starting agent is found with a
 * control for a fixed default agent. `DefaultAgentControl` serves both and takes the surface as a
 * parameter, which determines the stored value it reads and writes. Parts that no agent could make
 * use of are left out.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { startingAgents } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { isStartable } from '#ui/agents/startable-agents.ts'
import { ButtonRow, SettingSaveStatus } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { hasSeveralModes } from '#ui/foundation/settings/settings-entries.ts'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import {
  askPanelSurface,
  launcherSurface,
  useDefaultAgentFor,
  type StartingSurface,
} from '#ui/session/workspace/launch/starting-agent.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { SettingChoice } from '#ui/components/settings/setting-controls.tsx'
import { SettingSelect } from '../frame/setting-select.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import styles from './agents.module.css'

/** With which agent, and how, new sessions start. */
export function AgentDefaults({ agents }: { agents: readonly AgentListEntry[] }) {
  const t = useTranslation()
  const section = useSettingsSections()
  // Only enabled agents that can be started count here. The default agent controls still get the
  // full list, as they must be able to name a stored agent that has since become unusable.
  const usable = agents.filter((agent) => agent.enabled && isStartable(agent))
  if (usable.length === 0) return null
  // Both surfaces offer the same choices, so the options are built once. The text key is made from
  // the value, so a new entry in `startingAgents` needs a matching text.
  const startingOptions = startingAgents.map((value) => ({
    value,
    label: t(`settings.launcherStartingAgent.${value}`),
  }))
  // The ask panel works over 'acp' only. An agent without `terminal` counts as able to chat, and
  // one with it must list 'acp' among its strategies; if the only usable agent has just other
  // strategies, the panel's settings are hidden.
  const chats = usable.some(({ terminal }) => !terminal || terminal.strategies.includes('acp'))
  return (
    <SettingsSection {...section('agent-defaults')}>
      <div id="default-agent" className={styles.pair}>
        <SettingChoice
          settingId="tasks.starting-agent"
          as="segments"
          fallback="last-used"
          help={null}
          options={startingOptions}
        />
        <SettingAnchor settingId="tasks.default-agent">
          <DefaultAgentControl
            agents={agents}
            surface={launcherSurface}
            label={t('settings.defaultAgent.title')}
            help={t('settings.defaultAgent.description')}
          />
        </SettingAnchor>
      </div>
      {chats && (
        <div id="ask-orvane" className={styles.pair}>
          <SettingChoice
            settingId="agents.ask-orvane-starting-agent"
            as="segments"
            fallback="last-used"
            help={null}
            options={startingOptions}
          />
          <SettingAnchor settingId="agents.ask-orvane-agent">
            <DefaultAgentControl
              agents={agents}
              surface={askPanelSurface}
              label={t('settings.askOrvane.defaultAgent.title')}
              help={t('settings.askOrvane.defaultAgent.description')}
            />
          </SettingAnchor>
        </div>
      )}
      {agents.some(hasSeveralModes) && <DefaultModeControl />}
    </SettingsSection>
  )
}

interface DefaultAgentControlProps {
  agents: readonly AgentListEntry[]
  /**
   * Compared by identity with `askPanelSurface` below, so pass one of the imported surface objects
   * and not a copy.
   */
  surface: StartingSurface
  label: string
  help: string
}

/**
 * Picks and stores the default agent of one surface. Its help text gives way to a notice when the
 * stored agent is disabled or can't be started.
 */
function DefaultAgentControl({ agents, surface, label, help }: DefaultAgentControlProps) {
  const t = useTranslation()
  const { agent, choose, loaded } = useDefaultAgentFor(surface)
  // Undefined when nothing is stored or the stored id isn't in the list. `isMissing` is then falsy
  // too and the usual help shows, since there is no name to put in the notice.
  const chosen = agents.find(({ id }) => id === agent?.adapterIdOverride)
  const isMissing = chosen && !(chosen.enabled && isStartable(chosen))
  // The picker waits for `loaded`, so it never shows "no choice" in place of a stored one that is
  // still on its way, nor corrects a value that hasn't arrived. Corrections go through `choose`
  // just as the person's own changes do. The ask panel is held to 'acp', while the launcher leaves
  // the strategy open.
  return (
    <ButtonRow
      label={label}
      help={isMissing ? t('settings.askOrvane.defaultAgent.adapterMissing', { name: chosen.name }) : help}
      status={<SettingSaveStatus settingKey={surface.defaultAgentKey} label={label} />}
    >
      <div className={styles.picker}>
        {loaded && (
          <LaunchAgentSettings
            value={agent ?? noLaunchOverrides}
            strategy={surface === askPanelSurface ? 'acp' : undefined}
            onStrategyChange={null}
            worktreePath={undefined}
            repoId={null}
            onChange={choose}
            onCorrect={choose}
          />
        )}
      </div>
    </ButtonRow>
  )
}

/** Nothing is stored: each agent runs as suits it best. */
const eachItsOwn = 'own'

/**
 * Offers one mode for all agents. The `unset` value must also be among the options, or the select
 * would have nothing to show while no mode is stored.
 */
function DefaultModeControl() {
  const t = useTranslation()
  return (
    <SettingSelect
      settingId="agents.default-mode"
      settingKey={settings['agents.default-mode'].key}
      label={t('settings.agents.mode.rowLabel')}
      help={t('settings.agents.mode.allAgentsCaption')}
      unset={eachItsOwn}
      options={[
        { value: eachItsOwn, label: t('settings.agents.mode.eachItsOwn') },
        { value: 'acp', label: t('settings.agents.mode.chatTitle') },
        { value: 'terminal', label: t('settings.agents.mode.terminalTitle') },
      ]}
    />
  )
}
