/*
 * Checks how `readScopesPage` goes on and ends when a scope repeats its cursor or fails. Fake
 * readers stand for the scopes, and the second test follows the cursors to the end with
 * `drainPages`.
 */
import { expect, test } from 'vitest'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { readScopesPage } from './scope-pages.ts'

test('a scope whose cursor repeats ends the list as truncated, also when its page calls itself complete', async () => {
  const readPage = async () => {
    return { values: [1], paging: { more: true, cursor: 'same' }, metadata: { completeness: 'complete' as const } }
  }
  const readers = [{ key: 'app', scope: { providerId: 'github' as const }, readPage }]
  const first = await readScopesPage(readers, undefined)
  // The scope answers with the cursor it was just given, so it doesn't advance.
  expect((await readScopesPage(readers, first.paging?.cursor)).paging).toMatchObject({ more: false, truncated: true })
})

test('a scope that failed is asked for the same page again while others go on, and holds up no end', async () => {
  const asked: string[] = []
  const readerOf = (key: string, lastPage: number, failures: number) => ({
    key,
    scope: { providerId: 'github' as const, repositoryId: key },
    async readPage(cursor = '1') {
      asked.push(`${key} ${cursor}`)
      if (failures-- > 0) throw new Error('away')
      const more = Number(cursor) < lastPage
      return { values: [`${key} ${cursor}`], paging: { more, cursor: more ? `${Number(cursor) + 1}` : '{}' } }
    },
  })
  const readers = [readerOf('app', 2, 0), readerOf('site', 2, 1), readerOf('gone', 1, Infinity)]
  const { values } = await drainPages((cursor) => readScopesPage(readers, cursor))
  expect(values).toEqual(['app 1', 'app 2', 'site 1', 'site 2'])
  // There are three rounds: `app 1`, then `app 2` with `site 1`, then `site 2`. `gone` is asked in
  // each, but cannot start a fourth.
  expect(asked.filter((each) => each.startsWith('gone'))).toEqual(['gone 1', 'gone 1', 'gone 1'])
})
