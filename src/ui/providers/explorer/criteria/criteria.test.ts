/*
 * Checks the explorer's criteria from end to end: fitting them to a host, building and cutting
 * menus, counting active filters, and storing and restoring the last search. The cases share one
 * fixed time and two sets of capabilities, so expected dates and counts can be worked out by hand.
 */
import { expect, test } from 'vitest'
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type { PullRequestCriteria } from '#common/providers/read-requests.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { activeFilterCount } from './active-filters.ts'
import { capOptions, issueRelationshipOptions, windowOptions } from './filter-options.ts'
import {
  applyIssueFilterOption,
  issueCriteriaForPreset,
  issueCriteriaKey,
  issueFilterOptions,
  issueOptionCountScopes,
} from './issue-criteria.ts'
import { defaultPullRequestCriteria, fitPullRequestCriteria } from './pull-request-criteria.ts'
import { restoreExplorerRecord, storeExplorerRecord } from './stored-record.ts'

/**
 * Noon in UTC, so a start of `2026-05-03` lies seven calendar days back.
 */
const now = Date.parse('2026-05-10T12:00:00Z')
const issues: IssueCapabilities = {
  relationships: ['assigned', 'authored', 'unassigned'],
  text: true,
  labels: true,
  milestone: false,
  updatedAfter: true,
  createdAfter: false,
  withoutLinkedPullRequest: false,
  states: true,
}
/**
 * `merged` and `mentioned` are missing on purpose for the fitting cases, and `updatedAfter` is off
 * until a test turns it on.
 */
const pullRequests: PullRequestCapabilities = {
  relationships: ['authored', 'review-requested'],
  states: ['open', 'closed'],
  text: true,
  updatedAfter: false,
  createdAfter: false,
  includeArchived: true,
  draft: true,
  repositoryScope: true,
  organizationScope: false,
}

test.each<{ name: string; asked: PullRequestCriteria; fitted: PullRequestCriteria }>([
  { name: 'closed and merged go together or not at all', asked: { states: ['closed', 'merged'] }, fitted: {} },
  { name: 'open stays without them', asked: { states: ['open', 'closed', 'merged'] }, fitted: { states: ['open'] } },
  {
    name: 'what a host lacks is left out, and archived repositories always',
    asked: {
      relationships: ['mentioned', 'authored'],
      updatedAfter: '2026-01-01',
      draft: false,
      includeArchived: true,
    },
    fitted: { relationships: ['authored'], draft: false },
  },
])('$name', ({ asked, fitted }) => {
  expect(fitPullRequestCriteria(asked, pullRequests)).toEqual(fitted)
})

test('only what can be counted is, and no more than the host takes at once', () => {
  // Thirty labels alone exceed the 25 scopes expected below, so the limit is reached whatever the
  // other menus add.
  const labels = Array.from({ length: 30 }, (_, index) => `label ${index}`)
  const options = issueFilterOptions(issues, labels)
  // These criteria already hold relationships, so an option of another dimension would keep
  // several of them and is left out of the counting.
  const mine = issueCriteriaForPreset('mine', { now, windowDays: 90 })
  // Several relationships overlap, so only options that leave a single one are counted; `unassigned` is no scope.
  expect(issueOptionCountScopes({ criteria: mine }, options, now).map(({ key }) => key)).toEqual([
    'relationship:assigned',
    'relationship:authored',
  ])
  const repos = [{ owner: 'ada', name: 'shop' }]
  // Empty criteria hold no relationships that could overlap, so labels and the other dimensions
  // become countable and the limit takes over.
  expect(issueOptionCountScopes({ repos, criteria: {} }, options, now)).toHaveLength(25)
  const labelled = { labels: ['bug'] }
  // `toBe` asks for the same object: applying a label that is already there must not produce new
  // criteria.
  expect(applyIssueFilterOption(labelled, { dimension: 'label', name: 'bug' }, now)).toBe(labelled)
  // Defaults that are spelled out must give the same key as defaults left out, or equal searches
  // would be told apart.
  expect(issueCriteriaKey({})).toBe(issueCriteriaKey({ state: 'open', labels: [], includeArchived: false }))
})

