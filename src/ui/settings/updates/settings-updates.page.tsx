/*
 * Lays out the updates page: the app's version with its release notes, the way to a newer version
 * of the app, and the updates of the agents. AppUpdate turns the state from useAppUpdates into one
 * text and up to two buttons, and leaves the work to checkForUpdates and restartToUpdate. The
 * switches below the agents store their own settings.
 */
import { useRouter } from '@tanstack/react-router'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { shownNotes } from '#ui/help/whats-new/shown-notes.ts'
import { checkForUpdates, restartToUpdate, useAppUpdates } from '#ui/shell/updates/app-updates.ts'
import { describeDownloadProgress } from '#ui/shell/updates/download-texts.ts'
import { restartButtonLabel } from '#ui/shell/updates/update-row.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { AgentUpdates } from './agent-updates.tsx'
import styles from './updates.module.css'

export default function UpdatesSettingsPage() {
  const t = useTranslation()
  const section = useSettingsSections()
  // The same version is shown and handed to the release notes.
  const { appVersion } = contextOf(useRouter())
  // The host's check is only looked for here, not called. Without a host that offers it, AppUpdate
  // isn't mounted, so its hook doesn't run either.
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
  // The first hyphen or plus ends the release: '1.4.0-beta.2' has it at 5 and splits into '1.4.0'
  // and '-beta.2'. Without either the search gives -1, which slice would take as a place counted
  // from the end and cut off the last character, so that case keeps the version whole.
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
  // This follows the download alone, not the row, so the bar below also asks whether the row is
  // 'downloading'.
  const progress = download && describeDownloadProgress(t, download)
  // Each row has its own text, and the last branch takes the download and any row not named before
  // it. Without progress that text is empty.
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
  // The bar is left out only when the percentage is null, so it is there at 0 too. Size and time
  // left are joined without the one that is missing, so no dot stands alone. A restart is offered
  // even while tool calls are awaited. The check button shows itself as busy rather than disabled
  // while a check runs, and its arrow function keeps the click event away from checkForUpdates.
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
