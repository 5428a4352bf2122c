/*
 * Checks the item search against a GitHub test host that is started anew for each case. The first
 * test covers scoping, order and duplicates in the found items; the second covers the answer about
 * who changed an item. Both build the search with searchOf, whose clock leaves times unchanged.
 */
import { expect, test } from 'vitest'
import { adasToken, startGitHub } from '#backend/providers/clients/github/testing/test-github.ts'
import type { TestHosts } from '#test/kit/hosts/hosts.ts'
import { createItemSearch } from './item-search.ts'

const searchOf = ({ http }: TestHosts) =>
  createItemSearch({
    hostClocks: { toHostTime: (_address, at) => at },
    fetch: http.fetch,
    resolveToken: async () => ({ authorization: `Bearer ${adasToken}`, readKey: '' }),
    jiraApiBase: async () => undefined,
  })

test.each([false, true])('a query finds what lies in any of its repositories (newer search: %s)', async (isNewer) => {
  await using world = await startGitHub()
  const { github, hosts } = world
  github.narrowsByScope = isNewer
  for (const path of ['acme/app', 'acme/web', 'ada/notes', 'other/app']) github.addIssue(path)
  const search = searchOf(hosts)
  const find = async (query: string) => (await search({ provider: 'github', query })).items.map(({ ref }) => ref)
  // The issues were added in the order app, web, notes, other, so the newest comes first here.
  // `acme/app` is named by `repo:` and again through `org:acme` but may appear once, and
  // `other/app` must stay out.
  expect(await find('is:issue repo:acme/app is:open user:"ada" org:acme')).toEqual([
    'ada/notes#1',
    'acme/web#1',
    'acme/app#1',
  ])
  expect(await find('is:issue is:closed repo:acme/app repo:acme/web')).toEqual([])
})

test.each([
  { kind: 'an issue', add: 'addIssue' },
  { kind: 'a pull request', add: 'addPullRequest' },
] as const)('who has changed $kind is told, unless GitHub keeps something back', async ({ add }) => {
  await using world = await startGitHub()
  const { github, hosts } = world
  const item = github[add]('acme/app')
  const whoChanged = async () => {
    const { items } = await searchOf(hosts)({ provider: 'github', query: 'repo:acme/app' })
    return items[0]?.findChangeAuthor('2020-01-01T00:00:00Z')
  }
  github.addComment(item, { author: 'ada' })
  expect(await whoChanged()).toBe('me')
  const end = hosts.intercept('automationChanges', async (_, usual) => {
    const { json } = (await usual()) as { json: { data: { node: { timelineItems: { nodes: unknown[] } } } } }
    // The null stands for an entry that GitHub withholds, and the error's path names its index.
    // The entries that can be read still name only `me`, so the answer must become `unknown`
    // instead.
    json.data.node.timelineItems.nodes.push(null)
    const errors = [{ type: 'FORBIDDEN', message: 'No', path: ['node', 'timelineItems', 'nodes', 1] }]
    return { json: { ...json, errors } }
  })
  expect(await whoChanged()).toBe('unknown')
  end()
  github.addComment(item, { author: 'grace' })
  expect(await whoChanged()).toBe('others')
})
