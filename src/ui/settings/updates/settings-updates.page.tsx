import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { agentUpdatesQuery, useAgentUpdateRunner } from '#ui/agents/updates/use-agent-updates.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { shownNotes } from '#ui/help/whats-new/shown-notes.ts'
import { checkForUpdates, restartToUpdate, useAppUpdates } from '#ui/shell/updates/app-updates.ts'
import { describeDownloadProgress } from '#ui/shell/updates/download-texts.ts'
import { restartButtonLabel } from '#ui/shell/updates/update-row.ts'
import { SettingAnchor } from '../frame/setting-anchor.tsx'
import { SettingSwitch } from '../frame/setting-controls.tsx'
import { useSettingsSections } from '../frame/use-settings-sections.ts'
import styles from './updates.module.css'

export default function UpdatesSettingsPage() {
  const t = useTranslation()
  const section = useSettingsSections()
  const { appVersion } = contextOf(useRouter())
  return (
    <>
      <SettingsSection {...section('updates')}>
        <SettingAnchor settingId="updates">
          <div className={styles.row}>
            <div>
              <p className={settingsTextStyles.label}>Orvane</p>
              <UpdateVersion version={appVersion} />
            </div>
            <Button size="sm" onClick={() => shownNotes.set({ version: appVersion })}>
              {t('about.releaseNotes')}
            </Button>
          </div>
        </SettingAnchor>
        {getHostBridge()?.updater?.check && <AppUpdate />}
      </SettingsSection>
      <SettingsSection {...section('agent-updates')}>
        <AgentUpdates />
        <SettingSwitch settingId="agents.updates-title-bar" />
        <SettingSwitch settingId="agents.updates-restart-notice" />
      </SettingsSection>
    </>
  )
}

/** What tells builds of one version apart steps back. */
function UpdateVersion({ version }: { version: string }) {
  const end = version.search(/[-+]/)
  const [release, build] = end < 0 ? [version, ''] : [version.slice(0, end), version.slice(end)]
  return (
    <p className={styles.version}>
      {release}
      <span>{build}</span>
    </p>
  )
}

/** Whether a newer version is there, and the way into it. */
function AppUpdate() {
  const t = useTranslation()
  const { row, status, button } = useAppUpdates()
  const { download, restart, version } = status
  const progress = download && describeDownloadProgress(t, download)
  const text =
    row === 'ready'
      ? t('update.readyHintAlone', { version: version ?? '' })
      : row === 'waiting'
        ? t('update.waitingHint', { count: restart.activeToolCalls })
        : row === 'restarting'
          ? t('update.restarting')
          : row === 'checking'
            ? t('update.checking')
            : row === 'up-to-date'
              ? t('update.upToDate')
              : row === 'failed'
                ? t('update.checkFailed')
                : row === 'download-failed'
                  ? t('update.downloadFailed')
                  : (progress?.label ?? '')
  return (
    <div className={styles.row}>
      <div role="status">
        {text}
        {progress && row === 'downloading' && (
          <>
            {progress.percent !== null && <ProgressBar percent={progress.percent} label={progress.label} />}
            <p className={settingsTextStyles.help}>
              {[progress.sizeLine, progress.timeLeft].filter(Boolean).join(' · ')}
            </p>
          </>
        )}
      </div>
      {(row === 'ready' || row === 'waiting') && (
        <Button size="sm" variant="primary" onClick={restartToUpdate}>
          {t(restartButtonLabel(status))}
        </Button>
      )}
      <Button
        size="sm"
        loading={button.busy}
        disabled={!button.busy && button.disabled}
        onClick={() => checkForUpdates()}
      >
        {t(button.busy ? 'update.checking' : `update.${button.label}`)}
      </Button>
    </div>
  )
}

function AgentUpdates() {
  const t = useTranslation()
  const client = useBackendClient()
  const { data: statuses, error } = useQuery(agentUpdatesQuery(client))
  const { data: agents = [] } = useQuery(agentsQuery(client))
  const { run, running } = useAgentUpdateRunner()
  if (!statuses) return error ? <p role="alert">{error.message}</p> : <LoadingStatus label={t('common.loading')} />
  const newer = statuses.filter(({ updateAvailable, upgradeSupported }) => updateAvailable && upgradeSupported)
  if (newer.length === 0) {
    const areKnown = statuses.every(
      ({ reason, installedVersion, latestVersion }) =>
        reason === 'not-installed' || (installedVersion !== null && latestVersion !== null),
    )
    return <p>{t(areKnown ? 'settings.updates.agentsUpToDate' : 'settings.updates.agentsNotAllKnown')}</p>
  }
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
