import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ShellWindow } from '#platform/window.ts'

type MarkFields = Record<string, unknown>

/** Named moments of the start. */
export interface StartMarks {
  mark: (name: string, fields?: MarkFields) => void
  /** Logs the marks that wait. With a bound logger, later ones are then logged at once. */
  flush(logger: ScopedLogger): void
  bindLogger(logger: ScopedLogger): void
}

/** `ORVANE_PERF=startup` switches the category on; several are parted by commas. */
export const isPerfCategoryOn = (category: 'startup' | 'forwards', env = process.env): boolean =>
  env.ORVANE_PERF?.split(',').includes(category) ?? false

export const toTenths = (value: number): number => Math.round(value * 10) / 10

export function startupMarks(enabled: () => boolean): StartMarks {
  const createdAt = performance.now()
  const waiting: MarkFields[] = []
  let bound: ScopedLogger | undefined
  let wasFlushed = false

  const flush = (logger: ScopedLogger) => {
    if (!enabled()) return
    wasFlushed = true
    for (const mark of waiting.splice(0)) logger.child('perf').info('startup mark', mark)
  }
  return {
    mark(name, fields) {
      if (!enabled()) return
      const now = performance.now()
      waiting.push({ name, atMs: toTenths(now - createdAt), processElapsedMs: toTenths(now), ...fields })
      if (bound && wasFlushed) flush(bound)
    },
    flush,
    bindLogger: (logger) => void (bound = logger),
  }
}

/** An address as logs show it: a server's page carries its token in the query. */
export function loggedAddress(address: string): string {
  const url = URL.parse(address)
  return url ? `${url.protocol}//${url.host}${url.pathname}${url.hash.split('?', 1)[0]}` : ''
}

export function logStartupNavigation({ id: windowId, page }: ShellWindow, marks: Pick<StartMarks, 'mark'>): void {
  const mark = (name: string, fields?: MarkFields) =>
    marks.mark(name, { windowId, url: loggedAddress(page.url), ...fields })
  page.on('startNavigation', (url, isSameDocument) =>
    mark('window did-start-navigation', { navigationUrl: loggedAddress(url), isSameDocument }),
  )
  page.on('startLoading', () => mark('window did-start-loading'))
  page.on('domReady', () => mark('window dom-ready'))
  page.on('loaded', () => mark('window main-frame finish-load'))
  page.on('painted', () => mark('window first paint'))
}
