import { findHidden, showHidden } from '#common/text/hidden-characters.ts'

/** What is read out, or shows while the pointer rests. */
const spoken = ['title', 'aria-label', 'aria-description', 'alt', 'placeholder']
const withSpoken = spoken.map((name) => `[${name}]`).join()

/** Places whose text belongs to the person or to a program, which would take the marks for a part of it. */
const kept = 'textarea, script, style, [contenteditable]:not([contenteditable="false"]), .xterm'

/**
 * Names every hidden character in what the page shows, whoever draws it: names, files, messages, code, tooltips. It happens
 * before a frame is painted. Values stay as they are, so what is copied, opened or sent is the real thing.
 */
export function markHiddenText(page: Document): () => void {
  const observer = new MutationObserver((changes) => {
    for (const { type, target, addedNodes, attributeName } of changes) {
      if (type === 'characterData') markText(target as Text)
      else if (type === 'attributes') markAttribute(target as Element, attributeName!)
      else for (const node of addedNodes) markInside(node)
    }
    // What it has just written itself.
    observer.takeRecords()
  })
  markInside(page.documentElement)
  const options = { subtree: true, childList: true, characterData: true, attributes: true, attributeFilter: spoken }
  observer.observe(page, options)
  return () => observer.disconnect()
}

function markInside(node: Node): void {
  if (node instanceof Text) return markText(node)
  if (!(node instanceof Element)) return
  for (const element of [node, ...node.querySelectorAll(withSpoken)]) {
    for (const name of spoken) markAttribute(element, name)
  }
  if (findHidden(node.textContent).length === 0) return
  const walker = node.ownerDocument.createTreeWalker(node, NodeFilter.SHOW_TEXT)
  for (let text = walker.nextNode(); text; text = walker.nextNode()) markText(text as Text)
}

function markText(text: Text): void {
  const shown = showHidden(text.data)
  // React writes a text again only when it becomes another one.
  if (shown !== text.data && !text.parentElement?.closest(kept)) text.data = shown
}

function markAttribute(element: Element, name: string): void {
  const text = element.getAttribute(name)
  const shown = text && showHidden(text)
  if (shown !== text) element.setAttribute(name, shown!)
}
