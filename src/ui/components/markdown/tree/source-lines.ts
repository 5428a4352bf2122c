import type { Nodes } from 'hast'

const blocks = new Set('p li ul ol h1 h2 h3 h4 h5 h6 blockquote pre table thead tbody tr hr section'.split(' '))

/** Writes on every block which lines of the source it shows, so that a selection leads back to them. */
export function markSourceLines(node: Nodes, linesBefore: number): void {
  if (node.type === 'element' && node.position && blocks.has(node.tagName)) {
    node.properties.dataSourceStart = linesBefore + node.position.start.line
    node.properties.dataSourceEnd = linesBefore + node.position.end.line
  }
  if ('children' in node) for (const child of node.children) markSourceLines(child, linesBefore)
}
