/** For views that tell a quoted block from the rest of a text. */

/** The most cells of the comparison table; a larger one would take too long. */
const maxCells = 250_000

/** The indexes of the lines of `from` that are also in `to`, in the same order: a longest common subsequence. */
export function matchedLineIndices(from: readonly string[], to: readonly string[]): number[] {
  if (from.length * to.length > maxCells) return [...from.keys()].filter((index) => from[index] === to[index])
  const lengths = Array.from({ length: from.length + 1 }, () => new Uint32Array(to.length + 1))
  for (let i = from.length - 1; i >= 0; i--) {
    for (let j = to.length - 1; j >= 0; j--) {
      lengths[i]![j] =
        from[i] === to[j] ? lengths[i + 1]![j + 1]! + 1 : Math.max(lengths[i + 1]![j]!, lengths[i]![j + 1]!)
    }
  }
  const matched: number[] = []
  for (let i = 0, j = 0; i < from.length && j < to.length;) {
    if (from[i] === to[j]) {
      matched.push(i++)
      j++
    } else if (lengths[i + 1]![j]! >= lengths[i]![j + 1]!) i++
    else j++
  }
  return matched
}

const splitLines = (text: string) => (text === '' ? [] : text.split(/\r\n?|\n/))
const fenceOf = (line: string | undefined) => /^ {0,3}(`{3,}|~{3,})/.exec(line ?? '')?.[1]

/** Whether a line closes a fence: it has the same character at least as often, and nothing else. */
const closesFence = (line: string, fence: string) => {
  const closing = fenceOf(line)
  return closing !== undefined && closing.startsWith(fence) && line.trim() === closing
}

/** The indexes of a quoted block's lines: its lead, the lines of `quoted` after it, and a fenced block below them. */
export function quotedBlockLines(lines: readonly string[], lead: number, quoted: string): number[] {
  let end = lead + 1
  while (lines[end]?.startsWith('>')) end++
  const matched = matchedLineIndices(lines.slice(lead + 1, end), splitLines(quoted)).map((index) => lead + 1 + index)
  const start = lines[end] === '' ? end + 1 : end
  const fence = fenceOf(lines[start])
  const close = fence === undefined ? -1 : lines.findIndex((line, index) => index > start && closesFence(line, fence))
  const fenced = close < 0 ? [] : Array.from({ length: close - end + 1 }, (_, offset) => end + offset)
  return [lead, ...matched, ...fenced]
}
