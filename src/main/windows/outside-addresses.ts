import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { localOrigin, type Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'

const outsideSchemes: readonly string[] = ['http:', 'https:', 'mailto:']

/** Keeps a window on the pages of its own back end: every other address goes to the person's browser or mail program. */
export function keepOnOwnPages(window: ShellWindow, open: Shell['open'], logger: ScopedLogger): void {
  const openOutside = (url: string) => {
    const address = URL.parse(url)
    if (!address || !outsideSchemes.includes(address.protocol) || address.origin === localOrigin) return
    open.external(address.href).catch((err: unknown) => logger.warn('an address could not be opened', { err }))
  }
  const { page } = window
  page.onOpenWindow(openOutside)
  for (const event of ['willNavigate', 'willRedirect'] as const) {
    page.on(event, (attempt, url) => {
      if (URL.parse(url)?.origin === URL.parse(page.url)?.origin) return
      attempt.preventDefault()
      openOutside(url)
    })
  }
}

/** Only a window that shows a page of this computer's own back end may use everything that the desktop offers. */
export const showsRemotePage = ({ page }: ShellWindow): boolean => URL.parse(page.url)?.origin !== localOrigin
