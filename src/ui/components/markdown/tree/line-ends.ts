import type { Root } from 'mdast'
import { splitTexts } from './split-texts.ts'
import type { WorkBudget } from './work-budget.ts'

const skipped = new Set<string>()

/** Ends each line where its author did, in place of joining them to a paragraph. */
export function keepLineEnds(tree: Root, budget?: WorkBudget): void {
  const find = (text: string) =>
    [...text.matchAll(/\r?\n/g)].map(({ 0: { length }, index }) => ({
      start: index,
      end: index + length,
      createNode: () => ({ type: 'break' as const }),
    }))
  splitTexts(tree, { skipped, find }, budget)
}
