import { findCutOffField } from '#ui/components/primitives/layers/writing-place.ts'
import { createElementWith } from '#ui/foundation/helpers/dom-elements.ts'
import { commentTexts, type TextKey } from '../comments/comment-texts.ts'
import styles from './thread.module.css'

/** On a field between the lines; its value is the key of its text. */
export const textKeyAttribute = 'data-review-text'

const lookEveryMs = 50

/** The last one. It has the focus while the field that it stands for is away. */
let standIn: HTMLTextAreaElement | undefined
/** Its letter is yet to be typed, and gets lost if the field goes before that. */
let keyPress: KeyboardEvent | undefined

/**
 * Lines are drawn anew when an agent changes or commits them, which takes the field between them away from under who
 * writes. What they type until it is there again goes into an unseen field with the same text.
 */
function standInFor(field: HTMLTextAreaElement, key: TextKey, home: Element): void {
  const { value, ariaLabel, selectionStart, selectionEnd } = field
  const own = createElementWith('textarea', { value, ariaLabel, className: styles.standIn! }, home)
  own.setSelectionRange(selectionStart, selectionEnd)
  const store = () => commentTexts.set(key, own.value)
  own.addEventListener('input', store)
  own.focus({ preventScroll: true })
  if (keyPress && !keyPress.defaultPrevented) {
    own.setRangeText(keyPress.key === 'Enter' ? '\n' : keyPress.key, selectionStart, selectionEnd, 'end')
    store()
  }
  standIn = own

  const looking = setInterval(() => {
    const next = home.querySelector<HTMLElement>(`[${textKeyAttribute}="${CSS.escape(key)}"]`)
    if (document.activeElement === own && next?.checkVisibility()) goOnWriting(next)
    if (document.activeElement === own) return
    clearInterval(looking)
    own.remove()
  }, lookEveryMs)
}

document.addEventListener(
  'keypress',
  (event) => {
    keyPress = event
    setTimeout(() => (keyPress = undefined))
  },
  true,
)
document.addEventListener('input', () => (keyPress = undefined), true)

document.addEventListener(
  'focusout',
  ({ target: field, relatedTarget }) => {
    // Whoever goes somewhere else has left the field by themselves.
    if (relatedTarget || !(field instanceof HTMLTextAreaElement)) return
    const key = field.getAttribute(textKeyAttribute) as TextKey | null
    if (!key) return
    // A dialog keeps the focus within itself.
    const home = field.closest('[role="dialog"]') ?? document.body
    // The field is still in the page while it is being taken away.
    queueMicrotask(() => {
      const cutOff = findCutOffField()
      const isCutOff = cutOff !== null && (cutOff === field || cutOff === standIn)
      if (isCutOff && !field.checkVisibility() && home.checkVisibility()) standInFor(field, key, home)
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
