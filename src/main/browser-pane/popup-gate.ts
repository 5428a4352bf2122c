/*
 * Decides for each key whether one more window may open, by its recent admissions and its count of
 * open popups. admit reads that count but doesn't raise it: the caller has to report popupOpened
 * and popupClosed.
 */
import { browserLimits } from '#common/browser/operations.ts'

/** Limits the windows that the page of a tab may open. */
export function createPopupGate(now: () => number) {
  const { windowBurst, windowBurstMs, openPopupsMax } = browserLimits
  const openedAt = new Map<string, number[]>()
  const openPopups = new Map<string, number>()

  return {
    admit(key: string, kind: 'popup' | 'tab'): boolean {
      const time = now()
      // Lists are stored with at least one time, the newest last, so that one tells whether the
      // whole entry has expired.
      for (const [each, times] of openedAt) if (time - times.at(-1)! >= windowBurstMs) openedAt.delete(each)
      const recent = openedAt.get(key)?.filter((at) => time - at < windowBurstMs) ?? []
      if (recent.length >= windowBurst) return false
      if (kind === 'popup' && (openPopups.get(key) ?? 0) >= openPopupsMax) return false
      openedAt.set(key, [...recent, time])
      return true
    },
    popupOpened: (key: string): void => void openPopups.set(key, (openPopups.get(key) ?? 0) + 1),
    popupClosed(key: string): void {
      const left = (openPopups.get(key) ?? 0) - 1
      if (left > 0) openPopups.set(key, left)
      else openPopups.delete(key)
    },
  }
}
