/** The attribute of texts that don't belong to the conversation. Searches and quotes ignore them. */
export const searchSkipAttribute = 'data-chat-search-skip'

/** Calls back for each text below an element, in order, with the document or shadow root that contains it. */
export function walkSearchableText(
  root: Element | ShadowRoot,
  onText: (text: Text, scope: Node) => void,
  onShadowRoot?: (shadow: ShadowRoot) => void,
): void {
  const visit = (parent: Node, scope: Node) => {
    for (let node = parent.firstChild; node; node = node.nextSibling) {
      if (node instanceof Text) onText(node, scope)
      else if (node instanceof Element && !node.hasAttribute(searchSkipAttribute)) {
        if (node.shadowRoot) {
          onShadowRoot?.(node.shadowRoot)
          visit(node.shadowRoot, node.shadowRoot)
        }
        visit(node, scope)
      }
    }
  }
  visit(root, root)
}

const inlineElements = new Set(['A', 'B', 'BDI', 'CODE', 'DEL', 'EM', 'I', 'INS', 'KBD', 'MARK', 'S', 'SPAN', 'STRONG'])

/** The nearest block element around a text. */
export function blockAround(node: Text): Element | null {
  let element = node.parentElement
  while (element && inlineElements.has(element.tagName)) element = element.parentElement
  return element
}
