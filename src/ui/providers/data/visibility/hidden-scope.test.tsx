/*
 * Checks what `applyHiddenScope` makes of one loaded list, with one hidden project and one shown,
 * as the scope goes from unknown to known or fails. Each case changes a few fields of a scope in
 * which all is known.
 */
import type { UseQueryResult } from '@tanstack/react-query'
import { expect, test } from 'vitest'
import type { RepositoryIssueList } from '#common/providers/read-answers.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import { createVisibilityMatcher } from '#common/providers/visibility/visibility-matcher.ts'
import { applyHiddenScope, type HiddenScope } from './hidden-scope.ts'
import { hiddenFilters } from './list-filters.ts'

const [hiddenId, shownId] = ['1', '2'].map((digit) => `${digit.repeat(8)}-0000-0000-0000-000000000000`)
/**
 * The address names the project by its name, while the hidden scope below names it by id. Only the
 * known projects connect the two.
 */
const issueIn = (project: string) =>
  ({
    providerId: 'azure',
    issue: { url: `https://dev.azure.com/acme/${project}/_workitems/edit/1`, title: project },
  }) as ProviderIssueRow
const project = { id: `acme/${hiddenId}`, name: 'Web', identity: 'provider-id' as const }
const knownProjects = [
  { providerId: 'azure' as const, org: 'acme', project: 'Web', id: hiddenId! },
  { providerId: 'azure' as const, org: 'acme', project: 'Docs', id: shownId! },
]
/**
 * With an empty array the matcher has no names for the ids and can't tell whether an issue belongs
 * to the hidden project.
 */
const hiding = (projects = knownProjects) =>
  createVisibilityMatcher({ azure: { orgs: [], repos: [], projects: [project] } }, projects)

const scope: HiddenScope = {
  matcher: hiding(),
  known: true,
  projects: knownProjects,
  projectsPending: false,
  failure: undefined,
  projectsFailure: undefined,
}
const failure = { error: new Error('down'), refetch: async () => {} }
const issues = [issueIn('Web'), issueIn('Docs')]
/**
 * The list itself has loaded, so a pending or failed status below can only come from the scope.
 */
const result = { status: 'success', isPending: false, data: { issues } } as UseQueryResult<RepositoryIssueList>

// `shown` is the status and the titles; undefined titles mean that the result has no data. In the
// last case the lookup is neither running nor failed, so nothing is held back any more, and even
// 'Docs' is left out because its project can't be told.
test.each<{ name: string; scope: Partial<HiddenScope>; shown: unknown }>([
  { name: 'without what is hidden', scope: {}, shown: ['success', ['Docs']] },
  {
    name: 'whole where nothing is hidden',
    scope: { matcher: createVisibilityMatcher({}) },
    shown: ['success', ['Web', 'Docs']],
  },
  { name: 'as loading until the scope is known', scope: { known: false }, shown: ['pending', undefined] },
  { name: 'as failed when that can not be read', scope: { known: false, failure }, shown: ['error', undefined] },
  {
    name: 'as loading while the projects are looked up',
    scope: { matcher: hiding([]), projectsPending: true },
    shown: ['pending', undefined],
  },
  {
    name: 'as failed when they can not be',
    scope: { matcher: hiding([]), projectsFailure: failure },
    shown: ['error', undefined],
  },
  { name: 'without issues whose project nobody knows', scope: { matcher: hiding([]) }, shown: ['success', []] },
])('a list shows $name', ({ scope: changes, shown }) => {
  // The issues go in twice: within the result as what is filtered, and as the items whose projects
  // may be needed first.
  const applied = applyHiddenScope(result, { ...scope, ...changes }, hiddenFilters.repoIssues, issues)
  expect([applied.status, applied.data?.issues.map(({ issue }) => issue.title)]).toEqual(shown)
})
