/*
 * Renders the start page of the agent settings: the agents found, the user's own ones, those not
 * installed, the defaults, the presets and a few general options. The list handed in is split by
 * id and by install state, while own agents and presets are read from their settings. Opening a
 * row or pressing an add button only changes the page search, with `new` standing for an entry
 * that does not exist yet. Row ids carry the same kinds that key `overviewButtons`, which ties a
 * vanished row to the button that takes the focus.
 */
import { useQuery } from '@tanstack/react-query'
import { Plus, RefreshCw } from 'lucide-react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { customAgentsKey, readCustomAgents } from '#common/agents/custom-agents.ts'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import { useLookForAgents } from '#ui/agents/install/use-agent-install.ts'
import { agentUpdatesQuery } from '#ui/agents/updates/use-agent-updates.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import { EmptyRow, OpenRow, OpenRows } from '#ui/components/settings/open-rows.tsx'
import { usePageSearch } from '#ui/components/settings/page-search.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { ExternalSessionsControl } from '../general/agent-controls.tsx'
import { AgentDefaults } from './agent-defaults.tsx'
import { IdleAgents, KeepRunning } from './running-agents.tsx'
import type { AgentsSettingsSearch } from './settings-agents.search.ts'

/** Where the focus goes when the row that was opened is gone. */
export const overviewButtons: Readonly<Record<string, string>> = {
  agent: 'look-for-agents',
  custom: 'add-custom-agent',
  preset: 'add-agent-preset',
}

/**
 * Own agents are told apart by the prefix of their id alone: `custom:a` is one, `codex` is not.
 * `CustomAgents` puts the same prefix before the bare ids from the setting.
 */
const isOwn = ({ id }: Pick<AgentListEntry, 'id'>) => id.startsWith('custom:')

/**
 * `undefined` means that the list is still loading, which differs from an empty list.
 */
export function AgentsOverview({ agents }: { agents: readonly AgentListEntry[] | undefined }) {
  const t = useTranslation()
  const section = useSettingsSections()
  // Own agents are left out because `CustomAgents` lists them from the setting, and they would
  // otherwise appear twice. The result stays undefined while loading.
  const known = agents?.filter((agent) => !isOwn(agent))
  // An agent that is still being looked for is kept among the installed ones, so it is not
  // declared missing too early. The comparison with `true` makes an absent flag count as no.
  const mayBeThere = (agent: AgentListEntry) => agent.installed || agent.isSought === true
  const installed = known?.filter(mayBeThere) ?? []
  // The exact complement of `installed`, so a known agent appears in one of the two sections and
  // never in both.
  const missing = known?.filter((agent) => !mayBeThere(agent)) ?? []
  // The first section disappears only when a loaded list has no known agents. During loading the
  // length is undefined, which is not 0, so the section stays and shows the spinner. Known agents
  // that are all missing leave the section with its empty row. The defaults and presets get an
  // empty list in the meantime, so they render at once.
  return (
    <>
      {known?.length !== 0 && (
        <SettingsSection {...section('agents')} aside={<RescanButton />}>
          {!known && <LoadingStatus label={t('common.loading')} />}
          {known && installed.length === 0 && <EmptyRow>{t('settings.agents.none')}</EmptyRow>}
          {installed.length > 0 && <KnownAgents label={t('settings.section.agents')} agents={installed} />}
        </SettingsSection>
      )}
      <CustomAgents />
      {missing.length > 0 && (
        <SettingsSection {...section('missing-agents')}>
          <KnownAgents label={t('settings.section.missingAgents')} agents={missing} />
        </SettingsSection>
      )}
      <AgentDefaults agents={agents ?? []} />
      <Presets agents={agents ?? []} />
      <SettingsSection {...section('keep-running')}>
        <KeepRunning />
      </SettingsSection>
      <SettingsSection {...section('idle-agents')}>
        <IdleAgents />
      </SettingsSection>
      <SettingsSection {...section('agent-options')}>
        <ExternalSessionsControl />
      </SettingsSection>
    </>
  )
}

/** Looks for agents that were installed by hand. */
export function RescanButton() {
  const t = useTranslation()
  const look = useLookForAgents()
  // The id on the button must be the one in `overviewButtons`, or the focus has nowhere to go
  // after an opened agent row is gone. The search takes no input, and `undefined` only fills the
  // first argument so that the error handler can follow. A failure is shown as a toast with its
  // message.
  return (
    <OptionalTooltip content={t('settings.agents.rescanHelp')}>
      <Button
        id={overviewButtons.agent}
        size="sm"
        variant="ghost"
        loading={look.isPending}
        onClick={() => look.mutate(undefined, { onError: ({ message }) => toast.error({ title: message }) })}
      >
        <RefreshCw aria-hidden />
        {t('settings.agents.rescanShort')}
      </Button>
    </OptionalTooltip>
  )
}

