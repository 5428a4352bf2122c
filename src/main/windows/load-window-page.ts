import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ShellWindow } from '#platform/window.ts'

/** A later load took over before this one began. A refusal, not a failure. */
export class PageLoadSupersededError extends Error {
  override readonly name = 'PageLoadSupersededError'

  constructor() {
    super('Another page load took the place of this one')
  }
}

export interface PageLoadOptions {
  log: ScopedLogger
  freezeCapMs?: number
  stillWanted?: () => boolean
}

/** What the old page shows is over: nobody should read it as the present state, or act on it. */
const freezeStyles = `
  html { pointer-events: none !important; opacity: 0.5 !important; filter: grayscale(1) !important; }
  *, ::before, ::after { animation-play-state: paused !important; caret-color: transparent !important; }
`
const defaultFreezeCapMs = 250
const closedMessage = 'The window closed before the page loaded'

/** Takes a window to another page. Until that is there, the old one stands still and shows it. */
export async function loadWindowPage(
  window: ShellWindow,
  load: () => Promise<void>,
  { log, freezeCapMs = defaultFreezeCapMs, stillWanted }: PageLoadOptions,
): Promise<void> {
  if (window.destroyed) throw new Error(closedMessage)
  const { page } = window
  const frozen = page.insertCss(freezeStyles).catch((err: unknown) => {
    log.warn('page freeze failed', { windowId: window.id, err })
    return null
  })
  try {
    const { promise: isLate, resolve } = Promise.withResolvers<void>()
    const cap = setTimeout(resolve, freezeCapMs)
    await Promise.race([frozen, isLate])
    clearTimeout(cap)
    if (window.destroyed) throw new Error(closedMessage)
    if (stillWanted?.() === false) throw new PageLoadSupersededError()
    await load()
  } finally {
    void frozen.then((key) => {
      // The new document has no such style.
      if (key !== null && !window.destroyed) page.removeCss(key).catch(() => {})
    })
  }
}