test('the menus show where the criteria stand, and lead on from there', () => {
  // The order differs from that in the capabilities, and the preset must be recognized all the
  // same.
  const mine = { relationships: ['authored' as const, 'assigned' as const], labels: ['bug'] }
  const checked = (custom: boolean) =>
    issueRelationshipOptions(t, issues, mine, new Map(), custom).find((option) => option.checked)
  expect(checked(false)?.key).toBe('preset:mine')
  const custom = checked(true)!
  expect(custom.key).toBe('preset:custom')
  // The first child is `assigned`, the first relationship offered. It is checked, so applying it
  // takes it away and leaves `authored`, while the label stays.
  expect(custom.children![0]!.apply(now)).toEqual({ relationships: ['authored'], labels: ['bug'] })

  const windows = (updatedAfter?: string) =>
    windowOptions(t, updatedAfter ? { updatedAfter } : {}, now).find((option) => option.checked)?.key
  // The last start lies nine days back, which is none of the offered windows, so no row is
  // checked.
  expect([windows('2026-05-03'), windows(), windows('2026-05-01')]).toEqual(['days:7', 'any', undefined])
})

test('a cut list keeps what is checked', () => {
  const options = Array.from({ length: 120 }, (_, index) => ({ checked: index === 80, capped: true }))
  const { options: kept, cut } = capOptions([{ checked: false }, ...options], 50)
  // The row that isn't capped, the first 50 capped ones and the checked one at index 80 make 52.
  // The note counts capped rows only, hence 51 of 120.
  expect(kept).toHaveLength(52)
  expect(cut).toMatchObject({ shown: 51, total: 120 })
})

test('filters count once they differ from those that a list begins with', () => {
  const criteria = defaultPullRequestCriteria(now)
  const count = (change: PullRequestCriteria) =>
    activeFilterCount({
      providerPicked: false,
      linked: 'no-current',
      explorer: {
        type: 'pr',
        criteria: fitPullRequestCriteria({ ...criteria, ...change }, { ...pullRequests, updatedAfter: true }),
        capabilities: { ...pullRequests, updatedAfter: true },
        now,
      },
    })
  // The defaults count nothing, a state and a draft mode count two, and emptying the relationships
  // leaves the `mine` preset, which counts one.
  expect([count({}), count({ states: ['closed'], draft: true }), count({ relationships: [] })]).toEqual([0, 2, 1])
  expect(count({ updatedAfter: '' })).toBe(1)
  const list = { type: 'client' as const, scope: 'repos', repoPicked: true, prState: 'closed' as const }
  expect(activeFilterCount({ providerPicked: false, linked: 'no-current', explorer: list })).toBe(3)
})

test('what was looked through last comes back with its windows moved on, and without its text', () => {
  const scope = {
    repoScope: { mode: 'custom' as const, repos: new Set(['["ada","shop"]']) },
    selectionIdentity: undefined,
  }
  const stored = storeExplorerRecord(
    { ...scope, criteria: { updatedAfter: '2026-05-03', text: 'wheel', labels: ['bug'] } },
    now,
  )
  // The start lay seven days before `now`. Ten days later it must again lie seven days back, which
  // is `2026-05-13`.
  const later = now + 10 * 86_400_000
  // The trip through JSON shows that the stored form survives it; a `Set` put there directly would
  // come back as an empty object.
  expect(restoreExplorerRecord(JSON.parse(JSON.stringify(stored)), 'github', later)).toEqual({
    ...scope,
    criteria: { updatedAfter: '2026-05-13', labels: ['bug'] },
  })
  const restore = (criteria: unknown) => restoreExplorerRecord({ criteria }, 'github', now)?.criteria
  // A negative number of days ends up as today, and labels that are no list become an empty one.
  expect(restore({ updatedWithinDays: -3, labels: 'bug' })).toEqual({ updatedAfter: '2026-05-10', labels: [] })
  // Six and a half days come out as seven whole ones.
  expect(restore({ updatedWithinDays: 6.5 })).toEqual({ updatedAfter: '2026-05-03' })
  expect([restore('x'), restoreExplorerRecord(null, 'github', now)]).toEqual([undefined, undefined])
})
