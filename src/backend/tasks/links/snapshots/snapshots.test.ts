import { expect, test } from 'vitest'
import { classifyLink } from '#common/providers/addresses/classify-link.ts'
import { parseGitHubIssueUrl } from '#common/providers/addresses/github-issue-url.ts'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { parseCodeChangePublished } from './code-change-notice.ts'
import { toIssueSnapshot } from './item-snapshots.ts'
import { createPublishedPrCapture } from './published-pull-requests.ts'

test.each([
  ['github', 'https://github.com/Owner/Repo/pull/12/', 'owner/repo', true],
  ['github', 'https://evil.test/owner/repo/pull/12', 'owner/repo', false],
  ['github', 'https://github.com/owner/repo/pull/13', 'owner/repo', false],
  ['githubEnterprise', 'https://git.test/owner/repo/pull/12', 'owner/repo', true],
  ['gitlab', 'https://gitlab.com/a/b/repo/-/merge_requests/12', 'a/b/repo', true],
  ['bitbucket', 'https://bitbucket.org/owner/repo/pull-requests/12', 'owner/repo', true],
  ['azure', 'https://dev.azure.com/org/My%20Project/_git/repo/pullrequest/12', 'org/My Project/repo', true],
  ['bitbucketServer', 'https://git.test/bb/projects/KEY/repos/repo/pull-requests/12', 'scm/key/repo', true],
  ['bitbucketServer', 'https://git.test/projects/KEY/repos/repo/pull-requests/12/diff', 'key/repo', false],
  ['azureDevopsServer', 'https://git.test/tfs/Org/Team/_git/repo/pullrequest/12', 'org/team/_git/repo', true],
  ['jira', 'https://a.atlassian.net/owner/repo/pull/12', 'owner/repo', false],
])('a notice of %s at %s for %s is taken: %s', (provider, url, repo, isTaken) => {
  const notice = { provider, url, repo, identifier: '12' }
  const line = `[log] Unexpected case: ${JSON.stringify({ type: 'system', subtype: 'code_change_published', ...notice })}`
  expect(parseCodeChangePublished(line)).toEqual(isTaken ? notice : undefined)
})

test('a pull request that the task holds under another spelling of its address is not linked twice', async () => {
  using stored = openTestDatabase()
  stored.addTasks('t')
  const { database: db } = stored
  const { logger } = createRecordingLogger()
  const capture = createPublishedPrCapture({
    db,
    events: new BackendEventEmitter(),
    logger,
    provider: { listProviders: async () => [] },
    git: {
      listRemotes: async () => [
        { name: 'origin', url: 'https://github.com/o/r.git', host: 'github.com', owner: 'o', repoName: 'r' },
      ],
    },
    onAttached: async () => {},
  })
  const publish = (number: number) =>
    capture(
      { id: 's', taskId: 't', repoId: 'r', worktreePath: '/r' },
      { provider: 'github', url: `https://github.com/o/r/pull/${number}`, repo: 'o/r', identifier: `${number}` },
    )
  db.attachTaskLink('t', { url: 'https://github.com/O/r/pull/1/files', kind: 'pr', provider: 'github' })
  await publish(1)
  await publish(2)
  expect(db.listTaskLinks('t').map(({ link }) => link.url)).toEqual([
    'https://github.com/O/r/pull/1/files',
    'https://github.com/o/r/pull/2',
  ])
})

test.each([
  ['https://github.com/o/r/issues/7#top', undefined, { owner: 'o', repo: 'r', number: 7 }],
  ['https://me:secret@github.com/o/r/issues/7', undefined, undefined],
  ['https://github.com/o/r/pull/7', undefined, undefined],
  ['https://git.test/o/r/issues/7', 'git.test', { owner: 'o', repo: 'r', number: 7, domain: 'https://git.test' }],
  ['https://git.test:8443/o/r/issues/7', 'git.test', undefined],
])('%s on %s is the issue %j', (url, domain, issue) => expect(parseGitHubIssueUrl(url, domain)).toEqual(issue))

test.each([
  ['https://linear.app/acme/issue/WEB-7/a-title', { provider: 'linear', kind: 'issue', identifier: 'WEB-7' }],
  ['https://git.test/a/b/-/merge_requests/3', { provider: 'gitlabSelfHosted', kind: 'pr', identifier: '3' }],
  ['https://other.test/a/b/pull/3', { kind: 'url' }],
])('%s is %j', (url, link) => {
  expect(classifyLink({ url }, [{ id: 'gitlabSelfHosted', connections: [{ domain: 'git.test' }] }])).toEqual(link)
})

test('an issue that answers from another address has moved, and one that does not has not', () => {
  const issue = { url: 'new', identifier: 'NEW-1', title: 'Title' } as ProviderIssue
  const movedTo = { url: 'new', identifier: 'NEW-1' }
  expect(toIssueSnapshot({ ...issue, redirectedFrom: 'OLD-1' })).toMatchObject({ identifier: null, movedTo })
  expect(toIssueSnapshot(issue)).toMatchObject({ identifier: 'NEW-1', movedTo: null })
})
