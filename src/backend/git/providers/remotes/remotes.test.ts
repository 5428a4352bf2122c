import { expect, test } from 'vitest'
import { parseAzureDevOpsPath } from './azure-devops-path.ts'
import { builtInRemoteProviders, loadCustomRemoteProviders, matchRemoteProvider } from './provider-matchers.ts'
import { classifyRemoteError } from './remote-errors.ts'
import { parseRemotes } from './remotes.ts'

const matchers = [
  ...loadCustomRemoteProviders([
    { type: 'gitlab', regex: '(' },
    { type: 'gitlab', domain: 'Git.Example' },
    { type: 'gitea', regex: '^(https://host.example/forge)/(.+)\\.git' },
  ]),
  ...builtInRemoteProviders,
]
const remoteOf = (fetch: string, push = fetch) =>
  parseRemotes(
    `o\t${fetch} (fetch) [blob:none]\no\t${push} (push)\n`,
    '/r',
    matchRemoteProvider.bind(null, matchers),
    'o',
  )[0]!

test.each([
  ['https://me:secret@github.com/a/b.git', { id: 'github', baseUrl: 'https://github.com/a/b', custom: false }],
  [
    'ssh://git@git.example:2222/group/sub/b',
    { id: 'gitlab', name: 'GitLab (git.example)', owner: 'group/sub', custom: true },
  ],
  ['https://host.example/forge/a/b.git', { id: 'gitea', domain: 'host.example/forge', path: 'a/b' }],
  [
    'git@ssh.dev.azure.com:v3/org/My%20Project/app',
    { domain: 'dev.azure.com', repoDesc: { owner: 'org', project: 'My Project', name: 'app' } },
  ],
  ['https://org.visualstudio.com/DefaultCollection/_git/app', { repoDesc: { owner: 'org', project: 'app' } }],
  ['https://a.googlesource.com/b', { name: 'Google Source', baseReviewUrl: 'https://a-review.googlesource.com' }],
])('the host of %s', (url, provider) => {
  expect(remoteOf(url).provider).toMatchObject(provider)
})

test('the host of the pushes counts, and a folder has none', () => {
  const remote = remoteOf('https://mirror.example/x', 'git@github.com:a/b.git')
  expect([remote.id, remote.url, remote.default, remote.matches('https://github.com/A/b')]).toEqual([
    'o/github.com/a/b',
    'git@github.com:a/b.git',
    true,
    true,
  ])
  for (const folder of ['C:\\repos\\a (old)', '/repos/a:b'])
    expect(remoteOf(folder)).toMatchObject({ url: folder, domain: '', provider: undefined })
})

test.each([
  ['tfs/x/col/proj/_git/app', { virtualDirectory: 'tfs/x', collection: 'col', repositoryPath: 'proj/_git/app' }],
  ['col/_GIT/app', { collection: 'col', project: 'app' }],
  ['_git/app', undefined],
  ['/col/_git/app', undefined],
  ['col/%2E%2E/_git/app', undefined],
])('the Azure DevOps path %s', (path, expected) => {
  expect({ place: parseAzureDevOpsPath(path) }).toMatchObject({ place: expected })
})

test('a status code counts only as a whole number', () => {
  expect(['returned error: 403', 'returned error: 4031', "repository 'x' not found"].map(classifyRemoteError)).toEqual([
    'authRequired',
    'other',
    'notFound',
  ])
})
