import type { Nodes, PhrasingContent } from 'mdast'
import type { WorkBudget } from './work-budget.ts'

/** A piece of a text, and the node that takes its place. `end` is the first character after it. */
export interface TextPiece {
  start: number
  end: number
  createNode: (text: string) => PhrasingContent
}

/** Turns pieces of the texts in a tree into nodes. What lies in a node of a type in `skipped` stays as it is. */
export function splitTexts(
  tree: Nodes,
  { skipped, find }: { skipped: ReadonlySet<string>; find: (text: string) => readonly TextPiece[] },
  budget?: WorkBudget,
): void {
  if (!('children' in tree) || skipped.has(tree.type)) return
  const children = tree.children as Nodes[]
  const split = children.flatMap((child): readonly Nodes[] => {
    if (child.type !== 'text') {
      splitTexts(child, { skipped, find }, budget)
      return [child]
    }
    budget?.spend(child.value.length)
    const pieces = find(child.value)
    return pieces.length === 0 ? [child] : splitText(child.value, pieces, budget)
  })
  if (split.length !== children.length || split.some((node, index) => node !== children[index]))
    tree.children = (budget?.wrapArray(split) ?? split) as typeof tree.children
}

function splitText(text: string, pieces: readonly TextPiece[], budget: WorkBudget | undefined): PhrasingContent[] {
  const nodes: PhrasingContent[] = []
  const append = (node: PhrasingContent) => {
    budget?.enterNode(0)
    nodes.push(node)
  }
  let textStart = 0
  for (const { start, end, createNode } of pieces) {
    // Finders may overlap; the first one has it.
    if (start < textStart) continue
    if (start > textStart) append({ type: 'text', value: text.slice(textStart, start) })
    append(createNode(text.slice(start, end)))
    textStart = end
  }
  if (textStart < text.length) append({ type: 'text', value: text.slice(textStart) })
  return nodes
}
