/*
 * Runs the GitLab integration and the service above it against a simulated GitLab host. The start
 * function seeds that host, connects as ada and returns one world with the host, the service and
 * the integration; a test then changes the host's data and checks what the next read gives. Each
 * world belongs to one test, which disposes of it through await using. The first group runs twice,
 * for GitLab's own address and for an installation under a path. The last test needs no world, as
 * it calls the cursor parser directly.
 */
import { describe, expect, test } from 'vitest'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import { startConnected } from '../testing/connected.ts'
import type { GitLabIntegration } from './gitlab-integration.ts'
import { parseAssociationCursor } from './merge-request-lists.ts'

const path = 'acme/web/app'
/**
 * The same project in the form that the integration takes. The owner is the whole group path,
 * acme/web, and not just its first part.
 */
const repository = { key: path, owner: 'acme/web', name: 'app' }
const repos = [{ namespace: 'acme/web', name: 'app' }]
/**
 * Number 1 serves for the merge request and for the issue, because GitLab numbers the two
 * separately.
 */
const first = { key: 'first', owner: 'acme/web', repo: 'app', number: 1 }

/**
 * Seeds one merge request by ada, with an approval and a failed job, and one issue that ada both
 * wrote and is assigned to. Given an address, it connects as a self-hosted installation. Counts in
 * the tests below include these two items.
 */
async function start(url?: string) {
  const gitlab = new GitLabStandIn(url)
  const found = gitlab.addMergeRequest(path, {
    author: 'ada',
    title: 'Mend the door',
    reviews: { grace: 'APPROVED' },
    jobs: [{ name: 'lint', status: 'FAILED' }],
  })
  gitlab.addIssue(path, { author: 'ada', assignees: ['ada'] })
  const world = await startConnected([gitlab])
  const providerId = url ? ('cloud-gitlab-self-hosted' as const) : ('gitlab' as const)
  const on = { providerId, connectionId: await world.connect(providerId, gitlab.addToken('glpat-ada', 'ada'), url) }
  const integration = (await world.service.getIntegrationForRead(providerId)) as GitLabIntegration
  // Adds to the world itself instead of copying it, so the result can still be disposed of by
  // await using.
  return Object.assign(world, { gitlab, found, on, integration })
}

// The second address has a path, /lab, so requests that drop the path of an installation would
// fail here.
describe.each([undefined, 'https://git.acme.example/lab'])('at %s', (url) => {
  test('the cheap read and the full read agree on an etag until something changes', async () => {
    await using world = await start(url)
    const { service, on } = world
    // The etag covers what is listed here. Without mergeable, the change of the merge status below
    // would not have to show.
    const options = { ...on, etagIncludes: ['mergeable', 'reviewDecision', 'checks'] } as const
    const read = async (etag?: string) =>
      (await service.getPullRequestsBatch({ ...options, targets: [{ ...first, etag }] })).items[0]
    const full = await read()
    expect(full).toMatchObject({ pullRequest: { authoredByMe: true, statusCheckRollupState: 'failed' } })
    // Sending the etag of the full read takes the cheap path, which has to compute the same etag
    // from fewer fields.
    expect(await read(full?.etag)).toMatchObject({ unchanged: true })
    world.found.mergeStatus = 'DISCUSSIONS_NOT_RESOLVED'
    expect(await read(full?.etag)).toMatchObject({ pullRequest: { mergeableState: 'BLOCKED_BY_POLICY' } })
    world.gitlab.push(world.found)
    expect(await read(full?.etag)).toMatchObject({ pullRequest: { id: '1' } })

    const readIssue = async (etag?: string) =>
      (await service.getIssuesBatch({ ...on, etagIncludes: ['reactions'], targets: [{ ...first, etag }] })).items[0]
    // The inner call reads without an etag, and the outer one sends back the etag it got.
    expect(await readIssue((await readIssue())?.etag)).toMatchObject({ unchanged: true })
  })

  test('lists, searches and counts find each item once', async () => {
    await using world = await start(url)
    const { service, on } = world
    // Matching an array also compares its length, so an item that is listed twice fails the test.
    const one = { items: [{ id: '1' }], warnings: [] }
    // The issue matches both filters, so it must be folded into one row.
    expect(await service.listIssuesPage({ ...on, filters: ['assignee', 'author'] })).toMatchObject(one)
    expect(await service.listIssuesPage({ ...on, repos })).toMatchObject(one)
    expect(await service.listPullRequestsPage({ ...on, repos })).toMatchObject(one)
    expect(await service.searchIssuesPage({ ...on, repos })).toMatchObject(one)
    expect(await service.searchPullRequestsPage({ ...on, repos, criteria: { text: 'door' } })).toMatchObject(one)
    expect(await service.countPullRequests({ ...on, scopes: [{ key: 'app', repos }] })).toMatchObject({
      items: [{ count: 1 }],
    })
    expect((await world.integration.searchMyIssuesResult(repository))?.value).toMatchObject(one.items)
  })

  test('a search of the own merge requests finds a project whose rows lie beyond the first page', async () => {
    await using world = await start(url)
    // All 120 are by ada, and the 60 with an odd n are assigned to ada as well, so those are found
    // in two ways.
    for (let n = 0; n < 120; n++)
      world.gitlab.addMergeRequest('acme/busy', { author: 'ada', assignees: n % 2 ? ['ada'] : [] })
    // The owner is written in another case on purpose: names are compared without regard to it.
    expect((await world.integration.searchMyPullRequests({ ...repository, owner: 'ACME/web' }))?.value).toMatchObject([
      { title: 'Mend the door' },
    ])
    // The 120 and the seeded one make 121. The 60 that match twice must count once.
    expect((await world.integration.searchMyPullRequests())?.value).toHaveLength(121)
  })

  test('the lookups of one project, and a merge that names the head it saw', async () => {
    await using world = await start(url)
    const { integration } = world
    expect(await integration.getDefaultBranch(repository)).toMatchObject({ name: 'main' })
    expect(await integration.getLinkedIssueOrPullRequest(repository, { key: '1' })).toMatchObject({ type: 'issue' })
    // A project without matching rows gives an empty list, not undefined.
    expect((await integration.searchMyPullRequests({ ...repository, name: 'other' }))?.value).toEqual([])
    const seen = await integration.getPullRequest(repository, '1')
    // The push moves the head after it was read, so the first merge names an outdated head and is
    // refused. Reading again gives the current head, and the merge succeeds.
    world.gitlab.push(world.found)
    expect(await integration.mergePullRequest(seen!)).toBe(false)
    expect(await integration.mergePullRequest((await integration.getPullRequest(repository, '1'))!)).toBe(true)
  })
})

