/*
 * Checks what a window may say of its content and how that is named in English. Contexts pass the
 * validator before they are labelled, as the label is built from their fields. Titles made from
 * any text must pass that same validator.
 */
import { expect, test } from 'vitest'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { isValidWindowContext, toWindowTitle, windowContextLabel } from './window-context.ts'

test.each([
  [null, undefined],
  [{ kind: 'dashboard', segment: 'todo' }, 'To do'],
  [{ kind: 'insights' }, 'Insights'],
  [{ kind: 'preview', title: null, additional: 0 }, 'Session (preview)'],
  [{ kind: 'preview', title: 'Fix it', additional: 2 }, 'Fix it and 2 more'],
  [{ kind: 'changes', title: 'Fix it' }, 'Changes in Fix it'],
  [{ kind: 'settings', page: 'chat-terminal' }, 'Settings: Chat and terminal'],
  [{ kind: 'settings', page: null }, 'Settings'],
])('a window that shows %j is named %s', (context, label) => {
  // A refused context yields false here, which matches no label. Null is valid but has no label,
  // hence undefined.
  expect(isValidWindowContext(context) && windowContextLabel(context, translateToEnglish)).toBe(label)
})

// `toString` is a name that every plain object inherits, so a careless lookup among the settings
// pages would find it.
test.each([
  undefined,
  'dashboard',
  { kind: 'dashboard', segment: 'all' },
  { kind: 'preview', title: 'x', additional: 1001 },
  { kind: 'preview', title: 'x', additional: 2.5 },
  { kind: 'preview', additional: 0 },
  { kind: 'task', title: ' ' },
  { kind: 'file', title: 'a\nb' },
  { kind: 'settings', page: 'toString' },
])('%j says nothing of a window', (context) => {
  expect(isValidWindowContext(context)).toBe(false)
})

test('any name becomes a title, unless it is blank', () => {
  // The line break and tab become one space, and the text is over 500 characters long, yet the
  // result must be a valid title.
  const title = toWindowTitle(`Fix\n\tthe ${'very '.repeat(100)}long one`)
  expect(title).toMatch(/^Fix the very /)
  expect(isValidWindowContext({ kind: 'task', title })).toBe(true)
  expect(toWindowTitle(' \n')).toBeNull()
})
