import type { Nodes, Root } from 'mdast'
import { nodePlainText } from './plain-text.ts'

/** Names the headings as git hosts do, so that links to them fit: `Getting started` is `getting-started`. */
export function markHeadingSlugs(tree: Root): void {
  const counts = new Map<string, number>()
  const visit = (node: Nodes) => {
    if (node.type === 'heading') {
      const slug = toSlug(nodePlainText(node))
      const count = counts.get(slug) ?? 0
      counts.set(slug, count + 1)
      if (slug) node.data = { hProperties: { dataHeadingSlug: count === 0 ? slug : `${slug}-${count}` } }
    } else if ('children' in node) node.children.forEach(visit)
  }
  visit(tree)
}

export const toSlug = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc}\- ]/gu, '')
    .replaceAll(' ', '-')