test('who approves a merge request counts, also without having been asked for a review', async () => {
  await using world = await start()
  // Replaces the seeded reviews: bob was asked and has not answered, while grace approves without
  // having been asked.
  Object.assign(world.found, { reviews: { bob: 'UNREVIEWED' }, unaskedApprovals: ['grace'] })
  const options = { ...world.on, etagIncludes: ['reviewDecision'] } as const
  const [read] = (await world.service.getPullRequestsBatch({ ...options, targets: [first] })).items
  expect(read).toMatchObject({
    pullRequest: {
      reviewDecision: 'APPROVED',
      latestReviews: [{ reviewer: { username: 'grace' } }],
      reviewRequests: [{ reviewer: { username: 'bob' } }],
    },
  })
  // The cheap read must count the unasked approval too, or its etag would differ from that of the
  // full read.
  const { items } = await world.service.getPullRequestsBatch({ ...options, targets: [{ ...first, etag: read?.etag }] })
  expect(items).toMatchObject([{ unchanged: true }])
})

test('a merge request that the person has approved no longer waits for their review', async () => {
  await using world = await start()
  const { gitlab, service, on, integration } = world
  const ask = (title: string, seed: object) => gitlab.addMergeRequest(path, { author: 'grace', title, ...seed })
  ask('open', { reviews: { ada: 'UNREVIEWED' } })
  ask('approved', { reviews: { ada: 'APPROVED' } })
  // As older installations say it.
  ask('approved long ago', { reviews: { ada: 'UNREVIEWED' }, unaskedApprovals: ['ada'] })
  // Sorted, because the order of the rows is not what is tested.
  const titlesOf = (rows: readonly { title: string }[] = []) => rows.map(({ title }) => title).sort()
  const list = async (options: object) =>
    titlesOf((await service.listPullRequestsPage({ ...on, filters: ['review-requested'], ...options })).items)

  // The two calls take different ways, one through the person's own lists and one through the
  // lists of a project. Both must drop the two approved ones.
  expect([await list({}), await list({ repos })]).toEqual([['open'], ['open']])
  // The seeded merge request is here because ada wrote it, the open one because it waits for ada's
  // review.
  expect(titlesOf((await integration.searchMyPullRequests())?.value)).toEqual(['Mend the door', 'open'])
  const all = (await service.sweepPullRequests({ targets: [on] })).items
  const requested = all.filter(({ reviewRequests = [] }) =>
    reviewRequests.some(({ reviewer }) => reviewer.username === 'ada'),
  )
  // The sweep returns all four, the seeded one and the three added here, but just one of them may
  // still name ada as a requested reviewer.
  expect([all.length, titlesOf(requested)]).toEqual([4, ['open']])
})

test('merge requests are read from an installation that has no detailed merge status', async () => {
  await using world = await start('https://git.acme.example/lab')
  // The simulated host now lacks this field, so the state has to come from the older merge status.
  world.gitlab.lackedFields.add('detailedMergeStatus')
  const mergeable = { mergeableState: 'MERGEABLE' }
  expect(await world.integration.getPullRequest(repository, '1')).toMatchObject(mergeable)
  expect(await world.service.listPullRequestsPage({ ...world.on, repos })).toMatchObject({ items: [mergeable] })
})

test('merge requests that could not be listed at first come with the next page of the others', async () => {
  await using world = await start()
  for (let n = 0; n < 120; n++) world.gitlab.addMergeRequest('acme/busy', { author: 'ada' })
  world.gitlab.addMergeRequest(path, { author: 'grace', assignees: ['ada'] })
  // Fails the list of assigned merge requests once. The 121 that ada wrote need more than one
  // page, so there is a later request with which the failed list can be tried again.
  world.hosts.intercept('assignedMergeRequests', { status: 500 }, { times: 1 })
  // The seeded one, the 120 and the assigned one make 122, so a list that stayed failed would
  // leave 121.
  expect((await world.integration.searchMyPullRequests())?.value).toHaveLength(122)
})

// Of the three positions just the authored one is kept. A cursor of another type yields none, even
// with the same positions in it.
test('an association cursor keeps only the positions that it knows', () => {
  const cursors = { assigned: '', authored: 'next', other: 'x' }
  expect(parseAssociationCursor(JSON.stringify({ type: 'gitlab-associations', cursors }))).toEqual({ authored: 'next' })
  expect(parseAssociationCursor(JSON.stringify({ type: 'page', cursors }))).toEqual({})
})
