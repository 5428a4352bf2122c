import type { Element } from 'hast'
import { fromHtml } from 'hast-util-from-html'
import { defaultHandlers, toMdast, type State } from 'hast-util-to-mdast'
import type { Nodes } from 'mdast'
import { maxInlineNodes, noBreakSpace, serializeMarkdown } from './serialize.ts'

const maxHtmlLength = 200_000
/**
 * The most elements of a fragment, which are counted before it is parsed. Thousands of nested elements would overflow
 * the stack, and as many in a row take almost a second.
 */
const maxElements = 4_000

/**
 * Converts an HTML fragment to Markdown with tables. What is too large, or can't be converted, is answered as it came.
 */
export function htmlToMarkdown(html: string): string {
  if (html.trim() === '' || html.length > maxHtmlLength) return html
  if ((html.match(/<[a-z]/gi)?.length ?? 0) > maxElements) return html
  try {
    const tree = toMdast(fromHtml(html, { fragment: true }), { handlers: { ol: convertOrderedList } })
    fixUp(tree)
    return serializeMarkdown(tree)
  } catch {
    // The unconverted text is still better to read than none.
    return html
  }
}

function convertOrderedList(state: State, element: Element) {
  const list = defaultHandlers.ol(state, element)
  return Number(element.properties.start ?? 1) === 0 ? { ...list, start: 0 } : list
}

function fixUp(node: Nodes): void {
  if (node.type === 'code' && node.lang?.toLowerCase() === 'math') node.lang = null
  if (node.type === 'image' && !node.alt) node.alt = node.url
  if (!('children' in node)) return
  const children: Nodes[] = node.children
  if (children.length > maxInlineNodes) throw new Error('HTML has too many inline nodes')
  for (let at = children.length - 1; at > 0; at--) {
    if (children[at]!.type === 'break' && children[at - 1]!.type === 'break') {
      children.splice(at, 0, { type: 'text', value: noBreakSpace })
    }
  }
  children.forEach(fixUp)
  if (node.type === 'link' && !hasVisibleText(node)) node.children = [{ type: 'text', value: node.url }]
}

function hasVisibleText(node: Nodes): boolean {
  if ('children' in node) return node.children.some(hasVisibleText)
  return Boolean(node.type === 'image' ? node.alt : 'value' in node && node.value.trim())
}
