/*
 * Checks that work is taken over only from a page that no longer holds its lock.
 */
import { expect, test } from 'vitest'
import { createDraftsTable } from './drafts-database.ts'
import { keepForNextPage } from './for-next-page.ts'

test('what a page that is gone has left goes to the next page, and a living page keeps its own', async () => {
  const table = createDraftsTable<{ key: string; work: string }>('unfinished')
  // Other tests leave work of other kinds.
  const stored = async () =>
    (await table.getAll()).flatMap(({ key, work }) => (key.startsWith('test:') ? work : [])).toSorted()
  // Called at once, this stores the work under a key whose lock stays held as long as the page
  // lives.
  keepForNextPage(
    'test',
    () => 'of a living page',
    () => {},
  )()
  // Nobody holds a lock for this key, so it counts as left.
  await table.put('test:gone', { key: 'test:gone', work: 'left behind' })
  await expect.poll(stored).toEqual(['left behind', 'of a living page'])
  const taken: string[] = []
  keepForNextPage(
    'test',
    () => taken.at(-1),
    (work) => taken.push(work),
  )
  await expect.poll(() => taken).toEqual(['left behind'])
  await expect.poll(() => table.get('test:gone')).toBeUndefined()
  expect(await stored()).toEqual(['left behind', 'of a living page'])
})
