/*
 * Feeds web, SSH and scp-like addresses through the address helpers and compares what comes out
 * with literal results. Most tests are tables whose rows each isolate one ambiguity: which
 * installation serves a remote, which item a link points at, or which spellings count as the same
 * issue. The later tests check the identity keys built from those readings, where a changed string
 * would no longer equal one stored earlier. The tests share only constants, so they can run in any
 * order.
 */
import { expect, test } from 'vitest'
import { installationBaseUrlForItem } from './item-installation.ts'
import { parseInstallationItemUrl } from './item-urls.ts'
import {
  issueAddressScope,
  issueIdentity,
  issueLinkKeys,
  linkUrlKey,
  parseItemLink,
  pullRequestIdentityKey,
  pullRequestLinkKeys,
} from './link-keys.ts'
import { matchRemoteUrlToConnections, repositoryWebUrlFromRemote } from './match-remote.ts'
import { canonicalTrackerIssueUrl } from './tracker-urls.ts'

/**
 * `root` and `tools` share a host and differ only by path, while `plain` differs from `root` only
 * by scheme, so a row that mixes them tests just that one distinction.
 */
const [root, tools, plain] = ['https://h.test', 'https://h.test/tools', 'http://h.test']

const projectId = '11111111-2222-3333-4444-555555555555'

// `3d-team` isn't all digits, so it is a path, while `2222` in `h.test:2222/team/app.git` is a
// port and rules out the base without one. An SSH remote gets no match when `root` and `tools`
// both lie on its host, but two spellings of `root` are one installation. `/toolshed` must not
// count as lying under `/tools`. A remote without a path keeps every base on its host, and text
// before an `@` is user information, so that row's host is `evil.test`.
test.each([
  { remote: 'git@h.test:3d-team/app.git', bases: [root], found: [root] },
  { remote: 'ssh://git@h.test:2222/team/app.git', bases: [root, `${root}/`], found: [root, `${root}/`] },
  { remote: 'git@h.test:team/app.git', bases: [root, tools], found: [] },
  { remote: 'h.test:2222/team/app.git', bases: [root, `${root}:2222`], found: [`${root}:2222`] },
  { remote: 'https://h.test/tools/team/app.git', bases: [root, tools], found: [tools] },
  { remote: 'https://h.test/toolshed/app.git', bases: [root, tools], found: [root] },
  { remote: 'https://h.test', bases: [tools, `${root}/other`], found: [tools, `${root}/other`] },
  { remote: 'http://h.test/team/app.git', bases: [root], found: [root] },
  { remote: 'http://h.test/team/app.git', bases: [root, plain], found: [plain] },
  { remote: 'https://h.test/team/app.git', bases: [plain], found: [] },
  { remote: 'https://h.test@evil.test/app.git', bases: [root], found: [] },
  { remote: 'file://h.test/app.git', bases: [root], found: [] },
])('$remote among $bases is served by $found', ({ remote, bases, found }) => {
  const matches = matchRemoteUrlToConnections(
    bases.map((baseUrl) => ({ baseUrl })),
    remote,
    'gitlabSelfHosted',
  )
  // The comparison includes the order, so matches have to come back in the order of `bases`.
  expect(matches.map(({ baseUrl }) => baseUrl)).toEqual(found)
})

// The password in the first row contains an `@` itself, so everything up to the last `@` before
// the path has to go. The Bitbucket row loses its SSH port and gains `scm/` after the context
// path. In the Azure row the remote already begins with the collection `main`, so only `tfs` is
// put before it, and the remote's own spelling stays.
test.each([
  ['https://ada:p@ss@h.test/a/b.git', 'gitlabSelfHosted', root, 'https://h.test/a/b.git'],
  ['ssh://git@H.test:7999/KEY/app.git', 'bitbucketServer', tools, 'https://h.test/tools/scm/KEY/app.git'],
  ['git@h.test:main/web/_git/app', 'azureDevopsServer', `${root}/tfs/Main`, 'https://h.test/tfs/main/web/_git/app'],
  ['git@other.test:a/b.git', 'gitlabSelfHosted', root, undefined],
])('the web address of %s', (remote, provider, base, expected) => {
  expect(repositoryWebUrlFromRemote(remote, provider, base)).toBe(expected)
})