/**
 * Serves both the installed and the missing section, which is why the install state is looked at
 * again for each row.
 */
function KnownAgents({ label, agents }: { label: string; agents: readonly AgentListEntry[] }) {
  const t = useTranslation()
  const [, show] = usePageSearch<AgentsSettingsSearch>()
  // Starts as an empty list, so rows are shown before the update statuses arrive and gain versions
  // and badges later.
  const { data: updates = [] } = useQuery(agentUpdatesQuery(useBackendClient()))
  return (
    <OpenRows label={label}>
      {agents.map(({ enabled, id, installed, isSought, name }) => {
        // Used as the row's detail only when the agent is not installed. It tells a running search
        // from a search that found nothing.
        const absent = t(isSought ? 'agentInstall.sought' : 'agentInstall.notInstalled')
        // An agent without a status falls back to an empty object, so taking it apart cannot fail.
        // It then has no update badge, and an installed one is described by the general word
        // instead of a version.
        const { installedVersion, updateAvailable = false } = updates.find(({ adapterId }) => adapterId === id) ?? {}
        return (
          <OpenRow
            key={id}
            id={`agent:${id}`}
            icon={<AgentMark adapterId={id} />}
            name={name}
            detail={installed ? (installedVersion ?? t('settings.agents.installed')) : absent}
            aside={
              <>
                {updateAvailable && <Badge variant="brand">{t('settings.agents.updateAvailable')}</Badge>}
                {!enabled && <Badge>{t('settings.agents.off')}</Badge>}
              </>
            }
            onOpen={() => show({ agent: id })}
          />
        )
      })}
    </OpenRows>
  )
}

function CustomAgents() {
  const t = useTranslation()
  const section = useSettingsSections()
  const [, show] = usePageSearch<AgentsSettingsSearch>()
  const { value } = useAppSetting(customAgentsKey)
  // The reader expects text, but the setting arrives as a value, so it is serialized again first.
  // A setting that was never stored becomes an empty list and leads to the empty row.
  const servers = readCustomAgents(JSON.stringify(value ?? []))
  // The command and its arguments are joined by spaces for reading only: `robot` with `--fast`
  // shows as `robot --fast`. An argument that contains spaces is not quoted.
  return (
    <SettingsSection
      {...section('custom-agents')}
      aside={
        <SettingAnchor settingId="agents.custom">
          <Button id={overviewButtons.custom} size="sm" onClick={() => show({ custom: 'new' })}>
            <Plus aria-hidden />
            {t('settings.customAgents.add')}
          </Button>
        </SettingAnchor>
      }
    >
      {servers.length === 0 ? (
        <EmptyRow>{t('settings.customAgents.none')}</EmptyRow>
      ) : (
        <OpenRows label={t('settings.customAgents.title')}>
          {servers.map(({ args, command, id, name }) => (
            <OpenRow
              key={id}
              id={`custom:${id}`}
              icon={<AgentMark adapterId={`custom:${id}`} />}
              name={name}
              detail={[command, ...args].join(' ')}
              onOpen={() => show({ custom: id })}
            />
          ))}
        </OpenRows>
      )}
    </SettingsSection>
  )
}

function Presets({ agents }: { agents: readonly AgentListEntry[] }) {
  const t = useTranslation()
  const section = useSettingsSections()
  const [, show] = usePageSearch<AgentsSettingsSearch>()
  const { value } = useAppSetting(agentPresetsKey)
  // Unlike the reader for own agents, this parser takes the setting's value as it is, including a
  // missing one.
  const presets = parseAgentPresets(value)
  // The detail names the agent and the model, such as `Codex · quick`. A preset whose agent is not
  // in the list, which includes the time of loading, shows the raw adapter id. A preset without a
  // model shows the agent alone, because the filter drops the empty part and its dot.
  return (
    <SettingsSection
      {...section('agent-presets')}
      aside={
        <Button id={overviewButtons.preset} size="sm" onClick={() => show({ preset: 'new' })}>
          <Plus aria-hidden />
          {t('settings.agentPresets.add')}
        </Button>
      }
    >
      {presets.length === 0 ? (
        <EmptyRow>{t('settings.agentPresets.none')}</EmptyRow>
      ) : (
        <OpenRows label={t('settings.agentPresets.title')}>
          {presets.map(({ adapterId, id, name, options: { modelId } }) => (
            <OpenRow
              key={id}
              id={`preset:${id}`}
              icon={<AgentMark adapterId={adapterId} />}
              name={name}
              detail={[agents.find((agent) => agent.id === adapterId)?.name ?? adapterId, modelId]
                .filter(Boolean)
                .join(' · ')}
              onOpen={() => show({ preset: id })}
            />
          ))}
        </OpenRows>
      )}
    </SettingsSection>
  )
}
