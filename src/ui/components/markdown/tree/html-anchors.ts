/*
 * Joins HTML anchor tags and the siblings between them into link nodes, changing the tree in
 * place. Each list of children is paired first and then descended into, so tags inside emphasis or
 * other nested nodes find their partners among their own siblings. An opening tag without a
 * partner stays as it is.
 */
import type { Link, Nodes, Parents, PhrasingContent } from 'mdast'
import { closingAnchor, openingAnchor, readAttribute } from './html-tags.ts'
import { nodePlainText } from './plain-text.ts'
import type { WorkBudget } from './work-budget.ts'

/** The parser reads `<a href="…">text</a>` as two tags around a text: makes one link of them. */
export function pairHtmlAnchors(parent: Parents, budget?: WorkBudget): void {
  // A link holds no other links.
  if (parent.type !== 'link' && parent.type !== 'linkReference') pairChildren(parent.children, budget)
  for (const child of parent.children) if ('children' in child) pairHtmlAnchors(child, budget)
}

function pairChildren(children: Nodes[], budget: WorkBudget | undefined): void {
  for (let start = 0; start < children.length; start += 1) {
    const url = readOpeningAnchor(children[start]!, budget)
    const end = url === undefined ? -1 : findClosingAnchor(children, start + 1, budget)
    if (url === undefined || end < 0) continue

    // The first closing tag ends the link, so another opening tag may lie in between. It is
    // dropped and its text kept: `<a href="x">1<a href="y">2</a>` becomes one link to `x` with
    // both texts.
    const content = children.slice(start + 1, end).filter((child) => !isAnchorTag(child)) as PhrasingContent[]
    budget?.enterNode(0)
    // A link without visible content would leave nothing to click, so it shows its address.
    const text: PhrasingContent[] = content.some(showsSomething) ? content : [{ type: 'text', value: url }]
    const link: Link = { type: 'link', url, children: budget?.wrapArray(text) ?? text }
    // With tags at 0 and 2, three nodes give way to one, and the loop goes on right behind the
    // link.
    children.splice(start, end - start + 1, link)
  }
}

function readOpeningAnchor(node: Nodes, budget: WorkBudget | undefined): string | undefined {
  if (node.type !== 'html') return undefined
  budget?.spend(node.value.length)
  const attributes = openingAnchor.exec(node.value)?.[1]
  return attributes && readAttribute(attributes, 'href')
}

const unitsPerTest = 6

function findClosingAnchor(children: readonly Nodes[], from: number, budget: WorkBudget | undefined): number {
  for (let index = from; index < children.length; index += 1) {
    const node = children[index]!
    if (node.type !== 'html') continue
    budget?.spend(unitsPerTest)
    if (closingAnchor.test(node.value)) return index
  }
  return -1
}

const isAnchorTag = (node: Nodes) =>
  node.type === 'html' && (openingAnchor.test(node.value) || closingAnchor.test(node.value))

const showsSomething = (node: Nodes) =>
  node.type === 'image' || node.type === 'imageReference' || nodePlainText(node).trim() !== ''
