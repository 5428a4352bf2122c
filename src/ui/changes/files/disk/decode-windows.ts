import type { FileWindow } from '#contract/requests/file-bytes.ts'

export type DecodedFile = { kind: 'binary' } | { kind: 'text'; text: string; encoding: string; lossless: boolean }

/** Text in none of the encodings has them, and hardly any text does: all but tab, line and page breaks, and escape. */
const controlByte = (byte: number) => byte < 0x20 && !(byte >= 0x08 && byte <= 0x0d) && byte !== 0x1b

/** The mark at a text's beginning decides; then whether it is UTF-8. Older texts are mostly Western ones. */
function detectEncoding(bytes: Uint8Array): string {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  if (first === 0xfe && second === 0xff) return 'utf-16be'
  if (canDecode('utf-8', bytes) || bytes.some(controlByte)) return 'utf-8'
  return 'windows-1252'
}

function canDecode(encoding: string, bytes: Uint8Array): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true })
    return true
  } catch {
    return false
  }
}

type BytesRead = Pick<FileWindow, 'bytes' | 'end' | 'totalBytes'>

/** What the windows of a file say, in order from its beginning. A large binary file is known by its first window. */
export function decodeReadChunks(windows: readonly BytesRead[]): DecodedFile {
  const [first] = windows
  const last = windows.at(-1)
  if (!first || !last) return { kind: 'binary' }
  const encoding = detectEncoding(first.bytes)
  if (encoding === 'utf-8' && first.bytes.includes(0)) return { kind: 'binary' }
  const isWhole = last.end >= last.totalBytes
  const decode = (parts: readonly BytesRead[], atEnd: boolean, fatal: boolean) => {
    const decoder = new TextDecoder(encoding, { fatal })
    const texts = parts.map(({ bytes }) => decoder.decode(bytes, { stream: true }))
    return atEnd ? [...texts, decoder.decode()].join('') : texts.join('')
  }
  try {
    decode([first], windows.length === 1 && isWhole, true)
  } catch {
    return { kind: 'binary' }
  }
  try {
    return { kind: 'text', text: decode(windows, isWhole, true), encoding, lossless: true }
  } catch {
    return { kind: 'text', text: decode(windows, isWhole, false), encoding, lossless: false }
  }
}
