/*
 * Checks the parsing, normalizing and comparing of scopes, and then the matchers built from them,
 * through the public functions alone. The matcher tests pass no connections, so self-hosted items
 * are placed by the base URLs in the hidden scopes themselves. Azure DevOps gets its own cases
 * because its items also belong to a project, which an address may name, leave out, or give in a
 * form that has to be translated.
 */
import { expect, test } from 'vitest'
import { createVisibilityMatcher } from './visibility-matcher.ts'
import {
  normalizeVisibilityScope,
  parseVisibilityScope,
  visibilityScopesEqual,
  type VisibilityLists,
} from './visibility-scope.ts'

const lists = (given: Partial<VisibilityLists> = {}): VisibilityLists => ({
  orgs: [],
  repos: [],
  projects: [],
  ...given,
})
const [first, second] = ['https://h.test/one', 'https://h.test/two']

// In turn: a blank name, missing lists, an unknown identity, an installation key that is no
// address, and an installation that nests others. Each keeps one good entry, 'acme', so that the
// lenient result is the same for all.
test.each([
  { ...lists(), orgs: ['acme', ' '] },
  { orgs: ['acme'] },
  { ...lists({ orgs: ['acme'] }), projects: [{ id: 'a', name: 'A', identity: 'key' }] },
  { ...lists({ orgs: ['acme'] }), installations: { 'no address': lists({ orgs: ['x'] }) } },
  { ...lists({ orgs: ['acme'] }), installations: { [first]: { ...lists({ orgs: ['x'] }), installations: {} } } },
])('a bad entry refuses a strict scope, and is dropped from a lenient one: %j', (value) => {
  expect(parseVisibilityScope(value, 'strict')).toBeUndefined()
  expect(parseVisibilityScope(value, 'lenient')).toEqual(lists({ orgs: ['acme'] }))
})

test('spellings of one name and of one installation fall together', () => {
  // The first two addresses differ in case and in the final slash, and become one key for this
  // provider. Their names 'a', 'A' and 'b' shrink to 'a' and 'b', and the third address goes
  // because its lists are empty.
  const installations = {
    'https://H.test/TFS/': lists({ orgs: ['a'] }),
    'https://h.test/tfs': lists({ orgs: ['A', 'b'] }),
    [first]: lists(),
  }
  const normal = normalizeVisibilityScope(
    { ...lists({ repos: [' Acme/App/', 'acme/app'] }), installations },
    'azureDevopsServer',
  )
  expect(normal).toEqual({
    ...lists({ repos: ['Acme/App'] }),
    installations: { 'https://h.test/tfs': lists({ orgs: ['a', 'b'] }) },
  })
  expect(visibilityScopesEqual(lists({ orgs: ['a', 'B'] }), lists({ orgs: ['b', 'a'] }))).toBe(true)
  expect([visibilityScopesEqual(undefined, lists()), visibilityScopesEqual(undefined, normal)]).toEqual([true, false])
})

test('an organization hides what lies below it, and an installation only its own items', () => {
  const installations = { [first]: lists({ orgs: ['acme'] }), [second]: lists({ repos: ['web/app'] }) }
  const matcher = createVisibilityMatcher({
    gitlab: lists({ orgs: ['Acme'] }),
    gitlabSelfHosted: { ...lists(), installations },
  })
  const hides = (url: string) => matcher.hidesPullRequest({ providerId: 'gitlabSelfHosted', pullRequest: { url } })

  // An owner is matched by whole parts of its path: 'acme' covers 'acme/web' but not 'acmecorp'.
  // An empty owner matches nothing.
  expect(['acme', 'acme/web', 'acmecorp', ''].map((owner) => matcher.hidesRepo('gitlab', owner, 'app'))).toEqual([
    true,
    true,
    false,
    false,
  ])
  // The second address has the owner that only the first installation hides, so it stays visible.
  expect(
    [`${first}/acme`, `${second}/acme`, `${second}/web`].map((base) => hides(`${base}/app/-/merge_requests/1`)),
  ).toEqual([true, false, true])
  // Without an item the installation is unknown, and the lists of both apply; 'web/app' comes from
  // the second.
  expect(matcher.hidesRepo('gitlabSelfHosted', 'web', 'app')).toBe(true)
  expect([matcher.empty, createVisibilityMatcher({ github: lists() }).empty]).toEqual([false, true])
})

test('a repository of Azure DevOps is found through the project of its address, or in any project without one', () => {
  const matcher = createVisibilityMatcher({ azure: lists({ repos: ['acme/web/app'] }) })
  const hides = (url: string) =>
    matcher.hidesPullRequest({ providerId: 'azure', pullRequest: { url, repoOwner: 'acme', repoName: 'app' } })

  // The last address names no project, so owner and repository alone decide, and the hidden
  // repository matches.
  expect(
    ['Web/_git/app/pullrequest/1', 'Other/_git/app/pullrequest/1', 'x'].map((path) =>
      hides(`https://dev.azure.com/acme/${path}`),
    ),
  ).toEqual([true, false, true])
  expect(matcher.hidesProviderRepo({ providerId: 'azure', owner: 'acme', project: 'Web', repo: 'app' })).toBe(true)
})

test('an issue is held until its project can be told from a hidden one', () => {
  // Ids in the form of a GUID, so that they are taken for a provider's id and not for a name.
  const [hiddenId, otherId] = ['1', '2'].map((digit) => `${digit.repeat(8)}-0000-0000-0000-000000000000`)
  const hidden = {
    azure: lists({ projects: [{ id: `acme/${hiddenId}`, name: 'Web', identity: 'provider-id' }] }),
    jira: lists({ projects: [{ id: 'ab', name: 'AB' }] }),
  }
  const known = [
    { project: 'Web', id: hiddenId },
    { project: 'Docs', id: otherId },
  ].map((each) => ({ providerId: 'azure' as const, org: 'acme', ...each }))
  const judge = (path: string, projects = known) => {
    const entry = { providerId: 'azure' as const, issue: { url: `https://dev.azure.com/${path}/_workitems/edit/1` } }
    const matcher = createVisibilityMatcher(hidden, projects)
    return matcher.holdsIssue(entry) ? 'held' : matcher.hidesIssue(entry)
  }

  // The hidden entry holds only an id, while the addresses hold names. The known projects
  // translate 'Web' to the hidden id and 'Docs' to the other. Without them 'Docs' can't be told
  // apart and is held, but an issue of another organization needs no translation.
  expect([judge('acme/Web'), judge('acme/Docs'), judge('acme/Docs', []), judge('other/Docs', [])]).toEqual([
    true,
    false,
    'held',
    false,
  ])
  const hidesKey = (identifier: string) =>
    createVisibilityMatcher(hidden).hidesIssue({ providerId: 'jira', issue: { identifier, url: '' } })
  // The whole key before the hyphen has to match, so 'CAB' is not hidden by 'ab'.
  expect([hidesKey('AB-1'), hidesKey('CAB-1')]).toEqual([true, false])
})
