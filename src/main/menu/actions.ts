/*
 * Carries out actions by name, one function for a single window and one for the program as a
 * whole. The callers pass the parts of the desktop they hold, and neither function reports whether
 * anything was done. Work that takes time is started and not waited for.
 */
import { arrangeMacApplications, type MacArrangement } from '#platform/desktop/mac-applications.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'

/** Does something to a window. Actions with other names do nothing. */
export function runWindowAction(zoom: DesktopContext['zoom'], window: ShellWindow, action: string): void {
  switch (action) {
    case 'zoom-in':
      return zoom.stepIn()
    case 'zoom-out':
      return zoom.stepOut()
    case 'zoom-reset':
      return zoom.reset()
    case 'toggle-full-screen':
      return window.setFullScreen(!window.fullScreen)
    case 'minimize':
      return window.minimize()
    case 'zoom':
      // This is the macOS sense of the word, which switches between maximized and normal size. The
      // zoom of the page has the `zoom-` actions above.
      if (process.platform !== 'darwin') return
      return window.maximized ? window.unmaximize() : window.maximize()
    case 'reload':
      return window.page.reload()
    case 'force-reload':
      return window.page.reload(true)
  }
}

type AppActionContext = Pick<DesktopContext, 'shell' | 'quitting' | 'windows' | 'logger'>

/** Does something to the whole program. Actions with other names do nothing. */
export function runAppAction({ shell, quitting, windows, logger }: AppActionContext, action: string): void {
  // The windows belong to the browser's process, so that is the one to arrange. If no such process
  // is found, nothing happens.
  const arrange = async (what: MacArrangement) => {
    const browser = (await shell.gpu?.processes())?.find(({ type }) => type === 'browser')
    if (browser) await arrangeMacApplications(browser.pid, what)
  }
  switch (action) {
    case 'quit':
      return void quitting.quit()
    case 'quit-and-end-sessions':
      // Does nothing while ending the sessions is not on offer.
      return void (quitting.offersEndSessions() && quitting.quit({ endSessions: true }))
    case 'hide':
    case 'hide-others':
    case 'show-all':
      if (process.platform !== 'darwin') return
      return void arrange(action).catch((err: unknown) =>
        logger.warn('programs could not be arranged', { action, err }),
      )
    case 'bring-all-to-front':
      if (process.platform === 'darwin') windows.list().forEach(windows.bringToFront)
  }
}
