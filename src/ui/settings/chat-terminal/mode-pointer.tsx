/*
 * Tells in which mode new sessions will start and links to the page where that is set. The mode is
 * worked out from the agents and the stored settings, and picks one of three texts. If the link to
 * the setting itself can't be made, the one to its section is used.
 */
import { useQuery } from '@tanstack/react-query'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { sessionStrategies } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { findSettingText, parseSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingsPointer, useSectionLink, useSettingLink } from '../frame/settings-links.tsx'

/**
 * The keys double as the results of `useSelectedMode`: the session strategies, plus `mixed` for
 * agents that differ.
 */
const texts = {
  acp: 'settings.chatTerminal.modePointerChat',
  terminal: 'settings.chatTerminal.modePointerTerminal',
  mixed: 'settings.chatTerminal.modePointerMixed',
} as const

/** Whether new sessions are chats or run in terminals is set per agent, on another page. */
export function ModePointer() {
  const t = useTranslation()
  const selected = useSelectedMode()
  const settingLink = useSettingLink()
  const sectionLink = useSectionLink()
  if (!selected) return null
  return (
    <SettingsPointer
      help={t(texts[selected])}
      linkLabel={t('settings.agents.defaultPointerLink')}
      link={settingLink('agents.default-mode') ?? sectionLink('agent-defaults')}
    />
  )
}

/** How new sessions of the agents start that can do both; nothing while there is none. */
function useSelectedMode(): keyof typeof texts | undefined {
  const client = useBackendClient()
  const { data: agents } = useQuery(agentsQuery(client))
  const { data: stored } = useQuery(settingsQuery(client))
  if (!agents || !stored) return undefined
  // Gives `undefined` for a value that is none of the known strategies, so a stored text that
  // doesn't fit falls through to the next source like a missing one.
  const read = (key: string) =>
    sessionStrategies.find((each) => each === parseSettingText(key, findSettingText(stored, key)))
  // The agent's own setting wins over the general default, and that over the agent's built-in one.
  // `terminal!` holds only because the filter below drops agents without `terminal` before this is
  // called.
  const modeOf = ({ id, terminal }: AgentListEntry) =>
    read(agentSettingKey(id, 'strategy')) ?? read(settings['agents.default-mode'].key) ?? terminal!.defaultStrategy
  const modes = new Set(agents.filter(({ enabled, terminal }) => enabled && terminal).map(modeOf))
  // Agents set to `acp`, `acp` and `terminal` leave two entries in the set, hence `mixed`. With no
  // matching agent the set is empty, its first element is `undefined`, and the pointer isn't
  // drawn.
  return modes.size > 1 ? 'mixed' : [...modes][0]
}
