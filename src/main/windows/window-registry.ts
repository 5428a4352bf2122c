import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import { clampInto, findDisplay, matchSavedDisplay, placementOn } from './placement.ts'
import {
  readStoredWindows,
  toLastState,
  windowKeys,
  type ReopenTarget,
  type RestoredWindows,
} from './stored-windows.ts'
import {
  asLocalRecord,
  isRoute,
  overlayKindOf,
  placementOf,
  type OverlayKind,
  type Placement,
  type WindowConnection,
  type WindowRecord,
} from './window-record.ts'

/** A window that is being moved reports many places. */
const persistDelayMs = 500
/** How long after a window opened or a display changed it is the desktop that moves windows, not the person. */
const desktopMovesMs = 2_000

/** Keeps the record of one window current. */
export interface WindowPersistence {
  readonly key: string
  /**
   * Keeps the remembered route as it is: what the window shows from now on is only for now, until the person goes
   * elsewhere in it.
   */
  holdRoute(): void
}

/** Keeps the records of remote windows in the list until their connections are ready. */
export interface RestoreGate {
  /** The record as it is now: its connection may have been removed meanwhile. Nothing once its window exists. */
  find(key: string): WindowRecord | undefined
  /** The window will not be created. */
  drop(key: string): void
}

/** Remembers every open window, so that the next launch brings them back. */
export interface WindowRegistry {
  /** Reads what the last run left. Once, at the start. */
  restoreWindows(newKey: () => string): RestoredWindows | undefined
  targetToReopen(): ReopenTarget | undefined
  latestWindowState(): Placement | undefined
  overlayPlacement(kind: OverlayKind): Placement | undefined
  /** Leaves these windows to the next launch: this run opens none of them. */
  holdRestoreSetForProcess(records: readonly WindowRecord[]): void
  openRestoreGate(records: readonly WindowRecord[]): RestoreGate
  /** `isRestored`: the record's place is the one that the window is to have. */
  attach(window: ShellWindow, record: WindowRecord, isRestored: boolean): WindowPersistence
  /** The window shows another machine from now on. */
  setConnection(window: ShellWindow, connection: WindowConnection): void
  /** Windows that went all at once, as in a crash. Asked in the same moment. */
  lostJustNow(): WindowRecord[]
  scrubConnection(configId: string): void
  savedDisplayReturned(): void
  persist(): void
  /** Writes what is open now. Windows that close from here on will come back. */
  close(): void
}

export interface WindowRegistryOptions extends Pick<Shell, 'displays'> {
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting' | 'isClosed'>
  logger: ScopedLogger
}

interface Entry {
  record: WindowRecord
  /** `provisional`: on another display than its own, which is missing. Only a `placed` window tells its place. */
  state: 'opening' | 'provisional' | 'placed'
  overlayKind: OverlayKind | undefined
  /** What an overlay window is for, whichever machine it shows. */
  stickyRoute: string | undefined
}

