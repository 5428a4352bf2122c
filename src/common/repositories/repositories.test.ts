/*
 * Checks three pieces of repository naming by example: reading a name, owner and host from a
 * remote address, choosing display names that differ, and spotting an alias that another
 * repository holds. The tables state input and expected result, and the small `repo` builder
 * supplies the repositories for the last two.
 */
import { expect, test } from 'vitest'
import { findAliasCollision, repoDisplayNames, type NamedRepository } from './display-names.ts'
import { repoNameFromRemote, type RemoteAddressRules } from './remote-name.ts'

const rules: RemoteAddressRules = {
  isAzureDevOpsHost: (host) => host === 'dev.azure.com',
  azureRemotePathSegments: (_host, segments) => segments.filter((segment) => segment !== '_git'),
}

// `repo` is the fallback when no name can be read. Credentials and the port never reach the
// result, and an unusable host is left out while name and owner stay. `toEqual` ignores undefined
// properties, so these rows can't tell a missing owner from an undefined one.
test.each([
  ['  ', { name: 'repo' }],
  ['git@h.example:a/b.git', { name: 'b', owner: 'a', host: 'h.example' }],
  ['git@H.example:team/sub/app.git', { name: 'app', owner: 'team/sub', host: 'h.example' }],
  ['ssh://git@h.example:2222/team/sub/app', { name: 'app', owner: 'team/sub', host: 'h.example' }],
  ['https://user:pw@h.example/o/r.GIT/', { name: 'r', owner: 'o', host: 'h.example' }],
  ['https://h.example', { name: 'repo', host: 'h.example' }],
  ['https://user:pw@bad host/o/r.git', { name: 'r', owner: 'o' }],
  ['https://dev.azure.com/org/project/_git/app', { name: 'app', owner: 'org/project', host: 'dev.azure.com' }],
  ['FILE:///srv/my%20app.git', { name: 'my app' }],
  ['/srv/git/app.git/', { name: 'app' }],
  ['/work/app/.git', { name: 'app' }],
  ['C:\\work\\app', { name: 'app' }],
  ['host:path/app', { name: 'app' }],
])('%s', (remote, expected) => {
  expect(repoNameFromRemote(remote, rules)).toEqual(expected)
})

/**
 * The id defaults to the path, which lets tests look names up by path. `facts` is spread last, so
 * it can override that.
 */
const repo = (path: string, facts: Partial<NamedRepository> = {}): NamedRepository => ({
  id: path,
  name: path.split('/').at(-1)!,
  path,
  aliases: [],
  ...facts,
})

// In the third row `/x/app` has no further folder to show, so the longer path has to grow to
// `y/x/app`. In the last, `one/api` is already unique and stays short while the other two
// lengthen.
test.each([
  ['different names', ['/a/x', '/a/y'], ['x', 'y']],
  ['as much of the path as tells them apart', ['/work/a/app', '/src/b/app'], ['a/app', 'b/app']],
  ['a path that ends another one', ['/x/app', '/y/x/app'], ['x/app', 'y/x/app']],
  ['each as short as it can be', ['/p/one/api', '/p/two/api', '/q/two/api'], ['one/api', 'p/two/api', 'q/two/api']],
])('%s', (_name, paths, expected) => {
  const names = repoDisplayNames(paths.map((path) => repo(path)))
  expect(paths.map((path) => names.get(path))).toEqual(expected)
})

// The custom name takes `/a/app` out of the contest, so `/b/app` needs no folder. No part of a
// path can separate the two `/c/lib` entries, which is why their ids differ here.
test('a name of the user stands by itself, and one path kept twice is shown whole', () => {
  const names = repoDisplayNames([
    repo('/a/app', { customName: ' App Main ' }),
    repo('/b/app'),
    repo('/c/lib', { id: '1' }),
    repo('/c/lib', { id: '2' }),
  ])
  expect(Object.fromEntries(names)).toEqual({ '/a/app': 'App Main', '/b/app': 'app', 1: '/c/lib', 2: '/c/lib' })
})

// Matching ignores case and outer spaces, yet the alias comes back as it was typed. `mine` is held
// by both repositories and still gives null, because `/p/web` already has it.
test.each([
  [['new', ' api '], { alias: ' api ', repoName: 'API' }],
  [['server'], { alias: 'server', repoName: 'API' }],
  [['/P/Api'], { alias: '/P/Api', repoName: 'API' }],
  [['notes'], { alias: 'notes', repoName: 'Notes' }],
  [['mine', '', 'web'], null],
])('aliases %o', (aliases, expected) => {
  const repositories = [
    repo('/p/web', { aliases: ['Mine'] }),
    repo('/p/api', { name: 'API', aliases: ['Server', 'mine'] }),
  ]
  expect(findAliasCollision(repositories, '/p/web', aliases, [{ name: 'Notes' }])).toEqual(expected)
})
