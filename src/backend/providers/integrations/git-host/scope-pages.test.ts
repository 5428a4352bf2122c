import { expect, test } from 'vitest'
import { readScopesPage } from './scope-pages.ts'

test('a scope whose cursor repeats ends the list as truncated, also when its page calls itself complete', async () => {
  const readPage = async () => {
    return { values: [1], paging: { more: true, cursor: 'same' }, metadata: { completeness: 'complete' as const } }
  }
  const readers = [{ key: 'app', scope: { providerId: 'github' as const }, readPage }]
  const first = await readScopesPage(readers, undefined)
  expect((await readScopesPage(readers, first.paging?.cursor)).paging).toMatchObject({ more: false, truncated: true })
})