export function createWindowRegistry({ db, displays, logger }: WindowRegistryOptions): WindowRegistry {
  /** The most recent comes last. */
  const entries = new Map<ShellWindow, Entry>()
  /** Records without a window yet, by key. */
  const waiting = new Map<string, WindowRecord>()
  let overlays = new Map<OverlayKind, Placement>()
  let latest: Placement | undefined
  let target: ReopenTarget | undefined
  let lost: WindowRecord[] = []
  let timer: NodeJS.Timeout | undefined
  let disturbedAt = 0
  /** A run that has opened no window leaves the stored list as it is. */
  let replacesList = false
  let isOver = false

  const write = (key: string, value: unknown) => {
    try {
      // Past the announcing writer: no page reads these, and a window that is moved would wake them all.
      if (!db.isClosed()) db.setSetting(key, JSON.stringify(value))
    } catch (err) {
      logger.debug('the places of windows were not stored', { key, err })
    }
  }
  const refresh = (window: ShellWindow, entry: Entry) => {
    if (entry.state !== 'placed') return
    const { key, route, connection } = entry.record
    const bounds = window.normalBounds()
    const placement: Placement = {
      ...placementOn(findDisplay(bounds, displays()), bounds),
      isMaximized: window.maximized,
      isFullScreen: window.fullScreen,
    }
    entry.record = { ...placement, key, route, connection }
    if (!entry.overlayKind) {
      latest = placement
      return
    }
    overlays.set(entry.overlayKind, placement)
    write(windowKeys.overlay(entry.overlayKind), placement)
  }
  const persist = () => {
    clearTimeout(timer)
    timer = undefined
    if (isOver) return
    for (const [window, entry] of entries) refresh(window, entry)
    const windows = [...waiting.values(), ...entries.values().map(({ record }) => record)]
    if (replacesList) write(windowKeys.open, { version: 1, windows })
  }
  const persistSoon = () => void (timer ??= setTimeout(persist, persistDelayMs).unref())
  const findOwnDisplay = ({ record }: Entry) => matchSavedDisplay(record, displays(), displays()[0]!)
  const hold = (records: readonly WindowRecord[]) => records.forEach((record) => waiting.set(record.key, record))

  const endProvisional = (entry: Entry, reason: string) => {
    entry.state = 'placed'
    logger.debug('window is no longer provisional', { key: entry.record.key, reason })
    persistSoon()
  }
  const noteClosed = (window: ShellWindow, entry: Entry) => {
    entries.delete(window)
    if (isOver) return
    refresh(window, entry)
    const { record } = entry
    if (lost.push(record) === 1) setImmediate(() => (lost = []))
    if (!entry.overlayKind) {
      latest = placementOf(record)
      target = { connection: record.connection, route: record.route }
      write(windowKeys.last, toLastState(record))
    }
    persistSoon()
  }

  return {
    restoreWindows(newKey) {
      const stored = readStoredWindows(db, newKey)
      ;({ latest, target, overlays } = stored)
      return stored.restored
    },
    targetToReopen: () => target,
    latestWindowState: () => latest,
    overlayPlacement: (kind) => overlays.get(kind),
    holdRestoreSetForProcess: hold,
    openRestoreGate(records) {
      hold(records)
      return {
        find: (key) => waiting.get(key),
        drop: (key) => {
          if (waiting.delete(key)) persistSoon()
        },
      }
    },

    attach(window, record, isRestored) {
      const overlayKind = overlayKindOf(record.route)
      const entry: Entry = { record, state: 'opening', overlayKind, stickyRoute: overlayKind && record.route }
      let isHeld = false
      waiting.delete(record.key)
      entries.set(window, entry)
      replacesList = true

      window.opened.then(
        () => {
          entry.state = isRestored && !findOwnDisplay(entry).matched ? 'provisional' : 'placed'
          disturbedAt = performance.now()
          persistSoon()
        },
        // The window tells of that itself, and closes.
        () => {},
      )
      for (const event of ['move', 'resize', 'maximize', 'unmaximize', 'enterFull', 'leaveFull'] as const) {
        window.on(event, () => {
          // Else a display that is gone for good would keep its windows from ever being remembered anew.
          const isPersons = performance.now() - disturbedAt > desktopMovesMs
          if (entry.state === 'provisional' && isPersons) endProvisional(entry, 'moved-by-hand')
          persistSoon()
        })
      }
      window.on('focus', () => {
        if (entries.delete(window)) entries.set(window, entry)
        persistSoon()
      })
      window.page.on('committed', (url, isSameDocument) => {
        if (isSameDocument) isHeld = false
        const route = URL.parse(url)?.hash
        if (isHeld || !isRoute(route)) return
        entry.record = { ...entry.record, route }
        persistSoon()
      })
      window.on('closed', () => noteClosed(window, entry))
      return { key: record.key, holdRoute: () => void (isHeld = true) }
    },

    setConnection(window, connection) {
      const entry = entries.get(window)
      if (!entry) return
      entry.record = { ...entry.record, connection }
      persistSoon()
    },

    scrubConnection(configId) {
      const isBound = ({ connection }: Pick<WindowRecord, 'connection'>) =>
        connection.kind === 'remote' && connection.configId === configId
      const open = [...entries.values()].filter(({ record }) => isBound(record))
      const held = [...waiting.values()].filter(isBound)
      for (const entry of open) entry.record = asLocalRecord(entry.record, entry.stickyRoute)
      hold(held.map((record) => asLocalRecord(record)))
      if (target && isBound(target)) target = undefined
      const touched = open.length + held.length
      if (touched === 0) return
      logger.info('scrubbed removed connection from window records', { configId, touched })
      replacesList = true
      persist()
    },

    savedDisplayReturned() {
      disturbedAt = performance.now()
      for (const [window, entry] of entries) {
        if (entry.state !== 'provisional') continue
        const { display, matched } = findOwnDisplay(entry)
        if (!matched) continue
        const { key, isFullScreen, isMaximized } = entry.record
        const bounds = clampInto(entry.record.bounds, display.workArea)
        if (window.fullScreen) window.setFullScreen(false)
        window.setBounds(bounds)
        if (isFullScreen) window.setFullScreen(true)
        else if (isMaximized) window.maximize()
        const { id: displayId, label: displayLabel } = display
        logger.info('saved display returned; moved window back', { key, displayId, displayLabel, bounds })
        endProvisional(entry, 'saved-display-returned')
      }
    },

    lostJustNow: () => lost,
    persist,
    close() {
      persist()
      isOver = true
    },
  }
}