// `toMatchObject` compares only the fields a row names, so each row lists just what is peculiar to
// it. An item open in a panel wins over the page beneath: `issue=acme%7Cweb%7C2` gives issue 2 of
// `web`, although the path says issue 1 of `app`. In the `show` row, `lab` precedes the recorded
// `a/app` and so becomes part of the owner. An Azure address without a project uses the
// repository's name for both. Links to no known item get the kind `url`.
test.each<[string, string | undefined, object]>([
  [
    'https://github.com/acme/app/pull/3/files',
    undefined,
    { kind: 'pr', provider: 'github', owner: 'acme', repo: 'app', identifier: '3' },
  ],
  ['https://bitbucket.org/acme/app/issues/4/a-title', undefined, { kind: 'issue', identifier: '4' }],
  [
    'https://h.test/a/b/app/-/work_items/5',
    'gitlabSelfHosted',
    { kind: 'issue', owner: 'a/b', repo: 'app', host: 'h.test' },
  ],
  ['https://gitlab.com/groups/a/-/work_items/5', undefined, { kind: 'url' }],
  ['https://gitlab.com/a/app/-/issues/incident/5/timeline', undefined, { kind: 'issue', repo: 'app', identifier: '5' }],
  [
    `https://h.test/lab/a/app/-/issues?show=${btoa('{"iid":"6","full_path":"a/app","id":7}')}`,
    'gitlabSelfHosted',
    { kind: 'issue', owner: 'lab/a', repo: 'app', identifier: '6' },
  ],
  [
    'https://github.com/orgs/acme/projects/4/views/1?pane=issue&itemId=9&issue=acme%7Capp%7C12',
    undefined,
    { kind: 'issue', owner: 'acme', repo: 'app', identifier: '12' },
  ],
  ['https://github.com/acme/app/issues/1?issue=acme%7Cweb%7C2', undefined, { repo: 'web', identifier: '2' }],
  ['https://acme.visualstudio.com/Web/_workitems/edit/6', undefined, { kind: 'issue', owner: 'acme', project: 'Web' }],
  [
    'https://dev.azure.com/acme/_git/app/pullRequest/7',
    undefined,
    { kind: 'pr', owner: 'acme', project: 'app', repo: 'app' },
  ],
  [
    'https://h.test/bb/users/ada/repos/app/pull-requests/8/diff?x',
    'bitbucketServer',
    { owner: '~ada', baseUrl: `${root}/bb`, canonicalUrl: `${root}/bb/users/ada/repos/app/pull-requests/8` },
  ],
  [
    'https://h.test/tfs/Main/My%20Web/_git/app/pullrequest/9',
    'azureDevopsServer',
    { owner: 'Main', project: 'My Web', baseUrl: `${root}/tfs` },
  ],
  [
    `https://h.test/tfs/Main/${projectId}/_workitems/edit/1`,
    'azureDevopsServer',
    { kind: 'issue', project: projectId, repo: undefined },
  ],
  ['https://h.test/tfs/Main/_git/app', 'azureDevopsServer', { kind: 'url', owner: 'Main', project: 'app' }],
  ['https://github.com/acme/a%2Fb/issues/1', undefined, { kind: 'url' }],
])('%s points at its item', (link, provider, expected) => expect(parseItemLink(link, provider)).toMatchObject(expected))

// The base may end before the collection or include it, and both have to give the same owner. With
// a bare host as base, the first segment of the link is the collection, hence `tfs`.
test.each([
  { baseUrl: `${root}/devops/Main`, link: `${root}/devops/Main/_git/app`, owner: 'Main' },
  { baseUrl: `${root}/tfs`, link: `${root}/tfs/Main/_git/app`, owner: 'Main' },
  { baseUrl: `${root}/devops`, link: `${root}/devops/Main/Web/_git/app`, owner: 'Main' },
  { baseUrl: `${root}/devops/Main`, link: `${root}/devops/Main/Web/_git/app`, owner: 'Main' },
  { baseUrl: root, link: `${root}/tfs/Web/_git/app`, owner: 'tfs' },
])('the collection of $link at $baseUrl', ({ baseUrl, link, owner }) =>
  expect(parseInstallationItemUrl(link, 'azureDevopsServer', baseUrl)?.owner).toBe(owner),
)

// Jira Cloud drops its `/jira` prefix, but on a Jira server `/jira` is the context path and stays.
// A key is put in upper case, so `ab-2` becomes `AB-2`; Trello's `aB3` keeps its case. `browse/AB`
// and a queue ending in `12` hold no issue key, which leaves the path incomplete and gives null.
test.each([
  [
    'jira',
    'https://a.atlassian.net/jira/software/c/projects/AB/boards/1?selectedIssue=ab-2',
    'https://a.atlassian.net/browse/AB-2',
  ],
  ['jira', 'https://a.atlassian.net/issues/?selectedIssue=AB-2', 'https://a.atlassian.net/browse/AB-2'],
  ['jira', 'https://a.atlassian.net/issues/AB-2?filter=-1', 'https://a.atlassian.net/browse/AB-2'],
  ['jira', 'https://a.atlassian.net/browse/AB', null],
  [
    'jira',
    'https://a.atlassian.net/jira/servicedesk/projects/HELP/queues/custom/12/HELP-3',
    'https://a.atlassian.net/browse/HELP-3',
  ],
  ['jira', 'https://a.atlassian.net/servicedesk/customer/portal/2/HELP-3', 'https://a.atlassian.net/browse/HELP-3'],
  ['jira', 'https://a.atlassian.net/jira/servicedesk/projects/HELP/queues/custom/12', null],
  ['jiraServer', 'https://h.test/jira/projects/HELP/queues/issue/HELP-3', 'https://h.test/jira/browse/HELP-3'],
  ['jiraServer', 'https://h.test/jira/projects/AB/issues/AB-2?filter=all', 'https://h.test/jira/browse/AB-2'],
  ['jiraServer', 'https://h.test/jira/secure/RapidBoard.jspa?selectedIssue=AB-2', 'https://h.test/jira/browse/AB-2'],
  ['linear', 'https://linear.app/Acme/issue/ab-2/a-title', 'https://linear.app/acme/issue/AB-2'],
  ['trello', 'https://trello.com/c/aB3/1-title', 'https://trello.com/c/aB3'],
  ['github', 'https://github.com/browse/AB-2', null],
])('the issue of %s at %s', (provider, link, expected) =>
  expect(canonicalTrackerIssueUrl(provider, link)).toBe(expected),
)

