import { useMemo, type RefObject } from 'react'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

export interface HistoryEditor {
  read(): { text: string; start: number; end: number }
  /** Sets the text. With `shown`, the person's own text stays stored until they edit the shown one. */
  setDraft(text: string, caret: 'start' | 'end', options?: { shown?: boolean }): void
}

export interface PromptHistoryKeys {
  /** Answers true when it has handled the key. */
  handleHistoryKeyDown(event: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'>): boolean
  /** Ends the browsing, because the editor has another draft now. */
  reset(): void
}

/** Lets the arrow keys step through earlier prompts, and back to the unsent text. */
export function createPromptHistoryKeys(
  getEditor: () => HistoryEditor | null,
  /** The oldest first. */
  getPrompts: () => readonly string[],
): PromptHistoryKeys {
  let browsing: { prompts: readonly string[]; index: number; draft: string } | null = null

  const show = (editor: HistoryEditor, index: number, caret: 'start' | 'end') => {
    browsing = { ...browsing!, index }
    editor.setDraft(browsing.prompts[index]!, caret, { shown: true })
  }

  return {
    handleHistoryKeyDown({ key, shiftKey, metaKey, ctrlKey, altKey }) {
      const editor = getEditor()
      if (!editor || !/^Arrow(?:Up|Down)$/.test(key) || shiftKey || metaKey || ctrlKey || altKey) return false
      const { text, start, end } = editor.read()
      if (key === 'ArrowUp') {
        if (start !== 0 || end !== 0) return false
        if (!browsing) {
          const prompts = getPrompts()
          if (prompts.length === 0) return false
          browsing = { prompts, index: prompts.length, draft: text }
        }
        if (browsing.index > 0) show(editor, browsing.index - 1, 'start')
        return true
      }
      if (!browsing || start !== text.length || end !== text.length) return false
      if (browsing.index < browsing.prompts.length - 1) show(editor, browsing.index + 1, 'end')
      else {
        editor.setDraft(browsing.draft, 'end')
        browsing = null
      }
      return true
    },
    reset() {
      browsing = null
    },
  }
}

export function usePromptHistoryKeys(
  editor: RefObject<HistoryEditor | null>,
  getPrompts: () => readonly string[],
): PromptHistoryKeys {
  const prompts = useLatest(getPrompts)
  return useMemo(
    () =>
      createPromptHistoryKeys(
        () => editor.current,
        () => prompts.current(),
      ),
    [editor, prompts],
  )
}
