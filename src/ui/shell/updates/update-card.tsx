/*
 * Fills a card with one of two parts, picked from the shared update state: what a restart means
 * once a version is ready, or else how far its download is. The restart part also asks the server
 * what runs there; the download part works from the report it is handed. With neither a ready
 * version nor a download the card is empty.
 */
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { UpdateDownloadProgress } from '#contract/desktop-channels/updates.ts'
import { AgentRestartWarning, useAgentsRestarting } from './agent-restart-warning.tsx'
import { useAppUpdates } from './app-updates.ts'
import { describeDownloadProgress, describeDownloadTitle } from './download-texts.ts'
import { describeRestartConsequence, useServerRunningWork } from './running-work.ts'
import { updateIndicatorPhase } from './update-row.ts'
import styles from './updates.module.css'

/** How far the newer version is, or what the restart into it means for what runs now. */
export function UpdateCard() {
  const { status, check } = useAppUpdates()
  // The 'update' phase also covers a restart that is waiting or installing, so the details stay up
  // until the end.
  const isReady = updateIndicatorPhase(status, check) === 'update'
  return (
    <div className={styles.card}>
      {isReady ? <RestartDetails /> : status.download && <DownloadDetails download={status.download} />}
    </div>
  )
}

function RestartDetails() {
  const t = useTranslation()
  const { restart, version } = useAppUpdates().status
  // Null while the lists load, so the sentence about the consequence comes later instead of first
  // claiming that nothing runs.
  const work = useServerRunningWork()
  const restarting = useAgentsRestarting(true)
  const consequence = work && describeRestartConsequence(work)
  return (
    <>
      <strong>{t('update.readyHintAlone', { version: version ?? '' })}</strong>
      {restart.phase === 'waiting' && <p>{t('update.waitingHint', { count: restart.activeToolCalls })}</p>}
      {consequence && <p>{t(`update.state.${consequence.key}`, { count: consequence.count })}</p>}
      <AgentRestartWarning count={restarting} />
    </>
  )
}

function DownloadDetails({ download }: { download: UpdateDownloadProgress }) {
  const t = useTranslation()
  // With a total of 0 `percent` is null, which hides the bar instead of showing it at zero.
  const { label, percent, sizeLine, timeLeft } = describeDownloadProgress(t, download)
  return (
    <>
      <strong>{describeDownloadTitle(t, download.phase)}</strong>
      {percent !== null && <ProgressBar percent={percent} label={label} />}
      {sizeLine && <p>{[sizeLine, timeLeft].filter(Boolean).join(' · ')}</p>}
    </>
  )
}
