/*
 * Shows the application's version in a strip, with a status line for checks and downloads and,
 * unless it is to show status alone, the ways to check for an update and to restart into it. What
 * it says is derived from the shared update state, and its buttons call the functions that change
 * that state and ask the host. It doesn't listen to the updater itself, so it depends on the
 * follower mounted elsewhere.
 */
import { useRouter } from '@tanstack/react-router'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { checkForUpdates, restartToUpdate, useAppUpdates } from './app-updates.ts'
import { describeDownloadProgress } from './download-texts.ts'
import { restartButtonLabel, updateIndicatorPhase } from './update-row.ts'
import styles from './updates.module.css'

interface PreShellUpdateStripProps {
  /** The screen has the way to the update itself. */
  statusOnly?: boolean
}

/** Where there is no top bar: a newer version may be what helps a window that can't go on. */
export function PreShellUpdateStrip({ statusOnly = false }: PreShellUpdateStripProps) {
  const t = useTranslation()
  const { appVersion: version } = contextOf(useRouter())
  const { status, check, button } = useAppUpdates()
  const updater = getHostBridge()?.updater
  // Without an updater in the host there is nothing to show. The hooks stand above this return
  // because React needs them to run in the same order at each render.
  if (!updater) return null
  // Failed checks have a phase too, but no text below answers to them, so the status line stays
  // blank.
  const phase = updateIndicatorPhase(status, check)
  // A download of unknown size has neither size line nor time left; both are filtered out below
  // and the label stands alone.
  const progress = phase === 'downloading' && status.download && describeDownloadProgress(t, status.download)
  return (
    <div data-slot="update-strip" className={styles.strip}>
      <span role="status">
        {phase === 'checking' && t('update.checking')}
        {phase === 'up-to-date' && t('update.upToDate')}
        {progress && [progress.label, progress.sizeLine, progress.timeLeft].filter(Boolean).join(' · ')}
      </span>
      {updater.check && !statusOnly ? (
        <Tooltip>
          <TooltipTrigger asChild>
            <Button
              variant="ghost"
              size="xs"
              aria-label={t('update.versionCheckForUpdates', { version })}
              aria-disabled={button.busy || button.disabled}
              onClick={checkForUpdates}
            >
              {t('update.version', { version })}
            </Button>
          </TooltipTrigger>
          <TooltipContent>{t('update.checkForUpdates')}</TooltipContent>
        </Tooltip>
      ) : (
        <span className={styles.version}>{t('update.version', { version })}</span>
      )}
      {phase === 'update' && !statusOnly && (
        <Button size="xs" loading={status.restart.phase === 'installing'} onClick={restartToUpdate}>
          {t(restartButtonLabel(status))}
        </Button>
      )}
    </div>
  )
}
