import type { Element, Nodes } from 'hast'

const opener = /^\s*(?:>\s*)*(`{3,}|~{3,})/
const closer = /^\s*(?:>\s*)*(`+|~+)\s*$/

/** Says of every fenced block whether it is closed: the last one of a text that is still being written isn't. */
export function markFenceClosure(tree: Nodes, source: string): void {
  const lines = source.split('\n')
  const visit = (node: Nodes, parent?: Nodes) => {
    if (node.type === 'element' && node.tagName === 'code' && isPre(parent)) markBlock(node, lines)
    if ('children' in node) for (const child of node.children) visit(child, node)
  }
  visit(tree)
}

const isPre = (node: Nodes | undefined) => node?.type === 'element' && node.tagName === 'pre'

function markBlock({ position, properties }: Element, lines: readonly string[]): void {
  if (!position || position.end.line <= position.start.line) return
  const fence = opener.exec(lines[position.start.line - 1] ?? '')?.[1]
  if (!fence) return
  const last = closer.exec(lines[position.end.line - 1] ?? '')?.[1]
  properties.dataFenceClosed = last !== undefined && last[0] === fence[0] && last.length >= fence.length
}
