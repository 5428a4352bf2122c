/*
 * Checks the web addresses built for a repository's comparison, commit and pull request pages on
 * several git hosts. The first two tables turn remotes into a hosted repository through the same
 * installed connections; the last builds comparison pages from a hand-made one.
 */
import { expect, test } from 'vitest'
import { commitPageUrl, comparePageUrl, findHostedRepository, pullRequestPageUrl } from './host-pages.ts'

/**
 * The Bitbucket connection has a context path, `/bb`, which must show up in its web addresses; the
 * GitLab one has none.
 */
const installed = [
  { id: 'bitbucketServer' as const, connections: [{ domain: 'https://git.example.com/bb' }] },
  { id: 'gitlabSelfHosted' as const, connections: [{ domain: 'https://lab.example.com' }] },
]

test.each([
  {
    url: 'git@github.com:ada/engine.git',
    host: 'github.com',
    pages: ['compare/main...fix/a%23b', 'commit/abc', 'pull/7'].map((page) => `https://github.com/ada/engine/${page}`),
  },
  {
    url: 'https://lab.example.com/ada/engine.git',
    host: 'lab.example.com',
    pages: ['compare/main...fix/a%23b', 'commit/abc', 'merge_requests/7'].map(
      (page) => `https://lab.example.com/ada/engine/-/${page}`,
    ),
  },
  {
    url: 'https://git.example.com/bb/scm/ada/engine.git',
    host: 'git.example.com',
    pages: [
      'compare/commits?sourceBranch=refs%2Fheads%2Ffix%2Fa%23b&targetBranch=refs%2Fheads%2Fmain',
      'commits/abc',
      'pull-requests/7',
    ].map((page) => `https://git.example.com/bb/projects/ada/repos/engine/${page}`),
  },
])('the pages of $url', ({ url, host, pages }) => {
  // The local path has no host and so gives no provider, which leaves `origin` as the one remote
  // that can match.
  const remotes = [
    { name: 'backup', url: '/srv/engine.git' },
    { name: 'origin', url, host, owner: 'ada', repoName: 'engine' },
  ]
  const hosted = findHostedRepository(remotes, installed)!
  expect([
    comparePageUrl(hosted, 'main', 'fix/a#b'),
    commitPageUrl(hosted, 'abc'),
    pullRequestPageUrl(hosted, 7),
  ]).toEqual(pages)
})

test.each([
  // The web has another port, and a path above its projects.
  [
    'ssh://git@git.example.com:7999/ada/engine.git',
    'git.example.com',
    'https://git.example.com/bb/projects/ada/repos/engine',
  ],
  ['ssh://git@ssh.github.com:443/ada/engine.git', 'ssh.github.com', 'https://github.com/ada/engine'],
  ['git@ssh.dev.azure.com:v3/ada/My%20Web/engine', 'dev.azure.com', 'https://dev.azure.com/ada/My%20Web/_git/engine'],
  ['https://ada.visualstudio.com/Web/_git/engine', 'ada.visualstudio.com', 'https://dev.azure.com/ada/Web/_git/engine'],
])('the web page of %s', (url, host, webUrl) => {
  // Owner and name are the same for each case, so the project in the Azure results, `My%20Web` and
  // `Web`, can come only from the address.
  const remote = { name: 'origin', url, host, owner: 'ada', repoName: 'engine' }
  expect(findHostedRepository([remote], installed)?.webUrl).toBe(webUrl)
})

test.each([
  ['azure', 'https://dev.azure.com/ada/_git/engine', 'branchCompare?baseVersion=GC<sha>&targetVersion=GBmain'],
  [
    'bitbucketServer',
    'https://git.example.com/x',
    'compare/commits?sourceBranch=refs%2Fheads%2Fmain&targetBranch=<sha>',
  ],
] as const)('%s shows what is new since a commit', (providerId, webUrl, path) => {
  // Forty hex digits count as a full commit id, so this side gets `GC` or stays bare, while `main`
  // gets `GB` or `refs/heads/`.
  const sha = 'ab'.repeat(20)
  expect(comparePageUrl({ providerId, webUrl }, sha, 'main')).toBe(`${webUrl}/${path.replace('<sha>', sha)}`)
})
