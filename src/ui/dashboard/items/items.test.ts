/*
 * Checks the list logic of the dashboard on handmade provider rows: grouping, filtering, merging
 * two lists, folding an issue with its tracker copy, and the seed of a task begun from an item.
 * The row builders fill in defaults, and tests override what matters to them. Four shared items
 * serve both the grouping and the filter table, so changing one of them can shift the expected
 * text of many cases.
 */
import { expect, test } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssue, ProviderPullRequest } from '#common/providers/rows.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { settings } from '#contract/settings/values.ts'
import { fromLauncherSeed } from '#ui/tasks/composer/launcher/launcher-seeds.ts'
import type { LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'
import { trackerProjectKey } from '#ui/work/launch/tracker-project.ts'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/work/items/items.ts'
import { compileItemFilter } from './item-filter.ts'
import { groupDashboardItems, type ItemGroupBy } from './item-sections.ts'
import { mergeRepositoryLinks } from './merge-lists.ts'
import { newTaskSeedFromItem } from './new-task-seed.ts'
import { dashboardItemsFromProviders, foldSyncedCopies, linkedTasksByAddress } from './provider-items.ts'

/**
 * A fixed moment from which the dates are counted back, so the age groups don't depend on when the
 * tests run.
 */
const now = Date.parse('2026-03-10T00:00:00Z')
const day = (count: number) => new Date(now - count * 86_400_000).toISOString()

/**
 * The cast lets a row do with these fields alone. At 40 days, a pull request lands in `older`
 * unless a test overrides its date.
 */
const pullRow = (number: number, more: Partial<ProviderPullRequest> = {}, providerId: ProviderId = 'github') => ({
  providerId,
  pullRequest: {
    id: `PR${number}`,
    number,
    url: `https://github.com/ada/shop/pull/${number}`,
    title: `Pull ${number}`,
    state: 'open',
    merged: false,
    draft: false,
    repoOwner: 'ada',
    repoName: 'shop',
    timestampCreatedAt: day(40),
    ...more,
  } as ProviderPullRequest,
})
/**
 * Half a day old, so `today` by default. The milestone is left undefined, which on GitHub means
 * unknown, not none.
 */
const issueRow = (number: number, more: Partial<ProviderIssue> = {}, providerId: ProviderId = 'github') => ({
  providerId,
  issue: {
    id: `I${number}`,
    identifier: String(number),
    url: `https://github.com/ada/shop/issues/${number}`,
    title: `Issue ${number}`,
    state: 'opened',
    assignees: [],
    repoOwner: 'ada',
    repoName: 'shop',
    createdAt: day(0.5),
    ...more,
  } as unknown as ProviderIssue,
})

/**
 * `P1` gives this issue its high priority; `bug` is there for the label filters.
 */
const bug = dashboardItemFromIssue(issueRow(9, { labels: [{ name: 'bug' }, { name: 'P1' }], assignedToMe: true }), [])
/**
 * Three days make it `week`, and the explicit null makes it the only one of the four in
 * `__no-milestone__`.
 */
const old = dashboardItemFromIssue(issueRow(10, { createdAt: day(3), milestone: null }), [])
const review = dashboardItemFromPullRequest(pullRow(7, { reviewRequestedFromMe: true }), [])
const lab = dashboardItemFromPullRequest(pullRow(1, { authoredByMe: true, repoName: 'lab' }, 'gitlab'), [])
/**
 * Filtering keeps this order, #10 #9 #7 #1, so the filter cases expect it; grouping sorts by `id`
 * and turns it round.
 */
const items: DashboardItem[] = [old, bug, review, lab]

test.each<[ItemGroupBy, string[]]>([
  ['role', ['reviewer: #7', 'assignee: #9', 'author: #1', '__no-role__: #10']],
  ['type', ['pr: #1 #7', 'issue: #9 #10']],
  ['status', ['open: #1 #7 #9 #10']],
  ['priority', ['high: #9', 'none: #10', 'not-applicable: #1 #7']],
  ['age', ['today: #9', 'week: #10', 'older: #1 #7']],
  ['milestone', ['__no-milestone__: #10', '__unknown-milestone__: #1 #7 #9']],
  ['none', ['__all__: #1 #7 #9 #10']],
])('items are grouped by %s in its own order, and 9 stands before 10', (groupBy, expected) => {
  const sections = groupDashboardItems(items, groupBy, 'id', now)
  expect(
    sections.map((section) => `${section.key}: ${section.items.map((item) => (item as DashboardItem).ref).join(' ')}`),
  ).toEqual(expected)
})

// `status:opened` finds issues whose token is `open`, through the extra word that the filter adds.
// `author^:x` leaves nothing, as no row has an author. `priority:high` and `priority:none` are
// alternatives, and pull requests fail both with `not-applicable`.
test.each([
  [['type:issue'], '#10 #9'],
  [['!type:issue'], '#7 #1'],
  [['label@github:bug'], '#9'],
  // What is asked of one provider leaves the items of the others out.
  [['!label@github:bug'], '#10 #7 #1'],
  [['label@github:__none__'], '#10 #7'],
  [['repo@github/ada:shop', 'repo@gitlab:lab'], '#10 #9 #7 #1'],
  [['author^:x'], ''],
  [['priority:high', 'priority:none'], '#10 #9'],
  [['status:opened', 'type:issue'], '#10 #9'],
])('the filters %j leave %s', (filters, expected) => {
  const passes = compileItemFilter(filters, [], now)
  expect(
    items
      .filter(passes)
      .map(({ ref }) => ref)
      .join(' '),
  ).toBe(expected)
})

test('the lists of whole repositories add what the own ones lack, and change nothing but a missing milestone', () => {
  const own = { pullRequests: [pullRow(7, { reviewRequestedFromMe: true })], issues: [issueRow(9)] }
  const milestone = { id: 'm', title: 'v1' }
  const repository = {
    pullRequests: [pullRow(7, { milestone, title: 'Other' }), pullRow(8), pullRow(8)],
    issues: [issueRow(9, { title: 'Other' })],
  }
  // Pull 7 is in both lists: its own title stays and only the milestone is filled in. Pull 8 comes
  // twice from the repository and must be added once.
  const merged = mergeRepositoryLinks(own, repository)
  expect(merged.pullRequests.map(({ pullRequest }) => pullRequest)).toMatchObject([
    { title: 'Pull 7', milestone, reviewRequestedFromMe: true },
    { title: 'Pull 8' },
  ])
  expect(merged.issues).toEqual(own.issues)
})

test('an issue that a tracker keeps in step stands for both, with the tasks of both', () => {
  // The task links only the GitHub address, so finding it on `ENG-5` below shows that a folded
  // copy hands its tasks over.
  const task = { id: 't', status: 'active', prLinks: [], issueLinks: [{ url: issueRow(9).issue.url }] }
  // The owner is `Ada` here and `ada` in the GitHub row, so the two meet only if case is ignored.
  const synced = issueRow(
    5,
    {
      url: 'https://linear.app/acme/issue/ENG-5',
      identifier: 'ENG-5',
      syncedWith: [{ service: 'github', id: 'x', owner: 'Ada', repo: 'shop', number: 9 }],
    },
    'linear',
  )
  const lists = { pullRequests: [], issues: [synced, issueRow(9)] }
  const tasks = linkedTasksByAddress([task as unknown as TaskSummary])
  const all = dashboardItemsFromProviders(lists, tasks)
  // Filters come before folding. The other way round, `#9` would already be folded into `ENG-5`,
  // and `provider:github` would find nothing.
  const read = (openIds: string[], filters: string[] = []) =>
    foldSyncedCopies(all.filter(compileItemFilter(filters, [], now)), new Set(openIds)).map(([item]) => item)
  expect(read([])).toMatchObject([{ ref: 'ENG-5', linkedTasks: [{ id: 't' }] }])
  // What is open beside the list keeps its row, and what a filter asks for is found.
  expect(read([bug.id])).toHaveLength(2)
  expect(read([], ['provider:github'])).toMatchObject([{ ref: '#9', linkedTasks: [{ id: 't' }] }])
})

// Work is on record for the ENG project of `acme` only. `OPS-6` is in another project and `other`
// is another workspace, so neither may take over `shop`.
test.each([
  ['acme', 'ENG-6', 'shop'],
  ['acme', 'OPS-6', undefined],
  ['other', 'ENG-6', undefined],
])(
  'in the workspace %s, a task for %s begins in %s, where that project was worked on last',
  (workspace, identifier, expected) => {
    const url = (of: string, id: string) => `https://linear.app/${of}/issue/${id}/a-title`
    // Hides the imported `settings` within this test. `gone` is listed first but isn't among the
    // known repositories, so the choice has to pass on to `shop`.
    const settings = [
      {
        key: trackerProjectKey({ url: url('acme', 'ENG-1'), identifier: 'ENG-1', providerId: 'linear' })!,
        value: JSON.stringify([{ repoId: 'gone' }, { repoId: 'shop' }]),
      },
    ]
    // Without an owner and a name the issue points to no repository itself, which leaves the
    // recorded work to decide.
    const place = { repoOwner: undefined, repoName: undefined }
    const row = issueRow(6, { identifier, url: url(workspace, identifier), ...place } as object, 'linear')
    const state = {
      repos: [{ id: 'shop', path: '/shop', remotes: [] }],
      reposLoading: false,
      hasCodeHostingProvider: true,
    }
    const { repos } = newTaskSeedFromItem(dashboardItemFromIssue(row, []), state, settings)
    expect(repos?.[0]?.repoId).toBe(expected)
  },
)

const address = { host: 'github.com', owner: 'ada', repoName: 'shop' }
const remote = { name: 'origin', url: 'https://github.com/ada/shop.git', ...address }

test.each<[string, LaunchRepoState['repos']]>([
  ['is here', [{ id: 'shop', path: '/shop', remotes: [remote] }]],
  ['is still to be cloned', []],
])('a task for an issue works where new tasks do, when its repository %s', (_, repos) => {
  const state = { repos, reposLoading: false, hasCodeHostingProvider: true }
  // The stored value is JSON text, hence the quotes within the quotes.
  const stored = [{ key: settings['tasks.working-copy'].key, value: '"current-branch"' }]
  const { repos: here = [], pendingClones = [] } = fromLauncherSeed(newTaskSeedFromItem(bug, state, stored))
  // The repository is in the first list when it is here and in the second when it has to be
  // cloned. Joined, they must hold exactly one entry, as toMatchObject compares the length of
  // arrays too.
  expect([...here, ...pendingClones.map(({ config }) => config)]).toMatchObject([{ strategy: 'main' }])
})

test.each<[string, Partial<ProviderPullRequest>, object]>([
  ['its own branch', {}, { strategy: 'pr-branch', branch: 'paint' }],
  ['a new one where its fork is gone', { headRepoUnknown: true }, { strategy: 'new-branch' }],
])('work on a pull request whose repository isn’t here yet begins in %s', (_, head, config) => {
  // The head branch is `paint` in both cases, so headRepoUnknown alone makes the difference.
  const more = { headBranch: 'paint', baseBranch: 'main', baseRepoCloneHttps: 'https://github.com/ada/shop.git' }
  const row = pullRow(7, { ...more, ...head })
  // With no repository known, the work can only turn up among the pending clones.
  const state = { repos: [], reposLoading: false, hasCodeHostingProvider: true }
  const { pendingClones } = fromLauncherSeed(newTaskSeedFromItem(dashboardItemFromPullRequest(row, []), state, []))
  expect(pendingClones).toMatchObject([{ name: 'shop', config }])
})
