/*
 * Lists the agents that have a newer version, each with a button to update it, or says in one
 * sentence what is known if there are none. The update statuses decide what is shown, and the list
 * of agents only supplies their names. Updates are started through the shared runner, which also
 * tells which ones are running.
 */
import { useQuery } from '@tanstack/react-query'
import type { AdapterUpdateStatus } from '#common/agents/installs.ts'
import { agentUpdatesQuery, useAgentUpdateRunner } from '#ui/agents/updates/use-agent-updates.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './updates.module.css'

/** Nobody looks for a newer version of such an agent, so none that is unknown is a failed check. */
const uncheckedReasons = new Set<AdapterUpdateStatus['reason']>([
  'not-installed',
  'install-method-unsupported',
  'managed-by-desktop-app',
])

/** The agents that have a newer version. They are only called up to date where that is known. */
export function AgentUpdates() {
  const t = useTranslation()
  const client = useBackendClient()
  const { data: statuses, error } = useQuery(agentUpdatesQuery(client))
  const { data: agents = [] } = useQuery(agentsQuery(client))
  const { run, running } = useAgentUpdateRunner()
  // The error is shown only while there are no statuses, so those already read stay on show if a
  // later read fails.
  if (!statuses) return error ? <p role="alert">{error.message}</p> : <LoadingStatus label={t('common.loading')} />
  // The rows offer a button, so an agent has to support the upgrade as well as have one.
  const newer = statuses.filter(({ updateAvailable, upgradeSupported }) => updateAvailable && upgradeSupported)
  if (newer.length === 0) {
    // A status without a reason counts as checked. An agent that isn't installed is left out, so
    // its missing versions don't spoil the sentence for the rest.
    const checked = statuses.filter(({ reason }) => !reason || !uncheckedReasons.has(reason))
    // The test below holds for an empty list as well, so without this line a person with no agent
    // to check would read that all are up to date.
    if (checked.length === 0) return null
    // A single missing version is enough for the more careful sentence.
    const areKnown = checked.every(
      ({ installedVersion, latestVersion }) => installedVersion !== null && latestVersion !== null,
    )
    return <p>{t(areKnown ? 'settings.updates.agentsUpToDate' : 'settings.updates.agentsNotAllKnown')}</p>
  }
  // The button is busy if either the status or the runner says that the agent is being updated.
  // While the names are unknown the id stands in, and a missing version shows as a question mark.
  return newer.map(({ adapterId, installedVersion, latestVersion, upgrading }) => (
    <div key={adapterId} className={styles.row}>
      <div>
        <p className={settingsTextStyles.label}>{agents.find(({ id }) => id === adapterId)?.name ?? adapterId}</p>
        <p className={settingsTextStyles.help}>
          {t('settings.updates.fromTo', { from: installedVersion ?? '?', to: latestVersion ?? '?' })}
        </p>
      </div>
      <Button size="sm" loading={upgrading || running.includes(adapterId)} onClick={() => run([adapterId])}>
        {t('agentUpdate.card.update')}
      </Button>
    </div>
  ))
}
