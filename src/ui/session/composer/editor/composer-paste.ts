import type { EditorView } from '@codemirror/view'
import { isPictureOfText } from '#ui/components/primitives/clipboard/clipboard.ts'
import { isAllSelected } from './composer-keys.ts'
import { isInside } from './markup/text-range.ts'
import { composerDecorationState } from './markup/markup-state.ts'

export interface ComposerPaste {
  attachments?: {
    add: (files: File[]) => void
    /** True when the text names things that are attached instead of written, such as paths of files. */
    addText: (text: string) => boolean
  }
  /** Answers how a pasted link to something of the application's own is written. */
  readLink?: (text: string) => string | null
  onTextReplaced?: () => void
}

/** True when the composer has dealt with the paste. Anything else is pasted as plain text. */
export function onComposerPaste(event: ClipboardEvent, view: EditorView, paste: ComposerPaste): boolean {
  const { attachments, readLink, onTextReplaced } = paste
  const { clipboardData } = event
  if (!clipboardData) return false

  const files = [...clipboardData.files]
  if (attachments && files.length > 0 && !isPictureOfText(clipboardData, files)) {
    attachments.add(files)
    return true
  }
  if (isAllSelected(view)) onTextReplaced?.()
  const text = clipboardData.getData('text/plain')
  if (attachments?.addText(text)) return true

  const { doc, selection } = view.state
  const { head, from } = selection.main
  if (isInside(head, view.state.field(composerDecorationState).codeRanges)) return false
  const link = readLink?.(text)
  const gap =
    startsWithAddress.test(text) && endsWithAddress.test(doc.sliceString(doc.lineAt(from).from, from)) ? ' ' : ''
  if (!link && !gap) return false
  view.dispatch(view.state.replaceSelection(gap + (link ?? text)), { userEvent: 'input.paste', scrollIntoView: true })
  return true
}

/** Of two addresses that are pasted one after the other, an agent would read a single wrong one. */
const startsWithAddress = /^https?:\/\//i
/** One that ends with `/` or `=` may be meant to take the other into itself. */
const endsWithAddress = /https?:\/\/\S*[^\s/=]$/i
