/** A part of a file that was read for a preview. */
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

/** Whether a file's bytes can be previewed as text, as a picture, or not at all. */
export function choosePreviewKind({ bytes, name, mimeType, start, end, totalBytes }: FileWindowFacts): PreviewKind {
  if (bytes.length === 0) return none
  if (mimeType?.startsWith('image/') || /\.(?:png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i.test(name)) {
    return start === 0 && end === totalBytes ? { kind: 'image' } : none
  }
  if (mimeType === 'application/pdf' || /\.pdf$/i.test(name)) return none
  const text = decodeText(bytes, end < totalBytes)
  return text === null ? none : { kind: 'text', text, truncated: end < totalBytes }
}

/** Decodes UTF-8 text; null for other content. When the part was cut, its last character may be incomplete. */
function decodeText(bytes: Uint8Array, isCut: boolean): string | null {
  if (bytes.includes(0)) return null
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCut })
  } catch {
    return null
  }
}
