import { isWindowsPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import type { Terminal } from '@xterm/xterm'
import {
  isPictureOfText,
  readClipboardImages,
  readClipboardText,
} from '#ui/components/primitives/clipboard/clipboard.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

/** Handlers that get a paste before it is typed into the terminal. */
export interface TerminalPasteHandlers {
  onImagePaste?: ((images: File[]) => void) | undefined
  /** Answers true when it has handled the text. */
  onTextPaste?: ((text: string) => boolean) | undefined
  /**
   * Attaches files that were copied in the file manager, which a page can't see. Answers false when there were none.
   */
  onNativeFilePaste?: (() => Promise<boolean>) | undefined
}

/** Answers true when the paste was handled; otherwise the widget types it. */
export function handleTerminalPaste(
  event: ClipboardEvent,
  { onImagePaste, onTextPaste, onNativeFilePaste }: TerminalPasteHandlers,
  isWindows = isWindowsPlatform(),
): boolean {
  const { clipboardData } = event
  const take = () => {
    event.preventDefault()
    event.stopPropagation()
    return true
  }
  const images = [...(clipboardData?.files ?? [])].filter(({ type }) => type.startsWith('image/'))
  if (clipboardData && images.length > 0 && onImagePaste && !isPictureOfText(clipboardData, images)) {
    onImagePaste(images)
    return take()
  }
  const hasUse = onTextPaste !== undefined || (isWindows && onNativeFilePaste !== undefined)
  const text = hasUse ? (clipboardData?.getData('text/plain') ?? '') : ''
  if (text && onTextPaste?.(text)) return take()
  if (isWindows && onNativeFilePaste && !text) {
    logFailure('pasting files into a terminal', onNativeFilePaste())
    return take()
  }
  return false
}

/**
 * Pastes from the clipboard for keys for which the browser sends no paste event. `type` is called with an empty text
 * when there is nothing to type.
 */
export async function pasteFromClipboard(
  { onImagePaste, onTextPaste, onNativeFilePaste }: TerminalPasteHandlers,
  type: (text: string) => void,
): Promise<void> {
  const text = await readClipboardText()
  type(text && !onTextPaste?.(text) ? text : '')
  if (text) return
  if (await onNativeFilePaste?.()) return
  const images = onImagePaste ? await readClipboardImages() : []
  if (images.length > 0) onImagePaste?.(images)
}

/**
 * Pastes a text without its escape characters: they could end the paste, and the program would run what follows as if
 * it was typed.
 */
export const pasteText = (terminal: Pick<Terminal, 'paste'>, text: string): void =>
  terminal.paste(text.replaceAll('\x1b', ''))
