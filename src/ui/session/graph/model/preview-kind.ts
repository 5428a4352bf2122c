/** A part of a file, as it was read. */
export interface FileWindowFacts {
  bytes: Uint8Array
  name: string
  mimeType: string | null
  start: number
  end: number
  totalBytes: number
}

export type PreviewKind = { kind: 'none' } | { kind: 'image' } | { kind: 'text'; text: string; truncated: boolean }

const none: PreviewKind = { kind: 'none' }

/** What a file's bytes can be shown as. */
export function choosePreviewKind({ bytes, name, mimeType, start, end, totalBytes }: FileWindowFacts): PreviewKind {
  if (bytes.length === 0) return none
  if (mimeType?.startsWith('image/') || /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i.test(name)) {
    return start === 0 && end === totalBytes ? { kind: 'image' } : none
  }
  if (mimeType === 'application/pdf' || /\.pdf$/i.test(name)) return none
  const text = decodeText(bytes, end < totalBytes)
  return text === null ? none : { kind: 'text', text, truncated: end < totalBytes }
}

/** Null for what is no text. The last character of a part may be cut off. */
function decodeText(bytes: Uint8Array, isCut: boolean): string | null {
  if (bytes.includes(0)) return null
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCut })
  } catch {
    return null
  }
}
