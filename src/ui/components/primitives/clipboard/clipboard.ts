export const hasClipboard = (): boolean => typeof navigator !== 'undefined' && navigator.clipboard !== undefined

/** Answers whether the text is in the clipboard. Pages that came over plain HTTP have no clipboard of their own. */
export async function copyTextToClipboard(text: string): Promise<boolean> {
  if (!hasClipboard()) return copyWithHiddenTextarea(text)
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // The browser or the person refused. Whoever copies says so.
    return false
  }
}

const focusEvents = ['focus', 'blur', 'focusin', 'focusout'] as const

export function copyWithHiddenTextarea(text: string): boolean {
  if (typeof document === 'undefined' || typeof document.execCommand !== 'function') return false
  const focused = document.activeElement
  const selection = document.getSelection()
  const ranges = Array.from({ length: selection?.rangeCount ?? 0 }, (_, index) => selection?.getRangeAt(index))

  // Nobody shall notice that the focus was away: popovers would close, and dialogs would take it back at once.
  const silence = new AbortController()
  for (const name of focusEvents) {
    window.addEventListener(name, (event) => event.stopImmediatePropagation(), {
      capture: true,
      signal: silence.signal,
    })
  }
  const textarea = document.createElement('textarea')
  textarea.value = text
  textarea.readOnly = true
  textarea.setAttribute('aria-hidden', 'true')
  Object.assign(textarea.style, { position: 'fixed', top: '0', left: '-9999px', opacity: '0' })
  document.body.append(textarea)
  try {
    textarea.focus({ preventScroll: true })
    textarea.select()
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    textarea.remove()
    if (focused instanceof HTMLElement || focused instanceof SVGElement) focused.focus({ preventScroll: true })
    silence.abort()
    // A field has its own selection back already, which these ranges would take away.
    if (!isTextControl(focused)) restoreRanges(selection, ranges)
  }
}

const isTextControl = (element: Element | null) =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement

function restoreRanges(selection: Selection | null, ranges: readonly (Range | undefined)[]): void {
  selection?.removeAllRanges()
  for (const range of ranges) if (range) selection?.addRange(range)
}

/** Empty when there is no clipboard, or when it may not be read. */
export async function readClipboardText(): Promise<string> {
  try {
    return await navigator.clipboard.readText()
  } catch {
    return ''
  }
}

export async function readClipboardImages(): Promise<File[]> {
  try {
    const items = await navigator.clipboard.read()
    const images = items.flatMap((item) => {
      const type = item.types.find((candidate) => candidate.startsWith('image/'))
      return type ? [readImage(item, type)] : []
    })
    return await Promise.all(images)
  } catch {
    return []
  }
}

async function readImage(item: ClipboardItem, type: string): Promise<File> {
  const subtype = type.slice('image/'.length) || 'png'
  return new File([await item.getType(type)], `pasted-image.${subtype}`, { type })
}

/** Spreadsheets and word processors put a picture of the copied text beside it. */
export const isPictureOfText = (clipboard: DataTransfer, files: readonly File[]) =>
  files.every(({ type }) => type.startsWith('image/')) &&
  clipboard.types.includes('text/html') &&
  clipboard.getData('text/plain').trim() !== ''
