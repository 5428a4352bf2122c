/*
 * Checks the entity id codecs together with the groupings, scores and keys of pull requests built
 * around them. The id tests go from a parts record to JSON text and back, then cover refusals and
 * the older layout without a version. The grouping tests share small builders for people and rows,
 * and reduce each result to names and sizes in priority order. No state passes between tests,
 * since the builders make new objects on each call.
 */
import { expect, test } from 'vitest'
import { entityUniqueIdCodecFor, parseEntityUniqueId, readEntityUniqueId } from './entity-ids.ts'
import * as groups from './pull-request-groups.ts'

/**
 * Holds a value for every field of every layout, so each case below shows which ones its codec
 * picks and which it leaves out.
 */
const ids = {
  domain: 'h',
  resourceId: 'site',
  accountOrOrgId: 'acc',
  organizationName: 'org',
  projectId: 'p',
  repoId: 'r',
  entityId: 'e',
}

// The cloud rows expect an empty domain although `ids` has one, and `jiraServer` expects an empty
// `resourceId` in the same way.
test.each([
  ['github', 'pr', ['', 'e']],
  ['githubEnterprise', 'issue', ['h', 'e']],
  ['azureDevOpsServer', 'pr', ['h', 'org', 'p', 'r', 'e']],
  ['jira', 'issue', ['', 'site', 'p', 'e']],
  ['jiraServer', 'issue', ['h', '', 'p', 'e']],
  ['trello', 'issue', ['', 'acc', 'p', 'e']],
])('an id of %s (%s) has its layout, and reads back', (provider, kind, rest) => {
  const codec = entityUniqueIdCodecFor(provider, kind)
  const text = codec.encode({ ...ids, provider })
  expect(JSON.parse(text)).toEqual([provider, kind, '1', ...rest])
  // Decoding drops an empty domain or `resourceId`, so this also shows that encoding puts the
  // blanks back.
  expect(codec.encode(parseEntityUniqueId(text))).toBe(text)
})

// The second case has six positions where an Azure DevOps issue needs seven: four leading ones and
// three ids. The third fails because of its lowercase `o` in `Devops`.
test.each<[string, () => unknown]>([
  ['issueId is required', () => entityUniqueIdCodecFor('azure', 'issue').encode({ ...ids, entityId: '' })],
  ['Invalid Azure DevOps issue uniqueId, check version', () => parseEntityUniqueId('["azure","issue","1","","o","p"]')],
  ['unknown provider', () => entityUniqueIdCodecFor('azureDevopsServer', 'pr')],
  ['Linear has no pull requests', () => entityUniqueIdCodecFor('linear', 'pr')],
  ['entityID is required', () => readEntityUniqueId('github', 'pr', '')],
])('refused: %s', (message, run) => expect(run).toThrow(message))

test('ids from before the versions are still read', () => {
  // The list gets provider, kind and `0` put before it, which makes the five positions that a
  // GitHub id needs. The number 42 stays a number.
  expect(readEntityUniqueId('github', 'pr', '["",42]')).toEqual({
    provider: 'github',
    entityType: 'pr',
    version: '0',
    entityId: 42,
  })
  // None of these is a usable list: `42` is a bare number, `[]` is too short once the three
  // leading values are added, and `PR_1` is not JSON. Each whole text becomes the entity id.
  for (const text of ['42', '[]', 'PR_1'])
    expect(readEntityUniqueId('github', 'pr', text)).toMatchObject({ domain: '', entityId: text })
})

/**
 * An explicit null name stays null, because the default applies only when the argument is left
 * out.
 */
const person = (id: string, name: string | null = id) => ({
  id,
  name,
  username: null,
  email: null,
  avatarUrl: null,
  url: null,
})
const row = (given: Partial<groups.GroupedPullRequest> = {}): groups.GroupedPullRequest => ({
  uuid: '["github","pr","1","","e"]',
  author: person('ada'),
  assignees: null,
  reviews: null,
  mergeableState: 'MERGEABLE',
  repository: { id: '7', graphQLId: 'R_7', name: 'app', owner: { login: 'acme' }, remoteInfo: null },
  ...given,
})
/**
 * Sorts by `priority`, since the order of the record's keys is not the order of the groups.
 */
const outline = (found: Record<string, groups.PullRequestGroup<unknown>>) =>
  Object.values(found)
    .sort((a, b) => a.priority - b.priority)
    .map(({ name, pullRequests }) => `${name}: ${pullRequests.length}`)

test('pull requests are grouped by people, stacks, workspaces and teams', () => {
  const rows = [
    row({ assignees: [person('x', null), person('ada')], stack: { number: 1, position: 2 } }),
    row({ stack: { number: 2 } }),
    row({ stack: { number: 1, position: 1 }, author: null }),
  ]

  // `x` has no name and comes when only the group for the rest exists, hence the number 1.
  expect(outline(groups.groupPullRequestsByAssignee(rows))).toEqual([
    'No assignees: 2',
    'ada: 1',
    'Unknown Assignee 1: 1',
  ])
  const stacks = groups.groupPullRequestsByStack(rows)
  expect(outline(stacks)).toEqual(['Not stacked: 0', 'acme/app Stack #2: 1', 'acme/app Stack #1: 2'])
  // Position 1 comes before position 2, although the rows were given the other way round.
  expect(stacks['7:1']?.pullRequests).toEqual([rows[2], rows[0]])
  // Both workspaces would match if either id counted; for GitHub only the `graphQLId` does, so `7`
  // gets no group.
  const workspaces = ['7', 'R_7'].map((id) => ({ id, name: id, repositoryKeys: [`github-${id}`] }))
  expect(outline(groups.groupPullRequestsByWorkspace(rows, workspaces))).toEqual(['No workspace: 0', 'R_7: 3'])
  const teams = [{ id: 't', name: 'Web', members: [{ id: 'm' }] }]
  // The third row has no author and no assignees, so it is the one without a team.
  expect(
    outline(groups.groupPullRequestsByTeam(rows, { m: { github: [{ providerID: 'ada' }] } }, 'github', teams)),
  ).toEqual(['No team: 1', 'Web: 2'])
})

test('a pull request has a score for a person, and a key', () => {
  const approved = { reviewer: person('grace'), state: 'APPROVED' } as const
  const reviews = [
    approved,
    { reviewer: person('linus'), state: 'CHANGES_REQUESTED' },
    { ...approved, state: 'REVIEW_REQUESTED' },
  ] as const
  // 1000 for the author and 100 for an approved, mergeable pull request.
  expect(groups.scorePullRequestForUser(row({ reviews: [approved] }), 'ada', false)).toBe(1100)
  // Grace's last review is a request, worth 800, and Linus's wanted changes add 70. Neither her
  // earlier approval nor being involved adds anything.
  expect(groups.scorePullRequestForUser(row({ reviews: [...reviews] }), 'grace', true)).toBe(870)
  expect(groups.pullRequestModelKey({ id: '1', repository: { owner: 'acme', repo: 'app' } })).toBe(
    'repository:acme//app:pull-request:1',
  )
  // A name without an owner or project does not identify a repository, so the url is used.
  expect(groups.pullRequestModelKey({ id: '1', url: 'u', repository: { name: 'app' } })).toBe('url:u')
})
