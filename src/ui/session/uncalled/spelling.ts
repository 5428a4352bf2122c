import { translate } from '#ui/foundation/settings/locale.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { toast } from '#ui/components/toasts/toast.tsx'

/** For a context menu that corrects a misspelled word. */

/** The misspelled word for which the menu is open. */
export interface SpellCheckContext {
  misspelledWord: string
  /** The caret's position when the menu opened. */
  selectionStartOffset: number
  /** The id by which the desktop knows the menu. */
  contextId: string
}

export interface MisspellingRange {
  start: number
  end: number
  text: string
}

export const noMisspelling: MisspellingRange = { start: -1, end: -1, text: '' }

/**
 * Finds the misspelled word in the text. Of several places, the nearest to the caret is taken, or the one that was
 * found before.
 */
export function locateMisspelling(
  text: string,
  { misspelledWord: word, selectionStartOffset }: SpellCheckContext,
  previous?: MisspellingRange,
): MisspellingRange {
  if (previous?.text === word) return previous
  const caret = Math.min(Math.max(0, selectionStartOffset), text.length)
  let nearest = -1
  for (let start = text.indexOf(word); start !== -1 && word !== ''; start = text.indexOf(word, start + 1)) {
    if (nearest === -1 || Math.abs(start - caret) < Math.abs(nearest - caret)) nearest = start
  }
  return nearest === -1 ? noMisspelling : { start: nearest, end: nearest + word.length, text: word }
}

interface SpellCheckHost {
  spellCheck?: {
    addToDictionary(contextId: string): Promise<{ added: boolean; undoId?: string }>
    undoAddToDictionary(undoId: string): Promise<unknown>
  }
}

export async function addWordToDictionary({ misspelledWord, contextId }: SpellCheckContext): Promise<void> {
  const { spellCheck } = (getHostBridge() ?? {}) as SpellCheckHost
  if (!spellCheck) return
  const { added, undoId } = await spellCheck
    .addToDictionary(contextId)
    .catch(() => ({ added: false, undoId: undefined }))
  if (!added) {
    toast.warning({ title: translate('contextMenu.addToDictionaryFailed') })
    return
  }
  toast.success({
    title: translate('contextMenu.addedToDictionary', { word: misspelledWord }),
    ...(undoId !== undefined && {
      actions: [{ label: translate('contextMenu.undo'), onClick: () => spellCheck.undoAddToDictionary(undoId) }],
    }),
  })
}
