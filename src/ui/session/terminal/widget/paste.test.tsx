/*
 * Checks that a pasted picture goes to the image handler when it comes alone, and is left to the
 * widget when the clipboard also holds the text it depicts.
 */
import { expect, test, vi } from 'vitest'
import { handleTerminalPaste } from './paste.ts'

const picture = new File(['x'], 'picture.png', { type: 'image/png' })

test.each([
  { name: 'a picture alone is attached', texts: {}, isAttached: true },
  {
    name: 'cells of a spreadsheet, with the picture that it puts beside them, are text',
    texts: { 'text/plain': 'Tea\t3', 'text/html': '<table></table>' },
    isAttached: false,
  },
])('$name', ({ texts, isAttached }) => {
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text)
  clipboardData.items.add(picture)
  const onImagePaste = vi.fn<(images: File[]) => void>()
  const event = new ClipboardEvent('paste', { clipboardData, cancelable: true })
  // Passing false for Windows keeps the result independent of the machine that runs the test.
  expect(handleTerminalPaste(event, { onImagePaste }, false)).toBe(isAttached)
  expect(onImagePaste).toHaveBeenCalledTimes(isAttached ? 1 : 0)
})
