const textFields = 'input, textarea, [contenteditable="true"]'
const fieldOf = (target: EventTarget | null) => (target instanceof Element ? target.closest(textFields) : null)

export const isInTextField = (): boolean => fieldOf(document.activeElement) !== null

/** The text field in which the person wrote, or to which they went, since they last asked the page for something. */
let field: Element | null = null
let focusedBefore: Element | null = null
/** The page has put them there, as a menu does that gives the focus back, and they have done nothing there yet. */
let isGiven = false

/** Names the part of the page to which the person comes back to write. */
let expectedIn: { selector: string } | null = null

/**
 * Nobody else takes the focus for what is still loading there, until the person does something. Answers how to end that when
 * they are led elsewhere.
 */
export function expectWriterIn(selector: string): () => void {
  const expected = { selector }
  expectedIn = expected
  return () => {
    if (expectedIn === expected) expectedIn = null
  }
}

function follow({ target }: Event): void {
  expectedIn = null
  field = fieldOf(target)
  isGiven = false
}
document.addEventListener('pointerdown', follow, true)
document.addEventListener('input', follow, true)
document.addEventListener(
  'keydown',
  ({ key, ctrlKey, metaKey, altKey }) => {
    focusedBefore = document.activeElement
    expectedIn = null
    if (ctrlKey || metaKey || altKey || key === 'Enter' || key === 'Escape' || /^F\d/.test(key)) field = null
  },
  true,
)
// A key may have led them into a field.
document.addEventListener(
  'keyup',
  ({ key }) => {
    if (document.activeElement === focusedBefore) return
    field = fieldOf(document.activeElement)
    isGiven = key === 'Enter' || key === ' '
  },
  true,
)

let fieldBeforeResize: Element | null = null

// It comes before the page draws itself anew for the size, which may take the field away.
addEventListener('resize', () => (fieldBeforeResize = fieldOf(document.activeElement) ?? fieldBeforeResize))
for (const type of ['pointerdown', 'keydown']) {
  document.addEventListener(type, () => (fieldBeforeResize = null), true)
}

/** The text field in which the person was when the size of the window changed, if they have done nothing since. */
export const findFieldBeforeResize = (): Element | null => fieldBeforeResize

/** The text field that the page has taken away from under the person who was writing: their next keys are meant for no button. */
export const findCutOffField = (): Element | null => (field?.checkVisibility() === false ? field : null)

/**
 * Whether the person is about to write somewhere else: what they type must not end up in this element. `isAwaited`: they
 * have asked for the element, so only what they have done since then counts.
 */
export const isWritingOutside = (element: Element, { isAwaited = false } = {}): boolean =>
  (expectedIn !== null && !element.closest(expectedIn.selector)) ||
  (field !== null &&
    !(isAwaited && isGiven) &&
    field.contains(document.activeElement) &&
    field.checkVisibility() &&
    !element.contains(field))
