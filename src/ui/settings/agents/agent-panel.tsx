/*
 * Shows the settings page of a single agent: whether it is on, how it runs, its version, its
 * accounts and its programs. The list entry handed in decides which parts appear, so the install
 * hint and the version row exclude each other. Values that the user sets go through controls bound
 * to a setting key built from the agent's id. The version row instead combines the backend's
 * update status with the runner that starts updates from the page.
 */
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { useQuery } from '@tanstack/react-query'
import { MissingAgent } from '#ui/agents/install/missing-agent.tsx'
import { agentUpdatesQuery, useAgentUpdateRunner } from '#ui/agents/updates/use-agent-updates.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ButtonRow } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { hasSeveralModes } from '#ui/foundation/settings/settings-entries.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { BooleanSettingGroup } from '#ui/components/settings/setting-controls.tsx'
import { SettingSelect } from '../frame/setting-select.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { AgentAccounts } from './accounts/agent-accounts.tsx'
import { ProgramOutput } from './program-output.tsx'
import { ProgramPlaces } from './program-places.tsx'

interface AgentPanelProps {
  agent: AgentListEntry
  /**
   * Also serves as the way back, since the breadcrumb to the agents page calls it.
   */
  onClose: () => void
}

/** Everything that concerns one agent alone. */
export function AgentPanel({ agent, onClose }: AgentPanelProps) {
  const t = useTranslation()
  const { id, installed, name } = agent
  return (
    <Subpage title={name} ancestors={[{ label: t('settings.page.agents'), onSelect: onClose }]}>
      {!installed && <MissingAgent agent={agent} />}
      <ProgramOutput adapterId={id} />
      <SettingsSection id="agent-use" title={t('settings.agents.use')}>
        <SettingAnchor settingId={`agents.${id}.enabled`}>
          <BooleanSettingGroup
            settingKey={agentSettingKey(id, 'enabled')}
            defaultValue
            label={t('settings.agents.enabled')}
            description={t('settings.agents.enabledHelp')}
          />
        </SettingAnchor>
        {hasSeveralModes(agent) && <ModeControl adapterId={id} />}
        {installed && <VersionRow agent={agent} />}
      </SettingsSection>
      <AgentAccounts agent={agent} />
      <ProgramPlaces agent={agent} />
    </Subpage>
  )
}

/** Nothing is stored: what is chosen for all agents counts. */
const asAll = 'as-all'

/**
 * The setting is anchored as `mode` but stored under the key for `strategy`, so both names belong
 * to the same choice. The panel renders this only for an agent with several modes.
 */
function ModeControl({ adapterId }: { adapterId: string }) {
  const t = useTranslation()
  return (
    <SettingSelect
      settingId={`agents.${adapterId}.mode`}
      settingKey={agentSettingKey(adapterId, 'strategy')}
      label={t('settings.agents.mode.rowLabel')}
      help={t('settings.agents.mode.help')}
      unset={asAll}
      options={[
        { value: asAll, label: t('settings.agents.mode.asAll') },
        { value: 'acp', label: t('settings.agents.mode.chatTitle') },
        { value: 'terminal', label: t('settings.agents.mode.terminalTitle') },
      ]}
    />
  )
}

function VersionRow({ agent: { id: adapterId, name } }: { agent: AgentListEntry }) {
  const t = useTranslation()
  const client = useBackendClient()
  // Undefined until the statuses arrive. The row then shows its label alone, without version text
  // or update button.
  const { data: statuses } = useQuery(agentUpdatesQuery(client))
  const { run, running } = useAgentUpdateRunner()
  const status = statuses?.find((each) => each.adapterId === adapterId)
  // An update counts as going on when either the backend reports it or the runner of this page
  // lists the agent. While it does, the cancel button appears and the update button stays visible
  // in its loading state, even if no update is reported as available.
  const isUpdating = status?.upgrading || running.includes(adapterId)
  // A missing version turns into words here, so the help text begins with something readable
  // whenever there is a status.
  const installed = status?.installedVersion ?? t('settings.agents.binaryPicker.versionUnknown')
  // Two reasons are dropped because they would repeat what is known: the row is only rendered for
  // an installed agent, and an unknown version is already named by the fallback above. Any other
  // reason is joined to the version by a dot, and without a reason the version stands alone.
  const reason =
    status?.reason && status.reason !== 'not-installed' && status.reason !== 'installed-version-unknown'
      ? t(`settings.agents.updates.reason.${status.reason}`, { name })
      : undefined
  // Without an update to offer, the note about the newest version needs both a supported upgrade
  // and a known latest version. If either is lacking, nothing is claimed. The button names the
  // target version when it is known and has a general label otherwise.
  return (
    <ButtonRow label={t('settings.agents.version')} help={status && [installed, reason].filter(Boolean).join(' · ')}>
      {isUpdating && (
        <Button
          size="sm"
          variant="quiet"
          onClick={() => logFailure('cancelling the update of an agent', client.agent.cancelAdapterMutation(adapterId))}
        >
          {t('common.cancel')}
        </Button>
      )}
      {status && (status.updateAvailable || isUpdating) ? (
        <Button size="sm" loading={isUpdating} onClick={() => run([adapterId])}>
          {status.latestVersion
            ? t('settings.agents.updateTo', { version: status.latestVersion })
            : t('agentUpdate.card.update')}
        </Button>
      ) : (
        status?.upgradeSupported && status.latestVersion !== null && <span>{t('settings.agents.newest')}</span>
      )}
    </ButtonRow>
  )
}
