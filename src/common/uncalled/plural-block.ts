/**
 * Finds a plural block in a message and splits it into labelled branches. A sticky pattern steps
 * from label to label, while a brace counter finds where each branch ends, so branches may hold
 * placeholders. Text without a block gives undefined; a block that has begun but is malformed
 * throws this error.
 */
export class MalformedPluralBlockError extends Error {
  override readonly name = 'MalformedPluralBlockError'
}

export interface PluralBlock {
  start: number
  /** Just past the closing brace. */
  end: number
  /** The name of the number that chooses the branch. */
  selector: string
  branches: Map<string, string>
  otherBranch: string
}

/** The first block of the form `{count, plural, one {…} other {…}}`. */
export function parsePluralBlock(text: string): PluralBlock | undefined {
  const opening = /\{\s*(\w+)\s*,\s*plural\s*,/.exec(text)
  if (!opening) return undefined
  const branches = new Map<string, string>()
  // Matches either the block's closing brace, leaving group 1 undefined, or a label up to its
  // opening brace. Being sticky, it cannot skip over stray text.
  const next = /\s*(?:\}|([^{\s][^{]*)\{)/y
  next.lastIndex = opening.index + opening[0].length
  for (let match = next.exec(text); match; match = next.exec(text)) {
    if (match[1] === undefined) {
      const otherBranch = branches.get('other')
      if (otherBranch === undefined) throw new MalformedPluralBlockError('plural block without an "other" branch')
      return { start: opening.index, end: next.lastIndex, selector: opening[1]!, branches, otherBranch }
    }
    const end = findClosingBrace(text, next.lastIndex)
    branches.set(match[1].trim(), text.slice(next.lastIndex, end))
    // Goes on just past the branch's brace, which the pattern would otherwise take for the end of
    // the block.
    next.lastIndex = end + 1
  }
  throw new MalformedPluralBlockError('unterminated plural block')
}

function findClosingBrace(text: string, from: number): number {
  // Depth starts at 1 because the opening brace is already consumed: in `{n} files}` it rises to
  // 2, falls to 1, and reaches 0 at the last brace.
  for (let at = from, depth = 1; at < text.length; at++) {
    if (text[at] === '{') depth++
    else if (text[at] === '}' && --depth === 0) return at
  }
  throw new MalformedPluralBlockError('unbalanced braces in plural block')
}
