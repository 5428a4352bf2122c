import type { PhrasingContent } from 'mdast'
import type { ParkedNodes } from './parked-nodes.ts'

/**
 * The Markdown nodes for Jira's marks. Markdown has no underline, superscript or subscript, so those keep only their
 * words.
 */
const markNodes = {
  '*': 'strong',
  _: 'emphasis',
  '??': 'emphasis',
  '-': 'delete',
  '+': null,
  '^': null,
  '~': null,
} as const
type Mark = keyof typeof markNodes

/** Finds marks. One in braces also counts in the middle of a word. */
const markPattern = /\{(\?\?|[*_+^~-])\}|\?\?|[*_+^~-]/g
const wordCharacter = /[\p{L}\p{N}]/u

interface OpenMark {
  mark: Mark
  /** The mark as it was written, in case that it is never closed. */
  source: string
  content: string
}

/** Turns `*bold*`, `_italic_` and their like into nodes, in one pass. */
export function parseMarks(text: string, parked: ParkedNodes): PhrasingContent[] {
  const whole = { content: '' }
  const open: OpenMark[] = []
  const append = (piece: string) => void ((open.at(-1) ?? whole).content += piece)
  const abandonFrom = (depth: number) =>
    append(
      open
        .splice(depth)
        .map(({ source, content }) => source + content)
        .join(''),
    )

  let end = 0
  for (const { 0: source, 1: braced, index } of text.matchAll(markPattern)) {
    append(text.slice(end, index))
    end = index + source.length
    const mark = (braced ?? source) as Mark
    const [before, after] = [text[index - 1] ?? ' ', text[end] ?? ' ']
    const isEdge = (inner: string, outer: string) =>
      braced !== undefined || (inner.trim() !== '' && inner !== mark[0] && !wordCharacter.test(outer))
    const depth = open.findIndex((each) => each.mark === mark)

    if (depth >= 0 && isEdge(before, after)) {
      abandonFrom(depth + 1)
      const { content } = open.pop()!
      const type = markNodes[mark]
      append(type && content ? parked.park({ type, children: parked.restore(content) }) : content)
    } else if (isEdge(after, before)) {
      if (depth >= 0) abandonFrom(depth)
      open.push({ mark, source, content: '' })
    } else {
      append(source)
    }
  }
  append(text.slice(end))
  abandonFrom(0)
  return parked.restore(whole.content)
}
