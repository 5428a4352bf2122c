/*
 * Puts a download report into translated words: a label, a percentage, a line of sizes and the
 * time left. What can't be worked out, for want of a total or a rate, is null, and callers leave
 * it out.
 */
import type { UpdateDownloadProgress } from '#contract/desktop-channels/updates.ts'
import type { Translator } from '#contract/messages/translator.ts'

const megabyte = 1024 * 1024

export interface DownloadTexts {
  label: string
  percent: number | null
  sizeLine: string | null
  timeLeft: string | null
}

const titles = {
  downloading: 'update.download.titleDownloading',
  verifying: 'update.download.titleVerifying',
  preparing: 'update.download.titlePreparing',
} as const

export const describeDownloadTitle = (t: Translator, phase: UpdateDownloadProgress['phase']): string => t(titles[phase])

/** How far the download of a newer version is, in words. */
export function describeDownloadProgress(t: Translator, { phase, progress }: UpdateDownloadProgress): DownloadTexts {
  const label = t(`update.download.${phase}`)
  if (!progress) return { label, percent: null, sizeLine: null, timeLeft: null }
  const { transferred, total, bytesPerSecond } = progress
  const megabytes = (bytes: number) => `${(bytes / megabyte).toLocaleString(t.locale, { maximumFractionDigits: 1 })} MB`
  const sizes = { done: megabytes(transferred), total: megabytes(total) }
  // An unknown rate is treated like a rate of 0: both leave out the speed and the time left, so
  // nothing is divided by zero.
  const rate = bytesPerSecond ?? 0
  return {
    label,
    percent: total > 0 ? Math.floor(Math.min(100, (transferred / total) * 100)) : null,
    sizeLine:
      total === 0
        ? null
        : rate > 0
          ? t('update.download.sizeLine', { ...sizes, rate: megabytes(rate) })
          : t('update.download.sizeLineNoRate', sizes),
    timeLeft: rate > 0 && total > transferred ? timeLeftText(t, (total - transferred) / rate) : null,
  }
}

function timeLeftText(t: Translator, seconds: number): string {
  // Rounds up to steps of five seconds and never below five: 0.5 gives 5, 57 gives 60 and so goes
  // on to minutes.
  const rounded = Math.max(5, Math.ceil(seconds / 5) * 5)
  if (rounded < 60) return t('update.download.secondsLeft', { count: rounded })
  // Minutes come from the unrounded seconds: 90 / 60 is 1.5 and gives 2.
  return t('update.download.minutesLeft', { count: Math.max(1, Math.round(seconds / 60)) })
}
