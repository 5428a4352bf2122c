/*
 * Keeps one page-wide record of the updater's status and of how the last check went, and lets
 * components read it and act on it. A follower turns the updater's events into changes of that
 * record, and readers get it together with the row derived from it. Checking and installing first
 * note their operation, so that an error without a name can be told as theirs, and then call the
 * host. How they end comes back through the events, so the follower has to be mounted.
 */
import { useEffect } from 'react'
import type { UpdateStatus } from '#contract/desktop-channels/updates.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isUpdateDownloadProgress } from './download-progress.ts'
import { updateRowModel, type CheckPhase, type UpdateRow } from './update-row.ts'
import { noteUpdaterOperation, reportUpdaterError } from './updater-error.ts'

interface AppUpdates {
  status: UpdateStatus
  check: CheckPhase
}

const none: AppUpdates = {
  status: {
    version: null,
    downloaded: false,
    requiresAdminInstall: false,
    download: null,
    restart: { phase: 'idle', activeToolCalls: 0 },
  },
  check: 'idle',
}
const updates = createPageValue(none)
/**
 * Merges one level deep: `status` is replaced whole, so a change to one of its fields has to
 * spread the current status first.
 */
const change = (changes: Partial<AppUpdates>) => updates.set({ ...updates.read(), ...changes })

/** Follows the updates of the desktop application, and tells its failures. Once in every window. */
export function useFollowedUpdates(): void {
  const t = useTranslation()
  useEffect(() => {
    const updater = getHostBridge()?.updater
    if (!updater) return
    // Once an event has brought a status, the answer of `getStatus` may be older and is dropped.
    let isTold = false
    const take = (status: UpdateStatus) => {
      const before = updates.read()
      const download = isUpdateDownloadProgress(status.download) ? status.download : null
      // The failure of a download that nobody asked for is told by this alone.
      const hasFailed = before.check === 'found' && before.status.download !== null && download === null
      // If `check` stayed 'found' after the download is gone, the indicator would go back to
      // 'checking'.
      change({ status: { ...status, download }, ...(hasFailed && { check: 'idle' }) })
    }
    // The host may lack some of these methods, which leaves undefined entries here; the cleanup
    // skips them.
    const stops = [
      updater.onStatusChanged?.((status) => {
        isTold = true
        take(status)
      }),
      updater.onDownloadProgress?.((download) => {
        // A malformed report is ignored and the last good one stays, whereas a malformed download
        // within a status counts as none.
        if (isUpdateDownloadProgress(download)) change({ status: { ...updates.read().status, download } })
      }),
      updater.onUpdateAvailable?.(() => change({ check: 'found' })),
      updater.onUpdateDownloaded?.(() => change({ check: 'idle' })),
      updater.onUpdateNotAvailable?.(() =>
        change({ check: updates.read().status.downloaded ? 'ready-is-latest' : 'up-to-date' }),
      ),
      updater.onError?.((message, operation) => {
        // A failed install says nothing about the last check, so `check` keeps its value.
        if (operation !== 'install') change({ check: operation === 'check' ? 'failed' : 'download-failed' })
        reportUpdaterError(message, t, operation)
      }),
    ]
    // Without the answer the next change tells.
    updater.getStatus?.().then(
      (status) => isTold || take(status),
      () => {},
    )
    return () => stops.forEach((stop) => stop?.())
  }, [t])
}

export function useAppUpdates(): AppUpdates & UpdateRow {
  const { status, check } = usePageValue(updates)
  const { restart, downloaded, download } = status
  return { status, check, ...updateRowModel(restart.phase, downloaded, download, check) }
}

export function checkForUpdates(): void {
  noteUpdaterOperation({ kind: 'check' })
  // Set before the call, so that the events overwrite it. The fallback below resets nothing but
  // 'checking', which keeps an outcome that an event has already written.
  change({ check: 'checking' })
  // The listeners hear how it ends.
  void getHostBridge()
    ?.updater?.check?.()
    .finally(() => updates.read().check === 'checking' && change({ check: 'idle' }))
}

export function restartToUpdate(): void {
  const { requiresAdminInstall } = updates.read().status
  noteUpdaterOperation({ kind: 'install', requiresAdminInstall })
  void getHostBridge()?.updater?.install?.()
}
