/**
 * Why a text can't be edited: `encoding` isn't UTF-8, and `other` wouldn't come out of the editor as it went in.
 * `isLossless`: whoever has decoded it lost nothing.
 */
export function whyUneditable(text: string, isLossless: boolean): 'encoding' | 'other' | undefined {
  // What stands for bytes that are no UTF-8.
  if (!isLossless && text.includes('\uFFFD')) return 'encoding'
  const hasLoneReturn = /\r(?!\n)/.test(text)
  const hasBothEnds = text.includes('\r\n') && /(?<!\r)\n/.test(text)
  return hasLoneReturn || hasBothEnds ? 'other' : undefined
}

/** The back end keeps a file's mark itself. */
export const withoutByteOrderMark = (text: string): string => (text.startsWith('\uFEFF') ? text.slice(1) : text)
