/**
 * Turns a quoted path back into text by collecting bytes and decoding them as UTF-8 only at the
 * closing quote, because one character may be spread over several escapes: `\303\244` gives 195
 * and 164, together `ä`.
 */
const escapedBytes: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13, '"': 34, '\\': 92 }
const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/** Reads a path in git's C-style quoting, from its opening quote. `end` lies just past the closing one. */
export function decodeQuotedPath(text: string, start: number): { value: string; end: number } | undefined {
  // Sticky, so a lone backslash can't be skipped: the match fails and the result is undefined.
  const token = /([^"\\]+)|\\([0-7]{3})|\\(.)|"/suy
  token.lastIndex = start + 1
  const bytes: number[] = []
  for (let match = token.exec(text); match; match = token.exec(text)) {
    const [, plain, octal, escaped] = match
    if (plain) for (const byte of encoder.encode(plain)) bytes.push(byte)
    else if (octal) bytes.push(Number.parseInt(octal, 8) % 256)
    else if (!escaped) return { value: decoder.decode(new Uint8Array(bytes)), end: token.lastIndex }
    else if (escapedBytes[escaped] === undefined) return undefined
    else bytes.push(escapedBytes[escaped])
  }
  return undefined
}
