import type { Nodes } from 'mdast'
import { gfmToMarkdown } from 'mdast-util-gfm'
import { toMarkdown } from 'mdast-util-to-markdown'

/** The most children of a node, because the serializer's time grows with the square of their number. */
export const maxInlineNodes = 1_000

/** Keeps a line that would otherwise be empty. */
export const noBreakSpace = '\u00a0'

export function serializeMarkdown(tree: Nodes): string {
  return toMarkdown(tree, {
    bullet: '-',
    rule: '-',
    extensions: [gfmToMarkdown({ tablePipeAlign: false })],
    // Pages render math.
    unsafe: [{ character: '$', inConstruct: 'phrasing' }],
  }).trim()
}
