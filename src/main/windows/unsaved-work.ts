/*
 * Holds back the close of a window whose page has reported unsaved work, and asks the person
 * first. Reports over ipc fill `unsaved`; the returned function hooks one window's events and
 * consults that set on each close. When the person agrees, the window is destroyed rather than
 * closed, because another close would meet the same guard.
 */
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { WindowTracker } from './window-tracker.ts'

export interface UnsavedWorkOptions {
  shell: Pick<Shell, 'dialog' | 'ipc'>
  tracker: WindowTracker
  translate: () => Translator
}

/** Lets no window go with work that its page has not saved, unless the person says so. Answers what guards a window. */
export function guardUnsavedWork({ shell, tracker, translate }: UnsavedWorkOptions): (window: ShellWindow) => void {
  const { dialog, ipc } = shell
  const unsaved = tracker.windowIds()
  const asking = tracker.windowIds()
  const hung = tracker.windowIds()

  const setUnsaved = (window: ShellWindow, hasUnsavedWork: boolean) => {
    // A repeated report changes nothing, so `holdClose` is called only when the state flips.
    if (hasUnsavedWork === unsaved.has(window.id)) return
    if (hasUnsavedWork) unsaved.add(window.id)
    else unsaved.delete(window.id)
    window.holdClose(hasUnsavedWork)
  }
  ipc.on(windowEvents.unsavedWork, ({ window }, hasUnsavedWork) => setUnsaved(window, hasUnsavedWork === true))

  const mayDiscard = async (window: ShellWindow) => {
    const t = translate()
    const [message, detail] = [t('window.unsaved.message'), t('window.unsaved.detail')]
    if (!dialog) {
      // Stringifying yields a quoted literal, so quotes and line breaks in a translation cannot
      // break the evaluated expression.
      const text = JSON.stringify(`${message}\n\n${detail}`)
      const answer = await window.page.devtools.send('Runtime.evaluate', { expression: `confirm(${text})` })
      return (answer as { result: { value?: unknown } }).result.value === true
    }
    const buttons = [t('window.unsaved.close'), t('common.cancel')]
    // Both ids point at the cancel button, index 1, so dismissing the question keeps the window.
    // Only index 0 discards.
    const options = { type: 'question', title: 'Orvane', message, detail, buttons, defaultId: 1, cancelId: 1 } as const
    return (await dialog.message(window, options)) === 0
  }

  return (window) => {
    const { page } = window
    // A new document replaces the page that made the report, so its claim ends; a move within the
    // same document keeps it.
    page.on('committed', (_url, isSameDocument) => !isSameDocument && setUnsaved(window, false))
    window.on('unresponsive', () => hung.add(window.id))
    window.on('responsive', () => hung.delete(window.id))
    window.on('close', (event) => {
      // A page that cannot save any more has no say.
      if (!unsaved.has(window.id) || page.crashed || hung.has(window.id)) return
      // Has to happen before the question, whose answer arrives only after this handler has
      // returned.
      event.preventDefault()
      // A second close during the question is prevented too, but opens no second question.
      if (asking.has(window.id)) return
      asking.add(window.id)
      window.focus()
      // A question that fails leaves the window open, and `asking` is cleared either way so that
      // the next close can ask again.
      mayDiscard(window)
        .then((discard) => discard && window.destroy())
        .finally(() => asking.delete(window.id))
        // The window went while the question stood.
        .catch(() => {})
    })
  }
}
