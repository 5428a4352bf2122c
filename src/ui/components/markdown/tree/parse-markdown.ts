import type { Element, Root as HtmlRoot } from 'hast'
import type { Html, Nodes, Paragraph, Parents, Root } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { mathFromMarkdown } from 'mdast-util-math'
import { toHast, type Handlers } from 'mdast-util-to-hast'
import { gfm } from 'micromark-extension-gfm'
import { math } from 'micromark-extension-math'
import { splitDelimitedRuns } from './delimited-runs.ts'
import { markFenceClosure } from './fence-closure.ts'
import { finalizeHtmlTree } from './finalize-tree.ts'
import { pairHtmlAnchors } from './html-anchors.ts'
import { convertInlineHtml } from './inline-html.ts'
import { meterParser } from './metered-parser.ts'
import { markHeadingSlugs } from './heading-slugs.ts'
import { keepLineEnds } from './line-ends.ts'
import { linkNumberReferences } from './number-references.ts'
import { markSourceLines } from './source-lines.ts'
import { chargeTree } from './tree-charge.ts'
import { autolinkText } from './text-links.ts'
import type { WorkBudget } from './work-budget.ts'

// A single `$` is more often a price or a shell's variable than a formula.
const extensions = [gfm(), math({ singleDollarTextMath: false })]
const mdastExtensions = [gfmFromMarkdown(), mathFromMarkdown()]

/** The markdown's own tree, as it was written. */
export const parseMarkdown = (source: string, { orvaneWorkBudget }: { orvaneWorkBudget?: WorkBudget } = {}): Root =>
  fromMarkdown(source, {
    extensions: orvaneWorkBudget ? [...extensions, meterParser(orvaneWorkBudget)] : extensions,
    mdastExtensions,
  })

export interface MarkdownTreeOptions {
  /** Begins the ids of footnotes. */
  idPrefix?: string
  /** The heading of the footnotes. */
  footnoteLabel?: string
  /** Names the link from a footnote to where it is mentioned. */
  footnoteBackLabel?: (number: number) => string
  /** How many lines of the whole text stand before `source`. */
  linesBefore?: number
  /** See `finalizeHtmlTree`. */
  keepsLocal?: boolean
  /** Lines end where they do in the text, as whoever types a message means it. */
  keepsLines?: boolean
}

/**
 * What the page draws for a text. Its own HTML is only ever text in there. Throws `WorkBudgetExceeded` when the text
 * takes more work than the budget allows; without one, it may take any time.
 */
export function parseBudgetedMarkdown(
  source: string,
  budget?: WorkBudget,
  {
    idPrefix = 'md-',
    footnoteLabel,
    footnoteBackLabel,
    linesBefore = 0,
    keepsLocal = false,
    keepsLines = false,
  }: MarkdownTreeOptions = {},
): HtmlRoot {
  budget?.spend(source.length)
  const tree = parseMarkdown(source, budget && { orvaneWorkBudget: budget })
  if (budget) chargeTree(tree, budget)
  splitRuns(tree, source, budget)
  pairHtmlAnchors(tree, budget)
  autolinkText(tree, budget)
  linkNumberReferences(tree, budget)
  if (keepsLines) keepLineEnds(tree, budget)
  // After the others: what stays text of it is shown as it was written.
  convertHtml(tree, budget)
  markHeadingSlugs(tree)

  const htmlTree = toHast(tree, {
    allowDangerousHtml: true,
    clobberPrefix: idPrefix,
    footnoteLabel,
    footnoteBackLabel: footnoteBackLabel && ((index) => footnoteBackLabel(index + 1)),
    handlers: formulaHandlers,
  }) as HtmlRoot
  markFenceClosure(htmlTree, source)
  markSourceLines(htmlTree, linesBefore)
  finalizeHtmlTree(htmlTree, { idPrefix, keepsLocal })
  return htmlTree
}

function splitRuns(parent: Parents, source: string, budget: WorkBudget | undefined): void {
  parent.children = splitDelimitedRuns(parent.children, source, budget) as typeof parent.children
  for (const child of parent.children) if ('children' in child) splitRuns(child, source, budget)
}

const blockParents = new Set(['root', 'blockquote', 'listItem', 'footnoteDefinition'])

function convertHtml(parent: Parents, budget: WorkBudget | undefined): void {
  const children = (parent.children as Nodes[]).flatMap((child): Nodes[] => {
    if ('children' in child) convertHtml(child, budget)
    return child.type === 'html' ? replaceHtml(child, blockParents.has(parent.type), budget) : [child]
  })
  parent.children = children as typeof parent.children
}

function replaceHtml(node: Html, isBlock: boolean, budget: WorkBudget | undefined): Nodes[] {
  const nodes = convertInlineHtml(node, budget)
  if (!isBlock || nodes.length === 0) return nodes
  const paragraph: Paragraph = { type: 'paragraph', children: nodes, position: node.position }
  return [paragraph]
}

const drawFormula =
  (display: boolean) =>
  (_state: unknown, { value }: { value: string }): Element => ({
    type: 'element',
    tagName: 'math',
    properties: { dataDisplay: display },
    children: [{ type: 'text', value }],
  })

const formulaHandlers: Handlers = { math: drawFormula(true), inlineMath: drawFormula(false) }
