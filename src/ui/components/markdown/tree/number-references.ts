import type { Root } from 'mdast'
import { splitTexts } from './split-texts.ts'
import type { WorkBudget } from './work-budget.ts'

/** On a link to an issue or pull request that the text only names by its number; the value is the number. */
export const numberReferenceAttribute = 'dataReferenceNumber'

const skipped = new Set(['link', 'linkReference', 'footnoteDefinition'])

/** Makes `#42` a link to `#42` that carries the number. Whoever draws links knows what it stands for, if anything. */
export function linkNumberReferences(tree: Root, budget?: WorkBudget): void {
  const find = (text: string) =>
    [...text.matchAll(/(?<![\w#&/.-])#([1-9]\d{0,8})(?![\w-])/g)].map(({ 0: { length }, 1: number = '', index }) => ({
      start: index,
      end: index + length,
      createNode: (value: string) => ({
        type: 'link' as const,
        url: `#${number}`,
        children: [{ type: 'text' as const, value }],
        data: { hProperties: { [numberReferenceAttribute]: number } },
      }),
    }))
  splitTexts(tree, { skipped, find }, budget)
}
