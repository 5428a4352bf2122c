import { localOrigin } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'

/** A page of this computer's own back end. */
export const isTrustedLocalUrl = (address: string): boolean => URL.parse(address)?.origin === localOrigin

/**
 * Whether a window shows the page of another machine. Only one on this computer's own back end may use everything that
 * the desktop offers.
 */
export const showsRemotePage = ({ page }: ShellWindow): boolean => !isTrustedLocalUrl(page.url)

export interface NavigationGuardOptions {
  /** Hands an address to the person's browser or mail program. */
  openOutside: (address: string) => void
  isRecovering: (windowId: number) => boolean
  onBlockedDisconnectedNavigation: (windowId: number) => void
}

/** Keeps a window on the pages of its own back end: every other address is opened outside. */
export function guardNavigation(window: ShellWindow, options: NavigationGuardOptions): void {
  const { isRecovering, onBlockedDisconnectedNavigation } = options
  const { id, page } = window
  const openOutside = (url: string) => !isTrustedLocalUrl(url) && options.openOutside(url)
  const keepOrigin = (attempt: { preventDefault(): void }, url: string) => {
    const origin = URL.parse(url)?.origin
    if (origin !== 'null' && origin === URL.parse(page.url)?.origin) return
    attempt.preventDefault()
    openOutside(url)
  }

  page.onOpenWindow(openOutside)
  page.on('willRedirect', keepOrigin)
  page.on('willNavigate', (attempt, url) => {
    // The server is away: its page would give way to the browser's error page.
    if (!isRecovering(id) || isTrustedLocalUrl(url) || !showsRemotePage(window)) return keepOrigin(attempt, url)
    attempt.preventDefault()
    onBlockedDisconnectedNavigation(id)
  })
}
