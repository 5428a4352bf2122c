/*
 * Writes to the cache in mid-fetch to see which value survives, and separately aligns the model
 * options of three accounts.
 */
import { expect, test } from 'vitest'
import type { SessionConfigOption } from '#common/session/acp.ts'
import { alignAccountConfigOptions } from '../uncalled/account-options.ts'
import { createPageQueryClient } from './query-client.ts'
import { yieldingQueryOptions } from './yielding-query.ts'

// null cannot be a WeakMap key, so its snapshot is kept under the query, while an object's is kept
// under its copy.
test.each([
  { name: 'an answer', fetched: { from: 'read' } },
  { name: 'an empty answer', fetched: null },
])('$name gives way to what was written while it was fetched, and to nothing else', async ({ fetched }) => {
  const queryClient = createPageQueryClient()
  let write: unknown
  const options = yieldingQueryOptions(queryClient, ['key'], async () => {
    // This raises dataUpdateCount past the number noted before the read, so resolve keeps the
    // written value.
    if (write) queryClient.setQueryData(['key'], write)
    return fetched
  })
  await queryClient.fetchQuery(options)
  expect(queryClient.getQueryData(['key'])).toEqual(fetched)
  write = { from: 'event' }
  await queryClient.fetchQuery({ ...options, staleTime: 0 })
  expect(queryClient.getQueryData(['key'])).toEqual(write)
  write = undefined
  // The event's value is still cached, but it was counted before this fetch began, so the answer
  // replaces it.
  await queryClient.fetchQuery({ ...options, staleTime: 0 })
  expect(queryClient.getQueryData(['key'])).toEqual(fetched)
})

test('all accounts of an agent offer the same models', () => {
  const option = (category: string, ...values: string[]) =>
    ({
      id: category,
      name: category,
      category,
      type: 'select',
      currentValue: values[0],
      options: values.map((value) => ({ value, name: value })),
    }) as SessionConfigOption
  const mode = option('mode', 'plan')
  const accounts = new Map([
    ['short', [mode, option('model', 'a')]],
    ['long', [option('model', 'a', 'b')]],
    ['none', [mode]],
  ])
  const aligned = alignAccountConfigOptions(accounts, [mode])
  expect([...aligned.values()]).toEqual([
    [mode, { ...option('model', 'a', 'b'), currentValue: 'a' }],
    [option('model', 'a', 'b')],
    [mode],
  ])
  // Nothing is left to align, so the same map comes back, not an equal copy.
  expect(alignAccountConfigOptions(aligned, [])).toBe(aligned)
})
