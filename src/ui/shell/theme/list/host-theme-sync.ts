/*
 * Copies theme files that change on the host to this computer, by comparing the fingerprints of
 * one listing with those of the last. The first listing that succeeds is only a baseline and
 * copies nothing. Each signal after that starts a sync once the signals have paused, and only new
 * or changed files are read and installed. The hook takes the client as the host and the bridge as
 * the target, and does nothing without a bridge or a connection id.
 */
import { useEffect } from 'react'
import type { ThemeInstallResult, ThemeListing } from '#common/themes/theme-listing.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { themesBridge } from './themes-bridge.ts'

export interface HostThemeOperations {
  list(): Promise<ThemeListing>
  read(file: string): Promise<string>
  install(text: string, file: string, options: { follow: true }): Promise<ThemeInstallResult>
  /** The host's themes changed, or may have while the page heard nothing. */
  subscribe(listener: () => void): () => void
}

/** Hands each theme file that changes on the host to this computer, which refreshes the copies that came from there. */
export function followHostThemes(host: HostThemeOperations, settleMs = 1000): () => void {
  // The fingerprints to compare with next, undefined until a listing has succeeded. A failed
  // listing leaves them as they are.
  let known: Map<string, string> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDisposed = false

  async function listFingerprints(): Promise<Map<string, string> | undefined> {
    try {
      const { families } = await host.list()
      return new Map(families.map((family) => [family.file, family.contentHash ?? JSON.stringify(family)]))
    } catch (err) {
      pageLog('theme', "the host's themes could not be listed", { err }, 'debug')
      return undefined
    }
  }

  /** False when the next sync has to try again. */
  async function copy(file: string): Promise<boolean> {
    try {
      const text = await host.read(file)
      // Disposal may have happened during the read, so it is checked again before installing. Only
      // `busy` asks for another try; `skipped` counts as done.
      return !isDisposed && (await host.install(text, file, { follow: true })).status !== 'busy'
    } catch (err) {
      pageLog('theme', "a host's theme could not be copied", { file, err }, 'warn')
      return false
    }
  }

  async function sync(): Promise<void> {
    const current = isDisposed ? undefined : await listFingerprints()
    if (!current) return
    const earlier = known
    // The same map is edited in the loop below, so those edits are what the next sync compares
    // with.
    known = current
    if (!earlier) return
    for (const [file, fingerprint] of current) {
      if (isDisposed) return
      const before = earlier.get(file)
      if (before === fingerprint || (await copy(file))) continue
      // Puts back the earlier state of a file that was not copied, so that it still differs next
      // time. Nothing retries by itself: it waits for the next signal.
      if (before === undefined) current.delete(file)
      else current.set(file, before)
    }
  }

  let queue = sync()
  const unsubscribe = host.subscribe(() => {
    clearTimeout(timer)
    // Chained so that two syncs never overlap and each compares with what the one before it left.
    timer = setTimeout(() => void (queue = queue.then(sync)), settleMs)
  })
  return () => {
    isDisposed = true
    clearTimeout(timer)
    unsubscribe()
  }
}

export function useHostThemeSync(connectionId: string | undefined): void {
  const { app, events } = useBackendClient()
  useEffect(() => {
    const bridge = themesBridge()
    if (connectionId === undefined || !bridge) return
    return followHostThemes({
      list: () => app.listUserThemes(),
      read: (file) => app.readUserThemeFile(file),
      install: (text, file, options) => bridge.installFromHost(text, file, options),
      subscribe(listener) {
        const stops = [
          events.onUserThemesChanged(listener),
          events.onReconnect?.(listener),
          events.onDeliveryGap?.((gap) => {
            // A gap that covers all events may have swallowed a theme change, so it counts as one.
            if (gap.all || gap.events.includes('user-themes-changed')) listener()
          }),
        ]
        return () => stops.forEach((stop) => stop?.())
      },
    })
  }, [app, events, connectionId])
}
