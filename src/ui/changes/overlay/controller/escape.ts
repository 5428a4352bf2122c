import { findFocusedElement } from '#ui/components/primitives/layers/focused-element.ts'
import { pageLayers } from '#ui/components/primitives/layers/layer-stack.ts'

interface EscapeSteps {
  /** The whole view. */
  container: HTMLElement | null
  sidebar: HTMLElement | null
  /** Leaves the new commits of the target, if they are shown. */
  leaveIncoming: () => boolean
  /** Lets the code and its comments take the key first. */
  handleInCode: () => boolean
  /** Shows more than the run of commits that was picked. */
  widenScope: () => boolean
}

const fields = 'input, textarea, select, [contenteditable]:not([contenteditable=false])'

/** Takes Escape for the innermost thing that can be left. False when that is the view itself. */
export function handleEscape(steps: EscapeSteps): boolean {
  const { container, sidebar, leaveIncoming, handleInCode, widenScope } = steps
  const focused = findFocusedElement()
  const isInSidebar = sidebar?.contains(document.activeElement) ?? false
  // The controls of a row and the filter know themselves what comes next.
  if (isInSidebar && focused?.closest(`${fields}, [role='toolbar'] button`)) return true
  if (container && pageLayers.dispatchWithin(container, 'escape') === 'taken') return true
  if (handleInCode()) return true
  if (leaveIncoming()) return true
  if (focused?.matches(fields)) return true
  return isInSidebar && widenScope()
}
