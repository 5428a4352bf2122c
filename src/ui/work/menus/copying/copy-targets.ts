import type { CopyAction } from './find-copy-action.ts'

const actions = new WeakMap<Element, CopyAction>()

/** Sets what the copy shortcut copies while an element has the focus. The answered function removes that. */
export function attachCopyShortcut(element: Element, action: CopyAction): () => void {
  actions.set(element, action)
  return () => {
    if (actions.get(element) === action) actions.delete(element)
  }
}

export const findAttachedCopyAction = (element: Element): CopyAction | undefined => actions.get(element)

/** The attribute with an element's text for the copy shortcut, used when no menu provides one. */
const ownTextAttribute = 'data-copy-text'

/** Elements in which the browser's own copy must work: text fields, and pages inside this one. */
const platformTargets = 'input, textarea, select, iframe, [contenteditable]:not([contenteditable="false"])'

/**
 * The text that the copy shortcut copies when nothing is selected. Without a text, the shortcut is left to the browser.
 */
export function copyTextAtTarget(
  target: EventTarget | null,
  selection: Selection | null,
  lookup: (element: Element) => CopyAction | undefined,
): string | undefined {
  if (!(target instanceof Element) || target === document.body || target.closest(platformTargets)) return undefined
  const found = findAround(target, lookup) ?? findAround(target, ownCopyAction)
  if (!found) return undefined
  if (selection && !selection.isCollapsed && selection.getRangeAt(0).intersectsNode(found.element)) return undefined
  return found.action() || undefined
}

function ownCopyAction(element: Element): CopyAction | undefined {
  const text = element.getAttribute(ownTextAttribute)
  return text === null ? undefined : () => text
}

function findAround(target: Element, lookup: (element: Element) => CopyAction | undefined) {
  for (let element: Element | null = target; element; element = element.parentElement) {
    const action = lookup(element)
    if (action) return { element, action }
  }
  return undefined
}
