/*
 * Types into a comment's field in a real browser while the field is taken away, and expects the
 * full text in `commentTexts`. Importing the key attribute also loads `keep-writing.ts`, whose
 * document listeners are under test.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createElementWith } from '#ui/foundation/helpers/dom-elements.ts'
import { commentTexts } from '../comments/comment-texts.ts'
import { textKeyAttribute } from './keep-writing.ts'

test.each([
  { name: 'its line is no longer drawn when a key goes down', type: 'keydown', isRemoved: false },
  { name: 'its line is no longer drawn when the letter comes', type: 'keypress', isRemoved: false },
  { name: 'it is removed when a key goes down', type: 'keydown', isRemoved: true },
  { name: 'it is removed when the letter comes', type: 'keypress', isRemoved: true },
])('no letter that is typed into a comment is lost when $name', async ({ name, type, isRemoved }) => {
  const line = createElementWith('div', {}, document.body)
  // The textarea is drawn through this slot. Without the slot it stays in the page, but has no box
  // any more.
  const slot = line.attachShadow({ mode: 'open' }).appendChild(document.createElement('slot'))
  const field = createElementWith('textarea', {}, line)
  const key = `draft:${name}` as const
  field.setAttribute(textKeyAttribute, key)
  field.addEventListener('input', () => commentTexts.set(key, field.value))
  field.focus()
  await userEvent.keyboard('Wh')
  // Capturing at the window comes before the listeners at the document, so the field is already
  // gone when they see the first letter, `y`.
  window.addEventListener(type, () => (isRemoved ? field : slot).remove(), { capture: true, once: true })
  await userEvent.keyboard('y not')
  expect(commentTexts.read(key)).toBe('Why not')
  line.remove()
})
