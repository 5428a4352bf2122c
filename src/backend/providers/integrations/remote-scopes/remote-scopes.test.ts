/*
 * Checks how remotes turn into issue scopes and how pull requests are matched to a branch, also
 * after a repository was renamed. Addresses are parsed into remotes by a small helper and then
 * resolved against a fixed list of connected servers. The tables run whole lists of remotes or
 * pull requests through the code, because order, duplicates and ambiguity depend on the list and
 * not on one entry. No host is contacted.
 */
import { expect, test } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { remoteRenameKey, type RenameVerdict } from '#common/providers/remotes/link-matching.ts'
import { repoNameFromRemote } from '#common/repositories/remote-name.ts'
import { matchPullRequestsByBranch, renamedRepoNameForRemote } from './branch-matching.ts'
import { issueScopeForRemote, issueScopesForRemotes, matchRemotesToIntegrations } from './issue-scopes.ts'

/**
 * Both Azure DevOps hooks are stubbed to recognize nothing, so the parser knows no servers.
 * Knowledge of them comes from the `providers` that a test passes on.
 */
function remote(url: string) {
  const { name, ...rest } = repoNameFromRemote(url, {
    isAzureDevOpsHost: () => false,
    azureRemotePathSegments: () => [],
  })
  return { url, repoName: name, ...rest }
}

/**
 * The connections have no `status`, so they don't count as pending. Several base addresses make
 * several connections of one provider.
 */
const provider = (id: ProviderId, ...baseUrls: string[]) => ({
  id,
  connected: true,
  connections: baseUrls.map((baseUrl) => ({ baseUrl, domain: new URL(baseUrl).host })),
})

/**
 * Three of the servers live under a context path, which must not end up in the owner. The
 * Enterprise server has none.
 */
const providers = [
  provider('azureDevopsServer', 'https://tfs.example.com/tfs'),
  provider('bitbucketServer', 'https://git.example.com/bitbucket'),
  provider('gitlabSelfHosted', 'https://lab.example.com/gitlab'),
  provider('githubEnterprise', 'https://ghe.example.com'),
]

test.each([
  {
    name: 'HTTPS and SSH of one repository are one scope, but another spelling is another',
    urls: ['https://github.com/acme/app.git', 'git@github.com:acme/app.git', 'git@github.com:Acme/app.git'],
    scopes: [
      { providerId: 'github', org: 'acme', repo: 'app' },
      { providerId: 'github', org: 'Acme', repo: 'app' },
    ],
  },
  {
    name: 'all spellings of an Azure project are one scope',
    urls: [
      'https://acme@dev.azure.com/acme/My%20Web/_git/app',
      'git@ssh.dev.azure.com:v3/ACME/my%20web/other',
      'https://acme.visualstudio.com/DefaultCollection/_git/My%20Web',
    ],
    scopes: [{ providerId: 'azure', org: 'acme', project: 'My Web' }],
  },
  {
    name: 'an Azure address of no known form, an unknown host and an Enterprise host give none',
    urls: [
      'git@dev.azure.com:v3/acme/Web/app',
      'https://dev.azure.com/acme/app',
      'https://else.example.com/a/b',
      'https://ghe.example.com/acme/app',
    ],
    scopes: [],
  },
  {
    name: "a second repository of a server's project comes last",
    urls: [
      'https://me@tfs.example.com/tfs/Team/Web/_git/a',
      'ssh://tfs.example.com:22/Team/Web/_git/b',
      'git@gitlab.com:x/y/z.git',
    ],
    scopes: [
      {
        providerId: 'azureDevopsServer',
        org: 'Team',
        project: 'Web',
        repo: 'a',
        host: 'https://tfs.example.com/tfs/Team/Web/_git/a',
      },
      { providerId: 'gitlab', org: 'x/y', repo: 'z' },
      {
        providerId: 'azureDevopsServer',
        org: 'Team',
        project: 'Web',
        repo: 'b',
        host: 'https://tfs.example.com/tfs/Team/Web/_git/b',
      },
    ],
  },
])('$name', ({ urls, scopes }) => {
  // The comparison covers the order too, which is what the case with the deferred repository is
  // about.
  expect(issueScopesForRemotes(urls.map(remote), [], undefined, providers)).toEqual(scopes)
})

