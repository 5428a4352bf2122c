import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { askInPage } from './ask-in-page.ts'
import type { CloseGuard } from './close-guard.ts'

/** Lets no other page take the place of one with unsaved work unless the person gives that up. */
export interface UnsavedPages {
  /** Something of the window's page would be lost with it. */
  isAtRisk(this: void, window: ShellWindow): boolean
  /** Asks the person where there is unsaved work. */
  mayReplace(this: void, window: ShellWindow): Promise<boolean>
  /**
   * Settles when nothing of a page is unsaved any more, for one that has to go, but not now. Undefined for one that can
   * go.
   */
  untilReplaceable(this: void, window: ShellWindow): Promise<void> | undefined
}

export function createUnsavedPages({
  shell,
  guard,
  translate,
}: Pick<DesktopContext, 'translate'> & {
  shell: Pick<DesktopContext['shell'], 'ipc' | 'dialog'>
  guard: Pick<CloseGuard, 'isUnsaved' | 'whenSaved'>
}): UnsavedPages {
  const isAtRisk = ({ id, page }: ShellWindow) => guard.isUnsaved(id) && !page.crashed
  let isAsking = false

  async function mayReplace(window: ShellWindow): Promise<boolean> {
    if (!isAtRisk(window)) return true
    if (isAsking) return false
    isAsking = true
    const t = translate()
    try {
      const question = {
        title: 'Orvane',
        message: t('window.unsaved.replaceMessage'),
        detail: t('window.unsaved.replaceDetail'),
        buttons: [t('window.unsaved.replace'), t('common.cancel')],
        defaultId: 1,
        cancelId: 1 as const,
      }
      const chosen =
        (await askInPage(window, { ...question, destructive: true }, { ipc: shell.ipc })) ??
        (await shell.dialog.message(window, { ...question, type: 'question' }))
      return chosen === 0
    } finally {
      isAsking = false
    }
  }

  return {
    isAtRisk,
    mayReplace,
    untilReplaceable(window) {
      if (!isAtRisk(window)) return undefined
      const { promise, resolve } = Promise.withResolvers<void>()
      void guard.whenSaved(window.id).then(resolve)
      // Without an answer, the page stays until its work is saved.
      mayReplace(window).then(
        (isGivenUp) => isGivenUp && resolve(),
        () => {},
      )
      return promise
    },
  }
}
