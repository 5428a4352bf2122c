/*
 * Checks how `buildWorkItemQueries` divides a long search, when it gives up, and when it asks
 * nothing.
 */
import { expect, test } from 'vitest'
import { buildWorkItemQueries, maxQueryLength } from './work-item-query.ts'

const typeWith = (...names: string[]) => ({
  name: 'Task',
  states: names.map((name) => ({ name, category: 'Proposed' as const })),
})

test("one type's states are halved until each query fits, and none is lost", () => {
  // Five names of 12,000 characters are split into three and two. Three are still 36,000, above
  // the limit of 32,000, so they become two and one, which gives 2, 1, 2.
  const names = Array.from({ length: 5 }, (_, n) => String(n).repeat(12_000))
  const queries = buildWorkItemQueries({ state: 'open' }, [{ project: 'Web', types: [typeWith(...names)] }])
  expect(queries.every((query) => query.length < maxQueryLength)).toBe(true)
  expect(queries.map((query) => names.filter((name) => query.includes(name)).length)).toEqual([2, 1, 2])
})

test('a query that can be split no further is refused', () => {
  const workflows = [{ project: 'Web', types: [typeWith('New')] }]
  expect(() => buildWorkItemQueries({ state: 'open', text: 'x'.repeat(32_000) }, workflows)).toThrow(
    'narrow the search',
  )
})

test('nothing is asked when no state can match', () => {
  // `New` is the only state and isn't done, so its type and then the project drop out.
  expect(buildWorkItemQueries({ state: 'closed' }, [{ project: 'Web', types: [typeWith('New')] }])).toEqual([])
})
