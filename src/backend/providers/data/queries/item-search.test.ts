import { expect, test } from 'vitest'
import { adasToken, startGitHub } from '#backend/providers/clients/github/testing/test-github.ts'
import { createItemSearch } from './item-search.ts'

test.each([false, true])('a query finds what lies in any of its repositories (newer search: %s)', async (isNewer) => {
  await using world = await startGitHub()
  const { github, hosts } = world
  github.narrowsByScope = isNewer
  for (const path of ['acme/app', 'acme/web', 'ada/notes', 'other/app']) github.addIssue(path)
  const search = createItemSearch({
    hostClocks: { toHostTime: (_address, at) => at },
    fetch: hosts.http.fetch,
    resolveToken: async () => ({ authorization: `Bearer ${adasToken}`, readKey: '' }),
    jiraApiBase: async () => undefined,
  })
  const find = async (query: string) => (await search({ provider: 'github', query })).items.map(({ ref }) => ref)
  expect(await find('is:issue repo:acme/app is:open user:"ada" org:acme')).toEqual([
    'ada/notes#1',
    'acme/web#1',
    'acme/app#1',
  ])
  expect(await find('is:issue is:closed repo:acme/app repo:acme/web')).toEqual([])
})
