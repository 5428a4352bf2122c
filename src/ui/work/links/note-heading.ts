/*
 * Finds a heading in a note's Markdown by parsing the text, marking the headings with slugs and
 * searching the tree.
 */
import type { Nodes, Root } from 'mdast'
import { markHeadingSlugs } from '#ui/components/markdown/tree/heading-slugs.ts'
import { parseMarkdown } from '#ui/components/markdown/tree/parse-markdown.ts'
import { nodePlainText } from '#ui/components/markdown/tree/plain-text.ts'

/** The text of a note's heading, found by its slug. */
export function noteHeadingText(content: string, slug: string): string | undefined {
  const tree = parseMarkdown(content)
  // Must come before the search, which compares the slugs stored on the nodes.
  markHeadingSlugs(tree)
  const heading = findHeading(tree, slug)
  return heading && nodePlainText(heading).trim()
}

function findHeading(parent: Root | Nodes, slug: string): Nodes | undefined {
  if (!('children' in parent)) return undefined
  // Goes depth first, so headings inside quotes are found and the first match in document order
  // wins.
  for (const child of parent.children) {
    if (child.type === 'heading' && child.data?.hProperties?.dataHeadingSlug === slug) return child
    const found = findHeading(child, slug)
    if (found) return found
  }
  return undefined
}
