/*
 * Checks which spellings of an id are taken for given kinds, and which message refuses the others.
 */
import { expect, test } from 'vitest'
import { parseToolId, type ToolIdKind } from './tool-ids.ts'

const id = '0b6f1c1e-8f0a-4c53-9d55-2f1a7c3e9b10'

// The last column is the expected kind, or a pattern for the refusal. The upper-case id must come
// back in lower case.
test.each<[string, ToolIdKind[], ToolIdKind | RegExp]>([
  [` task:${id.toUpperCase()} `, ['task'], 'task'],
  [id, ['note'], 'note'],
  [`orvane://session/${id}?profile=work`, ['task', 'session'], 'session'],
  [id, ['task', 'session'], /is not an id that to takes. Pass task:… or session:…/],
  [`orvane://task/${id}`, ['approval'], /is a task id, but to takes/],
  [`https://example.com/task/${id}`, ['task'], /is not an id/],
  ['orvane://task/new', ['task'], /is not an id/],
  ['task:', ['task'], /is not an id/],
  ['the login task', ['task'], /is not an id/],
])('%s for %j', async (value, kinds, expected) => {
  // `Promise.try` turns a synchronous throw into a rejection, so both outcomes end up as one
  // string to match.
  const outcome = await Promise.try(() => parseToolId(value, kinds, 'to')).then(
    ({ kind, raw }) => `${kind} ${raw}`,
    (err: Error) => err.message,
  )
  expect(outcome).toMatch(expected instanceof RegExp ? expected : `${expected} ${id}`)
})
