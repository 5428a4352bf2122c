/*
 * Tests the checks that run on requests before anything is sent: count scopes, batch targets and
 * tracker cursors, along with the warning about a provider's limit. They are plain functions, so
 * no host is started. A check returns undefined when it has no objection, which the tables write
 * as 'accepted'.
 */
import { describe, expect, test } from 'vitest'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { encodePageCursor } from '#backend/providers/clients/facade/page-cursor.ts'
import {
  validateIssueBatchTargets,
  validatePullRequestActivityTargets,
  validatePullRequestBranchTargets,
} from './batch-targets.ts'
import { providerLimitWarning } from './read-warnings.ts'
import { checkIssueCountScope, checkPullRequestCountScope, type CountScope } from './search-refusals.ts'
import { parseTrackerPageCursor, writeTrackerPageCursor } from './tracker-page-cursor.ts'
import type { IssueSearchCriteria } from '#common/providers/search-criteria.ts'

const github = { providerId: 'github' } as const
const repo = { namespace: 'acme', name: 'app' }

describe('a count scope', () => {
  // Each row gives a scope and a part of the expected message. The second row also has no scope
  // and uses the sort that the third row sees refused, yet the contradiction is what must be told.
  test.each<[Omit<CountScope<IssueSearchCriteria>, 'key'>, string]>([
    [{ repos: [repo], criteria: { relationships: ['unassigned'], state: 'closed' } }, 'accepted'],
    [{ criteria: { relationships: ['any-assignee', 'unassigned'], sort: 'dueDate:asc' } }, 'are contradictory'],
    [
      { org: 'acme', criteria: { sort: 'dueDate:asc' } },
      'issue search criteria (sort:dueDate:asc); supported: relationships:assigned',
    ],
    [{ repos: [repo, 12] as never }, "Issue count scope 'k' cannot be scoped by repository id"],
    [{ criteria: { relationships: ['unassigned'] } }, "Issue count scope 'k' is unscoped"],
    [{ org: 'acme is:private' }, `Issue count scope 'k': The requested scopes ("acme is:private") cannot be used`],
    [{ repos: [{ ...repo, name: 'a"b' }] }, 'cannot be used as given'],
    [{ criteria: { relationships: ['assigned', 'authored'] } }, 'requests several relationships'],
  ])('%j on GitHub: %s', (scope, message) => {
    expect(checkIssueCountScope(github, { key: 'k', ...scope })?.message ?? 'accepted').toContain(message)
  })

  // The refusal has to be of kind `unsupported` and not an auth problem, since signing in again
  // wouldn't help.
  test('is refused by a provider that has no such search', () => {
    const linear = { providerId: 'linear' } as const
    expect(checkIssueCountScope(linear, { key: 'k', org: 'acme' })).toMatchObject({
      kind: 'unsupported',
      isAuth: false,
    })
    expect(checkPullRequestCountScope(linear, { key: 'k', repos: [repo] })?.message).toContain(
      'criteria (repositoryScope)',
    )
  })
})

// The warning depends on the count being above the limit: 1000 matches of 1000 are all served and
// give none, while 1500 do. The sort is part of the message because it decides which 1000 the
// person sees.
test('a search above the limit says how much matched and what is served', () => {
  const sort = 'updated:desc'
  expect(providerLimitWarning(github, 'Issue search', { limit: 1000, totalCount: 1000, sort })).toBeUndefined()
  expect(providerLimitWarning(github, 'Issue search', { limit: 1000, totalCount: 1500, sort })).toMatchObject({
    message:
      "Issue search matched 1500 results, but 'github' serves at most 1000, ordered by updated descending; narrow the search to read the rest.",
    omission: { kind: 'provider-limit', recovery: 'none', limit: 1000, totalCount: 1500, sort },
  })
})

describe('batch targets', () => {
  const target = { key: 'k', owner: 'acme', repo: 'app' }

  test('only GitHub, and activity everywhere, end at 32 bits', () => {
    // 2 ** 31 is 2147483648, one more than the largest signed 32-bit integer. The activity check
    // takes no provider id, so its limit holds for every host.
    const targets = [{ ...target, number: 2 ** 31 }]
    expect(validateIssueBatchTargets('gitlab', targets)).toBeUndefined()
    expect(validateIssueBatchTargets('github', targets)).toContain('cannot exceed 2147483647.')
    expect(validatePullRequestActivityTargets(targets)).toContain('32-bit')
  })

  // The fields of a row are laid over a target with the branch 'main', so a row replaces the
  // branch only if it names one. 'ACME' is accepted as head owner because it differs from the
  // owner 'acme' only in case and so names no fork.
  test.each<[IntegrationId, object, string]>([
    ['github', { headOwner: 'fork' }, 'accepted'],
    ['github', { branch: ' refs/heads/main' }, "can't start or end with whitespace"],
    ['github', { branch: 'refs/heads/main' }, "pass the branch's short name"],
    ['azureDevOps', {}, "requires a project for 'azureDevOps'."],
    ['azureDevOps', { project: 'p', headOwner: 'ACME' }, 'accepted'],
    ['bitbucket-server', { headOwner: 'fork' }, "which 'bitbucket-server' can't honor"],
  ])('a branch on %s with %j: %s', (id, fields, problem) => {
    const found = validatePullRequestBranchTargets(id, [{ ...target, branch: 'main', ...fields }])
    expect(found ?? 'accepted').toContain(problem)
  })
})

test('a tracker cursor holds no more than it must', () => {
  // Without a next page or pages to retry there is nothing left to read, so completed projects
  // alone make no cursor.
  expect(writeTrackerPageCursor({ currentPage: 2, completedProjects: ['a'] })).toBeUndefined()
  // The state 'open' is left out, and what remains is an ordinary page cursor.
  expect(writeTrackerPageCursor({ currentPage: 2, nextPage: 3, state: 'open' })).toBe(encodePageCursor(3))
  // Pages to retry keep a cursor alive even without a next page. They come back without the
  // duplicate 5 and in numeric order; sorting them as text would put 10 before 2. The current page
  // becomes 3, the one after page 2.
  const cursor = writeTrackerPageCursor({ currentPage: 2, retryPages: [5, 2, 5, 10], state: 'all' })
  expect(parseTrackerPageCursor(cursor)).toEqual({ currentPage: 3, retryPages: [2, 5, 10], state: 'all' })
})
