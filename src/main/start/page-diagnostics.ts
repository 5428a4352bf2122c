/*
 * Brings what happens in pages into the log, by two separate ways. Console lines with a fixed
 * prefix are parsed and logged as they come. Calls, frames and notices are counted for each page
 * id and written as one summary when the window closes; only slow calls are logged at once.
 */
import { recordOf } from '#common/json/read.ts'
import type { FrameClass } from '#contract/desktop-channels/terminal-frames.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { PageTraffic } from '#backend/server/desktop-pages.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { WindowTracker } from '../windows/window-tracker.ts'
import { loggedAddress } from './start-marks.ts'

const perfPrefix = '[orvane-perf]'

/** Puts a page's console lines that begin with the prefix into the log. */
export function bridgeRendererPerfConsole({ id: windowId, page }: ShellWindow, log: ScopedLogger): void {
  page.on('console', ({ text, level, line, sourceId }) => {
    if (!text.startsWith(perfPrefix)) return
    const record = readPerfRecord(text.slice(perfPrefix.length).trim())
    // The record is spread first, so a page can't replace `windowId` or the other fields that are
    // set here.
    const fields = { ...record, windowId, consoleLevel: level, line, sourceId: loggedAddress(sourceId) }
    const message = typeof record.event === 'string' ? record.event : 'renderer perf'
    log.child('perf')[level === 'warning' || level === 'error' ? 'warn' : 'info'](message, fields)
  })
}

function readPerfRecord(raw: string): Record<string, unknown> {
  try {
    // Valid JSON that `recordOf` makes no record of is kept as its raw text, like text that can't
    // be parsed.
    return recordOf(JSON.parse(raw)) ?? { raw }
  } catch {
    return { raw }
  }
}

interface Traffic {
  invokes: number
  frames: Partial<Record<FrameClass, { frames: number; units: number }>>
  notices: Record<string, number>
}

/** Logs slow calls of pages at once, and what a window asked and was sent when it closes. */
export function countPageTraffic(tracker: WindowTracker, logger: ScopedLogger): PageTraffic {
  const log = logger.child('perf')
  const pages = new Map<number, Traffic>()
  const trafficOf = (pageId: number) =>
    pages.getOrInsertComputed(pageId, () => ({ invokes: 0, frames: {}, notices: {} }))
  // Windows are logged by `windowId` but counted by `webContentsId`. A page without traffic has no
  // entry, and its line then holds the window's id alone. Deleting the entry keeps the map from
  // growing with every window.
  tracker.afterClosed(({ windowId, webContentsId }) => {
    log.info('window traffic', { windowId, ...pages.get(webContentsId) })
    pages.delete(webContentsId)
  })

  return {
    onInvoke: (pageId) => void (trafficOf(pageId).invokes += 1),
    onSlowInvoke: (channel, elapsedMs, pageId, argumentCount) =>
      log.info('slow invoke', { channel, elapsedMs: Math.round(elapsedMs), pageId, argumentCount }),
    frameCounterOf(pageId) {
      // Taken once for each counter, so that a sent frame needs no lookup in the map. Both objects
      // belong to the entry that the summary reads.
      const { frames, notices } = trafficOf(pageId)
      return {
        frameSent(frameClass, units) {
          // Two frames of one class with 10 and 5 units add up to `{ frames: 2, units: 15 }`.
          const sent = (frames[frameClass] ??= { frames: 0, units: 0 })
          sent.frames++
          sent.units += units
        },
        noticeSent: (kind) => void (notices[kind] = (notices[kind] ?? 0) + 1),
      }
    },
  }
}
