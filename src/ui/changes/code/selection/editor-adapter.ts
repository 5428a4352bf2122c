/*
 * Gives an editor's text and selection in the positions used for drawn code. The state is asked
 * for on each access, so the answers follow the typing.
 */
import type { Editor } from '@pierre/diffs/edit'
import type { CodePosition } from '../code-documents.ts'
import type { EditorAdapter } from '../selection-surface.ts'
import type { ViewerAnnotation } from '../viewer-item.ts'

export type InlineEditor = Editor<'file', ViewerAnnotation> | Editor<'file-diff', ViewerAnnotation>

const fromEditor = ({ line, character }: { line: number; character: number }): CodePosition => ({
  line: line + 1,
  column: character,
})
const toEditor = ({ line, column }: CodePosition) => ({ line: line - 1, character: column })

/** Nothing until the editor has its text. */
export function createEditorAdapter(editor: InlineEditor): EditorAdapter | undefined {
  if (!editor.getEditState()) return undefined
  const readDocument = () => editor.getEditState()?.document
  return {
    get lineCount() {
      return readDocument()?.lineCount ?? 0
    },
    get eol() {
      return readDocument()?.eol ?? '\n'
    },
    get version() {
      return readDocument()?.version ?? 0
    },
    getLineText(line) {
      const text = readDocument()
      // `line` must be at least 1; one past the end gives an empty text.
      return text && line <= text.lineCount ? text.getLineText(line - 1) : ''
    },
    hunks: () => editor.getEditState()?.diffSession?.hunks,
    setSelection(start, end) {
      // An exception from the editor is turned into the answer false.
      try {
        editor.setSelections([{ start: toEditor(start), end: toEditor(end), direction: 'forward' }])
        return true
      } catch {
        return false
      }
    },
    selection() {
      // Of several selections the last one counts.
      const last = editor.getViewState().selections?.at(-1)
      return last && { start: fromEditor(last.start), end: fromEditor(last.end) }
    },
  }
}
