import type { EditorView } from '@codemirror/view'
import { isPictureOfText } from '#ui/components/primitives/clipboard/clipboard.ts'
import { isAllSelected } from './composer-keys.ts'
import { isInside } from './markup/text-range.ts'
import { composerDecorationState } from './markup/markup-state.ts'

export interface ComposerPaste {
  attachments?: {
    add: (files: File[]) => void
    /** Answers true when the text was attached instead of written, as for the paths of files. */
    addText: (text: string) => boolean
  }
  /** Answers how a pasted `orvane:` link is written, or null for any other text. */
  readLink?: (text: string) => string | null
  onTextReplaced?: () => void
}

/** Handles a paste; answers false when the editor shall paste it as plain text. */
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

/** A pasted address gets a space before it when it follows another address: the agent would read both as one. */
const startsWithAddress = /^https?:\/\//i
/** An address that ends with `/` or `=` gets no space behind it, because the pasted text may belong to it. */
const endsWithAddress = /https?:\/\/\S*[^\s/=]$/i
