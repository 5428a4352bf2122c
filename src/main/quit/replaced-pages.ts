/*
 * Keeps the ids of windows whose page has reported unsaved work, and returns a function that asks
 * the person before such a page is replaced. Reports from the page fill and empty the set, and the
 * function reads it on each call.
 */
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { confirmQuit } from './ask-in-page.ts'

type Context = Pick<DesktopContext, 'shell' | 'tracker' | 'translate' | 'windows'>

/** Makes what asks the person before another page takes the place of one with unsaved work. Its answer may be no. */
export function createReplacementGuard({ shell, tracker, translate, windows }: Context) {
  const unsaved = tracker.windowIds()
  shell.ipc.on(windowEvents.unsavedWork, ({ window }, isUnsaved) => {
    if (isUnsaved === true) unsaved.add(window.id)
    else unsaved.delete(window.id)
  })
  // Once another document is committed, the old page's work is gone and its mark with it. A move
  // within the same document keeps the mark.
  windows.onOpened(({ window }) =>
    window.page.on('committed', (_url, isSameDocument) => !isSameDocument && unsaved.delete(window.id)),
  )
  let isAsking = false

  return async function mayReplacePage(window: ShellWindow): Promise<boolean> {
    if (!unsaved.has(window.id) || window.page.crashed) return true
    // The flag is shared by all windows, so a second request gets a no while a question is open
    // anywhere.
    if (isAsking) return false
    isAsking = true
    const t = translate()
    try {
      const texts = {
        title: 'Orvane',
        message: t('window.unsaved.replaceMessage'),
        detail: t('window.unsaved.replaceDetail'),
        confirmLabel: t('window.unsaved.replace'),
        cancelLabel: t('common.cancel'),
      }
      return await confirmQuit(texts, window, { shell })
    } finally {
      isAsking = false
    }
  }
}
