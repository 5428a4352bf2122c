/*
 * Spends budget on a parsed tree before anything is built from it, throwing as soon as the budget
 * runs out.
 */
import type { Nodes, Root } from 'mdast'
import type { WorkBudget } from './work-budget.ts'

const unitsPerCell = 20

/** Charges what a parsed text will grow to: its nodes, empty cells of its tables, and addresses that it repeats. */
export function chargeTree(tree: Root, budget: WorkBudget): void {
  const addressLengths = new Map<string, number>()
  const visit = (node: Nodes, depth: number) => {
    budget.enterNode(depth)
    if (node.type === 'definition') addressLengths.set(node.identifier, node.url.length + (node.title?.length ?? 0))
    // Counted by columns, not by cells present: 3 rows under 4 columns cost 20 * 3 * 4 = 240.
    if (node.type === 'table') budget.spend(unitsPerCell * node.children.length * (node.align?.length ?? 0))
    if ('children' in node) for (const child of node.children) visit(child, depth + 1)
  }
  visit(tree, 0)
  // Needs its own walk, since a definition may follow its references.
  if (addressLengths.size > 0) chargeReferences(tree, addressLengths, budget)
}

/**
 * Can recurse without a depth check: `enterNode` has already thrown for deeper trees.
 */
function chargeReferences(node: Nodes, addressLengths: ReadonlyMap<string, number>, budget: WorkBudget): void {
  if (node.type === 'linkReference' || node.type === 'imageReference')
    budget.spend(addressLengths.get(node.identifier) ?? 0)
  if ('children' in node) for (const child of node.children) chargeReferences(child, addressLengths, budget)
}
