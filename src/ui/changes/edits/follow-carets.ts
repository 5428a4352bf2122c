import { diffArrays } from 'diff'

/** As editors count: both from 0. */
interface Place {
  line: number
  character: number
}

/** Lines that are added or gone; a text that differs in more is another one. */
const maxEditLength = 1000

/** Where selections stand once `before` has become `after`. Those in a line that was changed stay in what took its place. */
export function followCarets<Selection extends { start: Place; end: Place }>(
  before: string,
  after: string,
  selections: readonly Selection[],
): Selection[] {
  const lines = after.split('\n')
  const changes = diffArrays(before.split('\n'), lines, { maxEditLength }) ?? []
  function follow({ line, character }: Place): Place {
    let [from, to, within] = [0, 0, Infinity]
    for (const [at, { count, added, removed }] of changes.entries()) {
      if (!added && line < from + count) {
        const next = changes[at + 1]
        // What took their place may be shorter, or nothing.
        if (removed) within = next?.added ? next.count - 1 : 0
        break
      }
      if (!added) from += count
      if (!removed) to += count
    }
    const moved = Math.min(to + Math.min(line - from, within), lines.length - 1)
    return { line: moved, character: Math.min(character, lines[moved]!.replace(/\r$/, '').length) }
  }
  return selections.map((selection) => ({ ...selection, start: follow(selection.start), end: follow(selection.end) }))
}
