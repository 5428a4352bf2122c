import { listFocusable } from '#ui/components/primitives/layers/focusable.ts'
import { contentAttribute } from '#ui/session/workspace/strips/strip-keys.ts'
import { parseSelectionKey } from '#ui/work/tasks/selection.ts'

/** What a tab shows may have to load before anything in it takes the focus. */
const maxFrames = 120

const textField = 'textarea:not([disabled]), [role="textbox"][contenteditable="true"]'
const changedFile = '[data-changed-files] [tabindex="0"]'

/** Leads the keyboard's focus into what a tab shows, once that is drawn. Whoever goes elsewhere meanwhile stays there. */
export function focusTab(key: string): void {
  const kind = parseSelectionKey(key)?.kind
  // Nobody waits there for a field to write in, which few resources have.
  const isForReading = kind === 'resource' || kind === 'branch-pr'
  const before = document.activeElement
  let frames = 0
  function attempt() {
    if (document.activeElement !== before && document.activeElement !== document.body) return
    const content = document.querySelector<HTMLElement>(`[${contentAttribute}="${CSS.escape(key)}"]`)
    const places = [textField, changedFile].flatMap((selector) => [
      ...(content?.querySelectorAll<HTMLElement>(selector) ?? []),
    ])
    const isLast = ++frames === maxFrames
    const target =
      places.find((place) => place.checkVisibility()) ??
      (content && (isForReading || isLast) ? listFocusable(content)[0] : undefined)
    if (target) target.focus({ preventScroll: true })
    else if (!isLast) requestAnimationFrame(attempt)
  }
  requestAnimationFrame(attempt)
}
