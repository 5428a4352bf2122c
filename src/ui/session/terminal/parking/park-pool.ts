import type { Terminal } from '@xterm/xterm'
import type { TerminalViewCursor } from '../protocol/output-sequencer.ts'

/** The widget of a closed view, kept for the next view of the same terminal. */
export interface ParkedTerminal<Widget = Pick<Terminal, 'dispose'>> {
  terminal: Widget
  /** The WebGL renderer; null when there is none, or its context was lost. */
  webgl: ParkedRenderer | null
  /** The last output that the widget has shown. */
  cursor: TerminalViewCursor
  exited: boolean
  /** The part of the page in which the widget was shown. */
  scope: string
}

export interface ParkedRenderer {
  readonly lost: boolean
  dispose(): void
}

export interface TerminalParkPool<Entry extends ParkedTerminal> {
  park(terminalId: string, entry: Entry): void
  take(terminalId: string): Entry | undefined
  /** Disposes of the widgets of all other terminals. */
  retainOnly(terminalIds: Iterable<string>): void
  /** @uncalled */
  disposeAll(): void
  readonly size: number
}

export interface ParkPoolOptions {
  maxParked?: number
  /** The most parked widgets with a WebGL context: a browser gives a page only a few. */
  maxWithWebgl?: number
  ttlMs?: number
  timers?: { set(run: () => void, ms: number): unknown; clear(timer: unknown): void }
}

const pageTimers = {
  set: (run: () => void, ms: number): unknown => setTimeout(run, ms),
  clear: (timer: unknown) => clearTimeout(timer as Parameters<typeof clearTimeout>[0]),
}

export function createTerminalParkPool<Entry extends ParkedTerminal>({
  maxParked = 8,
  maxWithWebgl = 3,
  ttlMs = 300_000,
  timers = pageTimers,
}: ParkPoolOptions = {}): TerminalParkPool<Entry> {
  /** The parked widgets, the oldest first. */
  const records = new Map<string, { entry: Entry; timer: unknown }>()

  function remove(terminalId: string): Entry | undefined {
    const record = records.get(terminalId)
    timers.clear(record?.timer)
    records.delete(terminalId)
    return record?.entry
  }
  const drop = (terminalId: string) => remove(terminalId)?.terminal.dispose()

  return {
    get size() {
      return records.size
    },
    park(terminalId, entry) {
      const known = remove(terminalId)
      if (known && known.terminal !== entry.terminal) known.terminal.dispose()
      if (entry.webgl?.lost) entry.webgl = null
      records.set(terminalId, { entry, timer: timers.set(() => drop(terminalId), ttlMs) })
      for (const id of [...records.keys()].slice(0, Math.max(0, records.size - maxParked))) drop(id)
      const drawn = [...records.values()].filter(({ entry: { webgl } }) => webgl && !webgl.lost)
      for (const { entry: oldest } of drawn.slice(0, Math.max(0, drawn.length - maxWithWebgl))) {
        oldest.webgl?.dispose()
        oldest.webgl = null
      }
    },
    take: remove,
    retainOnly(terminalIds) {
      const kept = new Set(terminalIds)
      for (const id of records.keys()) if (!kept.has(id)) drop(id)
    },
    disposeAll() {
      for (const id of records.keys()) drop(id)
    },
  }
}
