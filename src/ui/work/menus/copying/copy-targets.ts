import type { CopyAction } from './find-copy-action.ts'

const actions = new WeakMap<Element, CopyAction>()

/** Says what the copy shortcut copies while an element has the focus. Answers how to take that back. */
export function attachCopyShortcut(element: Element, action: CopyAction): () => void {
  actions.set(element, action)
  return () => {
    if (actions.get(element) === action) actions.delete(element)
  }
}

export const findAttachedCopyAction = (element: Element): CopyAction | undefined => actions.get(element)

/** An element's own text for the copy shortcut, where no menu names one. */
const ownTextAttribute = 'data-copy-text'

/** What the platform copies by itself: the text of a field, or of a page inside this one. */
const platformTargets = 'input, textarea, select, iframe, [contenteditable]:not([contenteditable="false"])'

/** What the copy shortcut copies when the person has selected nothing. Empty and missing texts leave it to the platform. */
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