test("a server's context path is no part of the owner", () => {
  // Clearing `baseUrl` makes `issueScopeForRemote` resolve the host by itself, rather than take
  // the remote as resolved.
  const scopeOf = (url: string) => issueScopeForRemote({ ...remote(url), baseUrl: undefined }, [], undefined, providers)
  expect(scopeOf('https://git.example.com/bitbucket/scm/acme/app.git')).toMatchObject({
    org: 'acme',
    host: 'https://git.example.com/bitbucket',
  })
  expect(scopeOf('https://lab.example.com/gitlab/x/y/z.git')).toMatchObject({ org: 'x/y', repo: 'z' })
  // The host is known, but the path is not under `/bitbucket`, so the address belongs to no
  // connected installation.
  expect(scopeOf('https://git.example.com/elsewhere/scm/acme/app.git')).toBeUndefined()
})

test('an Enterprise scope needs one working connection for its host', () => {
  // The github.com remote does give a scope, which the filter by provider id has to remove.
  const remotes = ['git@ghe.example.com:acme/app.git', 'https://github.com/acme/app'].map(remote)
  const match = (enterprise: (typeof providers)[number]) =>
    matchRemotesToIntegrations(remotes, [], undefined, [enterprise], ['githubEnterprise'])
  const connected = provider('githubEnterprise', 'https://ghe.example.com')
  expect(match(connected)).toEqual([
    { providerId: 'githubEnterprise', org: 'acme', repo: 'app', host: 'https://ghe.example.com' },
  ])
  expect(
    match({ ...connected, connections: connected.connections.map((each) => ({ ...each, status: 'pending' })) }),
  ).toEqual([])
  // The Enterprise remote is an SSH address, so only host names are compared. Both ports fit, and
  // two candidates give no scope.
  expect(match(provider('githubEnterprise', 'https://ghe.example.com', 'https://ghe.example.com:8443'))).toEqual([])
})

const origin = remote('git@github.com:acme/old.git')
/**
 * The branch is `Fix` here while the tests ask for `fix`, so each match also shows that case is
 * ignored.
 */
const known = (path: string) => {
  const [repoOwner, repoName] = path.split('/')
  return {
    providerId: 'github' as const,
    pullRequest: { url: `https://github.com/${path}/pull/1`, repoOwner, repoName, headBranch: 'Fix' },
  }
}

// The remote is `acme/old` in every row. An exact match wins even when `acme/new` has the branch
// too. Two pull requests in `acme/new` are one identity, so both are rescued, and `other/x` has
// another owner and doesn't count. `acme/new` beside `acme/newer` is ambiguous until a verdict
// names one of them, and `keep-literal` rules out any other name.
test.each([
  { paths: ['acme/old', 'acme/new'], matched: 1, diagnostic: { kind: 'exact' } },
  {
    paths: ['acme/new', 'acme/new', 'other/x'],
    matched: 2,
    renamed: 'new',
    diagnostic: { kind: 'rename-rescued', canonicalRepo: 'new' },
  },
  { paths: ['acme/new', 'acme/newer'], matched: 0, diagnostic: { kind: 'rename-ambiguous', identities: 2 } },
  {
    paths: ['acme/new', 'acme/newer'],
    verdict: { canonical: 'newer' },
    matched: 1,
    renamed: 'newer',
    diagnostic: { kind: 'rename-rescued' },
  },
  { paths: ['acme/new'], verdict: 'keep-literal', matched: 0, diagnostic: { kind: 'none' } },
])(
  'pull requests in $paths match the branch as $diagnostic.kind',
  ({ paths, verdict, matched, renamed, diagnostic }) => {
    // A row without a verdict gets an empty map, so the name can come from the pull requests
    // alone.
    const renames = new Map(verdict ? [[remoteRenameKey(origin), { verdict: verdict as RenameVerdict }]] : [])
    const answer = matchPullRequestsByBranch(paths.map(known), 'fix', [origin], renames)
    expect(answer.diagnostic).toMatchObject(diagnostic)
    expect(answer.matches).toHaveLength(matched)
    // Rows without `renamed` expect undefined here, which means that the name in the remote
    // stands.
    expect(renamedRepoNameForRemote(origin, paths.map(known), renames)).toBe(renamed)
  },
)

test("a server's remote without a project matches the pull requests of the project named like it", () => {
  const pullRequest = {
    url: 'https://tfs.example.com/tfs/Team/Web/_git/Web/pullrequest/1',
    repoOwner: 'Team/Web',
    repoName: 'Web',
    headBranch: 'fix',
  }
  // Both addresses leave out the project, which is then `Web`, like the repository. The first fits
  // owner `Team/Web`. In the second `Team` comes after `Other`, so it is another place and must
  // not match.
  const match = (url: string) =>
    matchPullRequestsByBranch([{ providerId: 'azureDevopsServer', pullRequest }], 'fix', [remote(url)]).diagnostic.kind
  expect(match('https://tfs.example.com/tfs/Team/_git/Web')).toBe('exact')
  expect(match('https://tfs.example.com/tfs/Other/Team/_git/Web')).toBe('none')
})
