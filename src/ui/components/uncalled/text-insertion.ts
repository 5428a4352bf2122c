/** Inserts text as if it were typed, so that it can be undone. Answers whether the field took it. */
export function insertTextAtSelection(field: HTMLInputElement | HTMLTextAreaElement, text: string): boolean {
  if (field.disabled || field.readOnly) return false
  field.focus()
  // oxlint-disable-next-line typescript/no-deprecated -- nothing else joins the undo history
  return field.ownerDocument.activeElement === field && field.ownerDocument.execCommand('insertText', false, text)
}

/** What dictation and the like need of a place to write in. */
export interface TextFieldAdapter {
  getValue(): string
  getSelection(): { start: number; end: number }
  setValue(text: string, caret: 'start' | 'end' | number): void
  hasFocus(): boolean
  focus(): void
  replaceSelection(text: string): boolean
}

export const textareaFieldAdapter = (textarea: HTMLTextAreaElement): TextFieldAdapter => ({
  getValue: () => textarea.value,
  getSelection: () => ({ start: textarea.selectionStart, end: textarea.selectionEnd }),
  setValue(text, caret) {
    // React puts a setter of its own on the element, and takes what comes through that for no change.
    Reflect.set(HTMLTextAreaElement.prototype, 'value', text, textarea)
    textarea.dispatchEvent(new Event('input', { bubbles: true }))
    textarea.focus()
    const index = typeof caret === 'number' ? caret : { start: 0, end: text.length }[caret]
    textarea.setSelectionRange(index, index)
  },
  hasFocus: () => textarea.ownerDocument.activeElement === textarea,
  focus: () => textarea.focus(),
  replaceSelection: (text) => insertTextAtSelection(textarea, text),
})
