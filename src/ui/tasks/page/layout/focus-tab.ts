import { listFocusable } from '#ui/components/primitives/layers/focusable.ts'
import { contentAttribute } from '#ui/session/workspace/strips/strip-keys.ts'

/** What a tab shows may have to load before anything in it takes the focus. */
const maxFrames = 120

const textField = 'textarea:not([disabled]), [role="textbox"][contenteditable="true"]'

/** Leads the keyboard's focus into what a tab shows, once that is drawn. Whoever goes elsewhere meanwhile stays there. */
export function focusTab(key: string): void {
  const before = document.activeElement
  let frames = 0
  function attempt() {
    if (document.activeElement !== before && document.activeElement !== document.body) return
    const content = document.querySelector<HTMLElement>(`[${contentAttribute}="${CSS.escape(key)}"]`)
    const field = [...(content?.querySelectorAll<HTMLElement>(textField) ?? [])].find((each) => each.checkVisibility())
    const isLast = ++frames === maxFrames
    const target = field ?? (content && isLast ? listFocusable(content)[0] : undefined)
    if (target) target.focus({ preventScroll: true })
    else if (!isLast) requestAnimationFrame(attempt)
  }
  requestAnimationFrame(attempt)
}
