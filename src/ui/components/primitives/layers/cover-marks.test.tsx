/*
 * Puts covers on a real page and compares, by id and in document order, which elements carry
 * `inert` after each step.
 */
import { afterEach, expect, test } from 'vitest'
import { markOutsideCover } from './cover-marks.ts'

const add = (id: string, parent: Element = document.body) => {
  const element = parent.appendChild(document.createElement('div'))
  element.id = id
  return element
}
const inert = () => [...document.querySelectorAll('[id][inert]')].map(({ id }) => id)

afterEach(() => document.querySelectorAll('body > [id]').forEach((element) => element.remove()))

test('the page is out of reach outside of covers, also what comes later', async () => {
  // `frozen` is inert from the start, so no undo may free it.
  const page = add('page')
  const list = add('list', page)
  const first = add('first', page)
  const frozen = add('frozen')
  frozen.inert = true
  const uncoverFirst = markOutsideCover(first)
  expect(inert()).toEqual(['list', 'frozen'])

  // A MutationObserver marks `late` in a later microtask, hence the poll.
  add('late', page)
  await expect.poll(inert).toEqual(['list', 'late', 'frozen'])

  const second = add('second')
  const uncoverSecond = markOutsideCover(second, true)
  // The second one opened above covers, so it covers the first, too.
  expect(inert()).toEqual(['page', 'list', 'late', 'frozen'])
  uncoverSecond()
  expect(inert()).toEqual(['list', 'late', 'frozen', 'second'])

  // Nothing is awaited in between, so the undo itself has to free the detached `list`.
  list.remove()
  uncoverFirst()
  expect(inert()).toEqual(['frozen'])
  expect(list.inert).toBe(false)
})
