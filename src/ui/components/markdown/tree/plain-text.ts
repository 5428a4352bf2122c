/*
 * Flattens a markdown node to text by recursion: leaves give their value or an image's `alt`,
 * running text is joined without separators, and children of other containers each start a new
 * line.
 */
import type { Nodes } from 'mdast'

/** Containers whose children read as one running text. Children of any other stand on lines of their own. */
const inlineContainers: ReadonlySet<string> = new Set([
  'delete',
  'emphasis',
  'footnoteReference',
  'heading',
  'link',
  'linkReference',
  'paragraph',
  'strong',
  'tableCell',
])

export function nodePlainText(node: Nodes): string {
  if (node.type === 'text' || node.type === 'html') return node.value.replace(/[ \t\n]+/g, ' ')
  if (node.type === 'inlineCode') return node.value.replaceAll('\n', ' ')
  if (node.type === 'break') return '\n'
  if (node.type === 'image' || node.type === 'imageReference') return node.alt ?? ''
  if ('value' in node) return node.type === 'yaml' ? '' : node.value
  if (!('children' in node)) return ''
  if (!inlineContainers.has(node.type)) return node.children.map(nodePlainText).join('\n')

  const pieces: string[] = []
  // Spaces that meet at a seam collapse to one, except beside inline code, whose own spaces count.
  let endsWithSpace = false
  node.children.forEach((child, index) => {
    const text = nodePlainText(child)
    const isAfterCode = child.type === 'inlineCode' || node.children[index - 1]?.type === 'inlineCode'
    const piece = endsWithSpace && !isAfterCode && text.startsWith(' ') ? text.slice(1) : text
    pieces.push(piece)
    // An empty piece, such as an image without `alt`, keeps the flag, so the spaces around it
    // still collapse.
    if (piece) endsWithSpace = piece.endsWith(' ')
  })
  return pieces.join('')
}
