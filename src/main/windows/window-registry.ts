import { randomUUID } from 'node:crypto'
import { recordOf } from '#common/json/read.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import {
  findDisplay,
  isRoute,
  localConnection,
  readPlacement,
  readWindowRecord,
  rootRoute,
  type Placement,
  type WindowConnection,
  type WindowRecord,
} from './window-record.ts'

const openWindowsKey = 'window.openWindows'
const lastStateKey = 'window.lastState'
/** A window that is being moved reports many places. */
const persistDelayMs = 500

/** Keeps the record of one window current. */
export interface WindowPersistence {
  readonly key: string
  /** What the window shows from now on is only for now, until the person goes elsewhere in it. */
  holdRoute(): void
}

/** Remembers every open window, so that the next launch brings them back. */
export interface WindowRegistry {
  /** What the last run left open, or else the window that it closed last; the most recent comes last. */
  recall(): WindowRecord[]
  attach(window: ShellWindow, from: { key?: string; route: string; connection: WindowConnection }): WindowPersistence
  /** Windows that went all at once, as in a crash. Asked in the same moment. */
  lostJustNow(): WindowRecord[]
  persist(): void
  /** Writes what is open now. Windows that close from here on will come back. */
  close(): void
}

export function createWindowRegistry({
  db,
  displays,
}: { db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting' | 'isClosed'> } & Pick<
  Shell,
  'displays'
>): WindowRegistry {
  const entries = new Map<ShellWindow, WindowRecord>()
  let lost: WindowRecord[] = []
  let timer: NodeJS.Timeout | undefined
  let isOver = false

  const place = (window: ShellWindow): Placement => {
    const bounds = window.normalBounds()
    const display = findDisplay(bounds, displays())
    return {
      version: 1,
      bounds,
      displayId: display.id,
      displayBounds: display.bounds,
      isMaximized: window.maximized,
      isFullScreen: window.fullScreen,
      ...(display.label && { displayLabel: display.label }),
      displayScaleFactor: display.scaleFactor,
    }
  }
  const write = (key: string, value: unknown) => {
    // Past the announcing writer: no page reads these, and a window that is moved would wake them all.
    if (!db.isClosed()) db.setSetting(key, JSON.stringify(value))
  }
  const persist = () => {
    clearTimeout(timer)
    timer = undefined
    if (!isOver) write(openWindowsKey, { version: 1, windows: [...entries.values()] })
  }
  const persistSoon = () => void (timer ??= setTimeout(persist, persistDelayMs).unref())

  return {
    recall() {
      const { version, windows } = recordOf(db.getSettingParsed(openWindowsKey)) ?? {}
      const open =
        version === 1 && Array.isArray(windows) ? windows.flatMap((each) => readWindowRecord(each) ?? []) : []
      if (open.length > 0) return open
      const stored = db.getSettingParsed(lastStateKey)
      const placement = readPlacement(stored)
      if (!placement) return []
      const route = recordOf(stored)?.route
      return [
        {
          ...placement,
          key: randomUUID(),
          route: isRoute(route) ? route : rootRoute,
          connection: localConnection,
        },
      ]
    },

    attach(window, { key = randomUUID(), route, connection }) {
      let isHeld = false
      const refresh = (changes: Partial<WindowRecord> = {}) => {
        const known = entries.get(window)
        if (!known) return
        entries.set(window, { ...known, ...place(window), ...changes })
        persistSoon()
      }
      entries.set(window, { ...place(window), key, route, connection })
      for (const event of ['move', 'resize', 'maximize', 'unmaximize', 'enterFull', 'leaveFull'] as const)
        window.on(event, () => refresh())
      window.page.on('committed', (url, isSameDocument) => {
        if (isSameDocument) isHeld = false
        const shown = URL.parse(url)?.hash
        if (!isHeld && isRoute(shown)) refresh({ route: shown })
      })
      window.on('closed', () => {
        const last = entries.get(window)!
        entries.delete(window)
        if (isOver) return
        if (lost.push(last) === 1) setImmediate(() => (lost = []))
        const { key: _key, connection: bound, route: lastRoute, ...placement } = last
        const shown =
          bound.kind === 'remote' ? { remote: { configId: bound.configId, route: lastRoute } } : { route: lastRoute }
        if (entries.size === 0) write(lastStateKey, { ...placement, ...shown })
        persistSoon()
      })
      persistSoon()
      return { key, holdRoute: () => void (isHeld = true) }
    },

    lostJustNow: () => lost,
    persist,
    close() {
      persist()
      isOver = true
    },
  }
}
