/*
 * Makes `localStorage` refuse writes for a while and checks that updates build on each other in
 * memory, are reported each time, and reach storage together once a write succeeds.
 */
import { expect, test, vi } from 'vitest'
import { textMembersOf } from '#common/json/read.ts'
import { createStoredValue } from './stored-value.ts'

test('a page whose browser has no room left goes on from what was written last, not from what was stored', () => {
  const words = createStoredValue('test.words', textMembersOf)
  const write = (key: string, text: string) => words.update((before) => ({ ...before, [key]: text }))
  write('one', 'A wheel')

  const full = new DOMException('full', 'QuotaExceededError')
  const report = vi.spyOn(window, 'reportError').mockReturnValue()
  const store = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw full
  })
  write('one', 'A wheel and an axle')
  write('two', 'A bolt')
  // Had the second update started from storage, `one` would be back at "A wheel".
  expect(words.read()).toEqual({ one: 'A wheel and an axle', two: 'A bolt' })
  expect(report.mock.calls).toEqual([[full], [full]])

  store.mockRestore()
  report.mockRestore()
  write('three', 'A nut')
  const all = { one: 'A wheel and an axle', two: 'A bolt', three: 'A nut' }
  expect(words.read()).toEqual(all)
  // A second value under the same key starts from storage, so this proves that the last write also
  // carried the two that had failed.
  expect(createStoredValue('test.words', textMembersOf).read()).toEqual(all)
})
