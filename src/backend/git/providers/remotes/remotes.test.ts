import { execFileSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { withEnvironment } from '#test/kit/environment.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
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

test('a remote is on the host to which its name in the SSH configuration leads', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  // OpenSSH reads the configuration of the account, and none of a test.
  using folder = temporaryFolder({ config: 'Host github.com-work\n  HostName github.com\n' })
  const ssh = execFileSync('sh', ['-c', 'command -v ssh']).toString().trim()
  writeFiles(folder.path, { ssh: `#!/bin/sh\nexec ${ssh} -F '${folder.path}/config' "$@"\n` })
  chmodSync(join(folder.path, 'ssh'), 0o755)
  using _path = withEnvironment({ PATH: `${folder.path}:${process.env.PATH}` })
  await repository.git('remote', 'add', 'one', 'git@github.com-work:acme/shop.git')
  await repository.git('remote', 'add', 'two', 'git@git.example:acme/shop.git')
  const remotes = await (await kit.library.open(repository.path)).remotes.getRemotes()
  expect(remotes.map(({ domain, url }) => [domain, url])).toEqual([
    ['github.com', 'git@github.com-work:acme/shop.git'],
    ['git.example', 'git@git.example:acme/shop.git'],
  ])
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
