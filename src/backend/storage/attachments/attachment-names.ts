import { extname } from 'node:path'
import { clipText } from '#common/text/clip-text.ts'

const maxNameLength = 120

/** File extensions for types that programs recognise by the file's name. Pasted pictures come without one. */
const extensionOfType = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/svg+xml', '.svg'],
  ['application/pdf', '.pdf'],
])

/** Whether Windows uses the name for a device, with or without an extension. */
export const isReservedOnWindows = (name: string) => /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(name)

/** A name under which a file can be stored on every system. */
export function safeAttachmentFileName(name: string, mimeType: string): string {
  const lastSegment = name.split(/[/\\]/).at(-1)!
  const plain = lastSegment
    // oxlint-disable-next-line no-control-regex -- these are what must go
    .replace(/[\u0000-\u001f\u007f<>:"|?*]/g, '_')
    .replace(/^\s+|[\s.]+$/g, '')
  const given = extname(plain)
  const extension = given || (extensionOfType.get(mimeType.split(';', 1)[0]!.trim().toLowerCase()) ?? '')
  const stem = clipText(plain.slice(0, plain.length - given.length), maxNameLength) || 'attachment'
  const safeName = stem + clipText(extension, maxNameLength)
  return isReservedOnWindows(safeName) ? `_${safeName}` : safeName
}

/** Whether a text can name one folder: no path, and nothing that a system reads as something else. */
export function isPlainFolderName(name: string): boolean {
  return /^[\w-][\w.-]{0,127}$/.test(name) && !name.endsWith('.') && !isReservedOnWindows(name)
}