// Each row holds a link, another spelling of the same issue, and a near miss. The Azure rows show
// that the project is not part of a work item's identity, but the organization or collection is.
test.each([
  [
    'github',
    'https://github.com/acme/app/issues/1',
    'http://www.github.com/Acme/App/issues/1/#comment',
    'https://github.com/acme/web/issues/1',
  ],
  [
    'gitlabSelfHosted',
    `${root}/a/app/-/issues/1`,
    `${root}/a/app/-/work_items/1`,
    'https://other.test/a/app/-/issues/1',
  ],
  [
    'azure',
    'https://dev.azure.com/acme/Web/_workitems/edit/1',
    'https://acme.visualstudio.com/_workitems/edit/1',
    'https://dev.azure.com/b/_workitems/edit/1',
  ],
  [
    'azureDevopsServer',
    `${root}/tfs/Main/A/_workitems/edit/1`,
    `${root}/TFS/main/B/_workitems/edit/1`,
    `${root}/tfs/Other/A/_workitems/edit/1`,
  ],
  ['jiraServer', `${root}/jira/browse/AB-1`, `${root}/jira/browse/ab-1?focus`, `${root}/browse/AB-1`],
  [
    'linear',
    'https://linear.app/acme/issue/AB-1/old',
    'https://linear.app/acme/issue/AB-1/new',
    'https://linear.app/other/issue/AB-1',
  ],
  ['trello', 'https://trello.com/c/aB/1-old', 'https://trello.com/c/aB', 'https://trello.com/c/ab'],
])('two spellings of an issue of %s share their keys, with or without the provider', (provider, link, same, other) => {
  // `linkUrlKey` gets no provider and has to reach the same verdict from the address alone. The
  // list of `issueLinkKeys` is joined so that it compares as one string.
  for (const keyOf of [
    (url: string) => issueIdentity(url, provider),
    (url: string) => linkUrlKey(url, 'issue'),
    (url: string) => issueLinkKeys(provider, url).keys.join(),
  ]) {
    // The near miss matters as much as the match: a function that returned one constant key would
    // pass the first comparison.
    expect([keyOf(same) === keyOf(link), keyOf(other) === keyOf(link)]).toEqual([true, false])
  }
  // The fallback makes the test fail when both calls return undefined, which would otherwise count
  // as equal.
  expect(issueIdentity(link)).toBe(issueIdentity(link, provider) ?? 'none')
})

test('a moved tracker issue stays in its scope, and a pull request has the keys that snapshots store', () => {
  // The two issues have different project keys, yet share a scope made of the host alone.
  const scopes = ['AB-1', 'CD-9'].map((key) => issueAddressScope('jira', `https://a.atlassian.net/browse/${key}`))
  expect(scopes).toEqual(['a.atlassian.net', 'a.atlassian.net'])
  expect(pullRequestLinkKeys('github', 'https://github.com/Acme/App/pull/3')).toContain('github#acme/app#3')
  expect(pullRequestLinkKeys('github', undefined, 3, { owner: 'Acme', repo: 'App' })).toEqual(['github#acme/app#3'])
  // Without a host, its place before the slash stays empty rather than being left out.
  expect(pullRequestIdentityKey('github', { id: '3', repoOwner: 'a', repoName: 'b' })).toBe(
    'github:repository:/a/b:pull-request:3',
  )
  // The repository's id takes the place of owner and name, with its surrounding space removed.
  expect(pullRequestIdentityKey('gitlab', { id: '3', repositoryId: ' 7', repoHost: 'h' })).toBe(
    'gitlab:repository:h/7:pull-request:3',
  )
})

// When two bases fit, the deeper one wins. Without a fitting connection the base comes from the
// link itself, and a public service has none.
test.each([
  { provider: 'gitlabSelfHosted', url: `${tools}/a/b/-/issues/1`, bases: [root, tools], key: tools },
  { provider: 'githubEnterprise', url: `${root}/a/b/pull/1`, bases: [], key: root },
  { provider: 'jiraServer', url: `${root}/jira/browse/AB-1`, bases: [root], key: `${root}/jira` },
  { provider: 'github', url: 'https://github.com/a/b/pull/1', bases: [], key: undefined },
])('the installation of $url is $key', ({ provider, url, bases, key }) => {
  expect(
    installationBaseUrlForItem(
      provider,
      { url },
      bases.map((baseUrl) => ({ baseUrl })),
    ),
  ).toBe(key)
})
