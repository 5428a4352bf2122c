import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { CloseGuard } from './close-guard.ts'

export interface GuardedWindowsOptions {
  shell: Pick<Shell, 'ipc' | 'dialog' | 'windows'>
  guard: CloseGuard
  isQuitting: () => boolean
  /** Orvane would end with the window, while something is at work that a quit asks about. */
  wouldEndWith: (window: ShellWindow) => boolean
  /** Asks, while the window is still there. */
  quit: () => void
  translate: () => Translator
  logger: ScopedLogger
}

/** Joins windows and their pages to the close guard. */
export function guardWindowCloses(options: GuardedWindowsOptions) {
  const { shell, guard, isQuitting, wouldEndWith, quit, translate, logger } = options
  const hold = (window: ShellWindow) =>
    window.holdClose(guard.isUnsaved(window.id) ? 'leave' : wouldEndWith(window) ? 'close' : null)

  const askInDialog = async (window: ShellWindow) => {
    const t = translate()
    const texts = { title: 'Orvane', message: t('window.unsaved.message'), detail: t('window.unsaved.detail') }
    const buttons = [t('window.unsaved.close'), t('common.cancel')]
    try {
      return (
        (await shell.dialog.message(window, { ...texts, type: 'question', buttons, defaultId: 1, cancelId: 1 })) === 0
      )
    } catch (err) {
      logger.warn('the question before closing could not be shown', { windowId: window.id, err })
      return false
    }
  }

  shell.ipc.on(windowEvents.unsavedWork, ({ window }, unsaved) => {
    guard.setUnsaved(window.id, unsaved === true)
    hold(window)
  })
  shell.ipc.on(windowEvents.closeAnswer, ({ window }, requestId, close) => {
    if (typeof requestId !== 'number') return
    const answer = (mayClose: boolean) => guard.answer(window.id, requestId, mayClose) === 'close' && window.close()
    // A page whose interface has crashed still holds its work, but can't ask.
    if (close === null) void askInDialog(window).then(answer)
    else answer(close === true)
  })

  function attachCloseGuard(window: ShellWindow): void {
    const { id, page } = window
    guard.attach(id)
    window.on('closed', () => guard.forget(id))
    page.on('committed', (_url, isSameDocument) => {
      if (isSameDocument) return
      guard.pageReplaced(id)
      // The new page has not heard that it is to stay.
      hold(window)
    })
    window.on('unresponsive', () => guard.setUnresponsive(id, true))
    window.on('responsive', () => guard.setUnresponsive(id, false))
    window.on('close', (event) => {
      // Pressed again, the button would take the question away with the window. One that hangs can't answer it.
      if (wouldEndWith(window) && !(isQuitting() && guard.isUnresponsive(id))) {
        event.preventDefault()
        return quit()
      }
      const decision = guard.decideClose(id, { pageAlive: !page.destroyed && !page.crashed })
      if (decision.kind === 'allow') return
      event.preventDefault()
      if (!isQuitting()) window.focus()
      if (decision.kind === 'ask') page.send(windowEvents.closeRequest, { requestId: decision.requestId })
    })
  }
  return { attachCloseGuard, updateHolds: () => shell.windows().forEach(hold) }
}
