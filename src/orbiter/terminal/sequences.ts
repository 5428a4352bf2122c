const escape = '\x1b'
/** Strings such as a title end with a bell or an escape and a backslash; everything else with its own last letter. */
const finished =
  /^\x1b(?:[\]PX^_][^]*(?:\x07|\x18|\x1a|\x1b\\)|\[[0-?]*[ -/]*[^0-?\x20-\x2f]|[ -/]+[0-~]|[^[\]PX^_ -/])/

/**
 * Where the last escape sequence or character of a text begins when its end is still to come, otherwise the text's end.
 * The text holds one byte a character.
 */
export function unfinishedFrom(text: string): number {
  const last = text.lastIndexOf(escape)
  // The escape may be the first half of what ends a string that began before.
  const starts = last === text.length - 1 && last > 0 ? [text.lastIndexOf(escape, last - 1), last] : [last]
  const open = starts.find((start) => start !== -1 && !finished.test(text.slice(start)))
  return open ?? unfinishedCharacterFrom(text)
}

function unfinishedCharacterFrom(text: string): number {
  for (let back = 1; back <= 3 && back <= text.length; back += 1) {
    const byte = text.charCodeAt(text.length - back)
    if (byte < 0x80) break
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 0
    if (length > 0) return length > back ? text.length - back : text.length
  }
  return text.length
}
