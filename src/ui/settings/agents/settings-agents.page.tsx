/*
 * Uses the page's search parameters as its only record of what is open: a custom agent's editor, a
 * preset's editor, one agent's panel, or else the overview. Opening and closing therefore mean
 * changing the search, and `close` empties it. A request to reveal a setting of one agent is
 * turned into such a change too, carrying the anchor along so that it can be located once the
 * panel is there.
 */
import { useQuery } from '@tanstack/react-query'
import { useCallback } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingOfAnchor } from '#ui/foundation/settings/settings-entries.ts'
import { useRowFocus } from '#ui/components/settings/open-rows.tsx'
import { usePageSearch } from '#ui/components/settings/page-search.ts'
import { useSettingsAnchorRevealAnswer } from '../search/reveal-requests.ts'
import { AgentPanel } from './agent-panel.tsx'
import { AgentsOverview, overviewButtons } from './agents-overview.tsx'
import { CustomAgentEditor } from './custom/custom-agent-editor.tsx'
import { PresetEditor } from './presets/preset-editor.tsx'
import type { AgentsSettingsSearch } from './settings-agents.search.ts'

/** The lists of agents and what holds for all of them, or in their place the agent or preset that is looked at. */
export default function AgentsSettingsPage() {
  const t = useTranslation()
  const [{ agent: agentId, custom, preset }, show] = usePageSearch<AgentsSettingsSearch>()
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  const agent = agents?.find(({ id }) => id === agentId)

  // Gives the element to focus when the row itself can't be: for `custom:new` the part before the
  // colon, `custom`, picks the button's id from `overviewButtons`. So each prefix built in
  // `opened` needs an entry there.
  const fallbackOf = useCallback((row: string) => document.getElementById(overviewButtons[row.split(':')[0]!]!), [])
  const opened = agentId ? `agent:${agentId}` : custom ? `custom:${custom}` : preset && `preset:${preset}`
  useRowFocus(opened, fallbackOf)

  // The settings of one agent stand behind its row.
  useSettingsAnchorRevealAnswer((anchor) => {
    // The dot at the end of the prefix matters: without it an agent `foo` would also claim
    // `agents.foobar.binary-path`. If that agent is already open the answer is false, which leaves
    // the anchor to the panel's own listeners instead of navigating again.
    const settingId = settingOfAnchor(anchor)
    const owner = agents?.find(({ id }) => settingId?.startsWith(`agents.${id}.`))
    if (!owner || owner.id === agentId) return false
    show({ agent: owner.id }, { hash: anchor, replace: true, state: { locateAnchor: anchor } })
    return true
  })

  // Each editor below is keyed by its id, so going from one agent or preset to another mounts it
  // afresh and carries no local state over. An agent id that isn't in the loaded list falls
  // through to the overview; before the list has loaded it displays the loading status.
  const close = () => show({})
  if (custom !== undefined) return <CustomAgentEditor key={custom} agentId={custom} onClose={close} />
  if (preset !== undefined) return <PresetEditor key={preset} presetId={preset} onClose={close} />
  if (agent) return <AgentPanel key={agent.id} agent={agent} onClose={close} />
  if (!agents && agentId !== undefined) return <LoadingStatus label={t('common.loading')} />
  return <AgentsOverview agents={agents} />
}
