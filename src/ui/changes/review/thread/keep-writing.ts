import { findCutOffField } from '#ui/components/primitives/layers/writing-place.ts'
import { createElementWith } from '#ui/foundation/helpers/dom-elements.ts'
import { commentTexts, type TextKey } from '../comments/comment-texts.ts'
import styles from './thread.module.css'

/** On a field between the lines; its value is the key of its text. */
export const textKeyAttribute = 'data-review-text'

const lookEveryMs = 50

/** The last one. It has the focus while the field that it stands for is away. */
let standIn: HTMLTextAreaElement | undefined

/** A dialog keeps the focus within itself. */
const homeOf = (field: Element): Element => field.closest('[role="dialog"]') ?? document.body

/**
 * Lines are drawn anew when an agent changes or commits them, which takes the field between them away from under who
 * writes. What they type until it is there again goes into an unseen field with the same text.
 */
function standInFor(field: HTMLTextAreaElement, home: Element): void {
  const key = field.getAttribute(textKeyAttribute) as TextKey | null
  if (!key || field.checkVisibility() || !home.checkVisibility()) return
  const { value, ariaLabel, selectionStart, selectionEnd } = field
  const own = createElementWith('textarea', { value, ariaLabel, className: styles.standIn! }, home)
  own.setSelectionRange(selectionStart, selectionEnd)
  own.addEventListener('input', () => commentTexts.set(key, own.value))
  own.focus({ preventScroll: true })
  standIn = own

  const looking = setInterval(() => {
    const next = home.querySelector<HTMLElement>(`[${textKeyAttribute}="${CSS.escape(key)}"]`)
    if (document.activeElement === own && next?.checkVisibility()) goOnWriting(next)
    if (document.activeElement === own) return
    clearInterval(looking)
    own.remove()
  }, lookEveryMs)
}

// Until the next frame the browser leaves the focus in a field that isn't drawn any more, and drops what is typed there.
for (const type of ['keydown', 'keypress']) {
  document.addEventListener(
    type,
    ({ target: field }) => field instanceof HTMLTextAreaElement && standInFor(field, homeOf(field)),
    true,
  )
}

document.addEventListener(
  'focusout',
  ({ target: field, relatedTarget }) => {
    // Whoever goes somewhere else has left the field by themselves.
    if (relatedTarget || !(field instanceof HTMLTextAreaElement)) return
    // The field is still in the page while it is being taken away.
    const home = homeOf(field)
    queueMicrotask(() => {
      const cutOff = findCutOffField()
      if (cutOff !== null && (cutOff === field || cutOff === standIn)) standInFor(field, home)
    })
  },
  true,
)

/** The caret stands where it was, or at the end. */
export function goOnWriting(field: HTMLElement): void {
  const before = document.activeElement
  if (before === field || !(field instanceof HTMLTextAreaElement)) return
  const { length } = field.value
  const [start, end] = before === standIn && standIn ? [standIn.selectionStart, standIn.selectionEnd] : [length, length]
  field.focus({ preventScroll: true })
  field.setSelectionRange(start, end)
}
