/*
 * Checks how the metadata caches choose their keys, how long they keep failures, how much they
 * hold and which states they refuse. The `fetch` mocks stand in for the server, and the number of
 * calls or the next prepared answer shows whether a read came from the cache.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { CancellationError } from '#common/async/cancellation.ts'
import { AzureWorkItemDescriptionsCache, AzureWorkItemStatesCache } from './metadata-caches.ts'

const target = { baseUrl: 'https://tfs.example.com', namespace: 'Team', project: 'Web', token: 'one', isPAT: true }

// Runs after failed tests too, so fake timers don't leak into the next one.
afterEach(() => void vi.useRealTimers())

test('two spellings of one collection share a catalogue, two tokens do not', async () => {
  const cache = new AzureWorkItemDescriptionsCache()
  const fetch = vi.fn<() => Promise<unknown>>(async () => ({ value: [] }))
  await cache.getFields('azureDevOps', target, fetch)
  // Differs from the first read only in a trailing slash and in the case of the namespace.
  await cache.getFields('azureDevOps', { ...target, baseUrl: `${target.baseUrl}/`, namespace: 'TEAM' }, fetch)
  expect(fetch).toHaveBeenCalledTimes(1)
  await cache.getFields('azureDevOps', { ...target, token: 'two' }, fetch)
  expect(fetch).toHaveBeenCalledTimes(2)
})

test('a failure is kept for half a minute, a cancellation not at all', async () => {
  vi.useFakeTimers()
  const cache = new AzureWorkItemDescriptionsCache()
  // The answers are used in order: a cancellation, then an object without `value`, then a valid
  // empty catalogue.
  const fetch = vi
    .fn<() => Promise<unknown>>()
    .mockRejectedValueOnce(new CancellationError())
    .mockResolvedValueOnce({})
    .mockResolvedValue({ value: [] })
  const read = () => cache.getFields('azureDevOps', target, fetch)
  await expect(read()).rejects.toThrow('cancelled')
  await expect(read()).rejects.toThrow('no work item field catalog')
  // A new fetch would now succeed, so the same error again proves that the failure came from the
  // cache.
  await expect(read()).rejects.toThrow('no work item field catalog')
  vi.advanceTimersByTime(30_000)
  expect(await read()).toEqual([])
})

test('the states of all types are kept, also where an organization has many projects', async () => {
  const cache = new AzureWorkItemStatesCache()
  const fetch = vi.fn<() => Promise<unknown>>(async () => ({ value: [{ name: 'New', category: 'Proposed' }] }))
  // Makes 30 projects with 20 types each. For n = 45 the project is `15` and the type `1`, so all
  // 600 pairs differ.
  const types = Array.from({ length: 600 }, (_, n) => ({ project: `${n % 30}`, type: `${Math.floor(n / 30)}` }))
  for (let list = 0; list < 2; list++)
    for (const { project, type } of types) await cache.getStates({ ...target, project }, type, fetch)
  // The second round has to be answered wholly from the cache, or the count would go beyond 600.
  expect(fetch).toHaveBeenCalledTimes(types.length)
})

/**
 * Uses a new cache each time, so no case sees another's states. `value` is the type's own list,
 * `states` the backlog's mapping.
 */
const readStates = (value: unknown, states: unknown = { New: 'Proposed' }) =>
  new AzureWorkItemStatesCache().getStates(
    target,
    'Bug',
    async () => ({ value }),
    undefined,
    async () => ({
      workItemTypeMappedStates: [{ workItemTypeName: 'Bug', states }],
    }),
  )

test("states without a category take it from the backlog's mappings, where those have it", async () => {
  expect(await readStates([{ name: 'New' }, { name: 'Parked' }])).toEqual({
    states: [{ name: 'New', category: 'Proposed' }, { name: 'Parked' }],
    usesLegacyMappings: true,
  })
})

// In rows with undefined the default mapping `{ New: 'Proposed' }` applies, so the fault lies in
// the states themselves: an empty list, a blank name, an unknown category or a name given twice.
// The last row has a sound state but an array as its mapping.
test.each([
  [[], undefined, 'no work item states'],
  [[{ name: ' ', category: 'Proposed' }], undefined, 'an invalid work item state'],
  [[{ name: 'New', category: 'Someday' }], undefined, 'an invalid work item state'],
  [
    [
      { name: 'New', category: 'Proposed' },
      { name: 'New', category: 'Completed' },
    ],
    undefined,
    'an invalid work item state',
  ],
  [[{ name: 'New' }], ['Proposed'], 'invalid workflow category mappings'],
])('malformed states are refused', async (value, mapped, message) => {
  await expect(readStates(value, mapped)).rejects.toThrow(message)
})
