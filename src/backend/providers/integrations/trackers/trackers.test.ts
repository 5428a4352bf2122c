/*
 * Runs the same behaviour tests against Jira Cloud, Jira on a server and Linear, then tests what
 * is particular to each tracker and to Trello. Each test fills a simulated host with issues,
 * connects to it through `start`, and calls the service or the integration as the application
 * would. The host stays mutable after connecting, so a test can shrink its pages, change its
 * token, touch an issue or intercept requests between two reads. Most expectations concern partial
 * results: what is kept, what is reported as failed and what the next cursor brings.
 */
import { describe, expect, test } from 'vitest'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { createJira } from '#test/kit/hosts/jira/jira.ts'
import { createLinear, linearState, linearUser } from '#test/kit/hosts/linear/linear.ts'
import { signInPage, type HostRequest, type StandIn } from '#test/kit/hosts/stand-in.ts'
import { createTrello } from '#test/kit/hosts/trello/trello.ts'
import { startConnected } from '../testing/connected.ts'
import type { IssuesIntegration } from './issues-integration.ts'

const ids = ({ items }: { items: { id: string }[] }) => items.map(({ id }) => id)

/** The parts of a tracker with issue keys that the tests need. */
interface Tracker {
  /**
   * Both extra fields are changed by tests. A small `pageSize` forces a read over several pages,
   * and a new `token` makes the host refuse the one the connection has stored.
   */
  standIn: StandIn & { token: string; pageSize: number }
  address?: string
  resource: { resourceId: string; resourceUrl: string }
  issuePath: string
  /**
   * The returned `touch` moves the issue's update time, which must give the issue a new etag in
   * the batch test.
   */
  add(key: string, options?: { isClosed?: boolean; isMine?: boolean }): { touch(): void }
  /**
   * Tells requests for issue lists from those for projects or accounts, so that tests can count or
   * break only the former.
   */
  isIssueList: (request: HostRequest) => boolean
}

function jiraTracker(server?: string): Tracker {
  const jira = createJira({ server })
  return {
    standIn: jira,
    address: jira.url,
    resource: { resourceId: jira.cloudId, resourceUrl: jira.url },
    issuePath: `${jira.url}/browse`,
    // A bare `add(key)` makes an open issue of the signed-in person; tests name only what differs
    // from that.
    add(key, { isClosed, isMine = true } = {}) {
      // A state's name says nothing: teams choose them freely.
      const status = isClosed
        ? { name: 'Shipped', category: 'done' as const }
        : { name: 'Done soon', category: 'indeterminate' as const }
      const issue = jira.addIssue(key, { status, assignee: isMine ? jira.me : { id: 'bob', displayName: 'Bob' } })
      return { touch: () => (issue.updated = '2025-01-01T00:00:00.000+0000') }
    },
    // Jira's issue lists are searches, recognised by the `jql` parameter in the address. Linear
    // sends its queries in the body, so its matcher looks for the query's name there.
    isIssueList: ({ url }) => url.searchParams.has('jql'),
  }
}

function linearTracker(): Tracker {
  const linear = createLinear()
  return {
    standIn: linear,
    resource: { resourceId: 'org-acme', resourceUrl: 'https://linear.app/acme' },
    issuePath: 'https://linear.app/acme/issue',
    add(key, { isClosed, isMine = true } = {}) {
      // The names mislead on purpose here too: 'Later' is closed and 'Done soon' is open, so a
      // mapping by name instead of by type would fail.
      const state = isClosed ? linearState('canceled', 'Later') : linearState('started', 'Done soon')
      const issue = linear.addIssue(key, { state, assignee: isMine ? linear.me : linearUser('bob') })
      return { touch: () => (issue.updatedAt = '2025-01-01T00:00:00.000Z') }
    },
    isIssueList: ({ body }) => body.includes('query getIssues('),
  }
}

/**
 * Connects one tracker and adds shortcuts for it. The token is taken at this moment, so faults and
 * token changes belong after this call, or connecting itself would meet them.
 */
async function start(
  providerId: IntegrationId,
  tracker: Pick<Tracker, 'address'> & { standIn: StandIn & { token: string } },
) {
  const world = await startConnected([tracker.standIn])
  const connectionId = await world.connect(providerId, tracker.standIn.token, tracker.address)
  const target = { providerId, connectionId }
  const list = (options = {}) => world.service.listIssueTrackerIssuesPage({ ...target, ...options })
  const integration = async () =>
    (await world.service.getIntegrationForRead(providerId, connectionId)) as IssuesIntegration
  // Extends the same object instead of spreading it into a new one, because a spread would lose an
  // inherited disposal method, which `await using` needs.
  return Object.assign(world, { target, list, integration })
}

// The table holds factories, not trackers, so each test gets its own host and may change it
// without affecting the next.
describe.each<[IntegrationId, () => Tracker]>([
  ['jira', jiraTracker],
  ['jira-server', () => jiraTracker('https://tools.example.com/jira')],
  ['linear', linearTracker],
])('%s', (providerId, create) => {
  test('lists the open issues of the person over all projects and pages, last updated first', async () => {
    const tracker = create()
    for (const key of ['AB-1', 'CD-1', 'EF-1', 'AB-2', 'CD-2']) tracker.add(key)
    tracker.add('AB-3', { isClosed: true })
    tracker.add('AB-4', { isMine: false })
    // Five matching issues at two a page take three requests, the number checked below. Reading
    // project by project would show up as a different count or order.
    tracker.standIn.pageSize = 2
    await using world = await start(providerId, tracker)

    const page = await world.list({ itemsPerPage: 2 })
    // `hasMore` is false although `itemsPerPage` is 2 and five rows come back: the person's own
    // issues are read to the end at once.
    expect(page).toMatchObject({ warnings: [], hasMore: false })
    expect(ids(page)).toEqual(['CD-2', 'AB-2', 'EF-1', 'CD-1', 'AB-1'])
    expect(page.items[0]).toMatchObject({ closed: false, url: expect.stringContaining(`${tracker.issuePath}/CD-2`) })
    expect(page.items[0]?.viewer?.id).toBe(page.items[0]?.assignees?.[0]?.id)
    expect(world.hosts.requestsTo(tracker.isIssueList)).toHaveLength(3)
    expect((await world.list({ state: 'closed' })).items).toMatchObject([{ id: 'AB-3', closed: true }])
    // Without resources and a signal the search covers the whole connection, and it must find the
    // same five open issues without reporting a cut.
    const own = await (
      await world.integration()
    ).searchMyIssuesWithTruncationResult(undefined, undefined, world.target.connectionId)
    expect(own?.value).toMatchObject({ values: { length: 5 }, truncated: false })
  })

  test("pages everybody's issues by project, and reads a project that failed again with the next page", async () => {
    const tracker = create()
    for (const key of ['AB-1', 'CD-1', 'EF-1']) tracker.add(key, { isMine: false })
    await using world = await start(providerId, tracker)
    const options = { includeAllAssignees: true, itemsPerPage: 2 }
    // Only the first list request fails. The first page then has one row instead of two, and its
    // cursor must remember the failed project, so that the second page brings the other two rows.
    world.hosts.intercept(tracker.isIssueList, { status: 500, json: {} }, { times: 1 })
    const first = await world.list(options)
    expect(first).toMatchObject({ items: { length: 1 }, fetchFailed: true, hasMore: true })
    const second = await world.list({ ...options, cursor: first.cursor })
    expect(second).toMatchObject({ warnings: [], hasMore: false, page: { currentPage: 2 } })
    // Sorted, because it doesn't matter which project failed. Comparing the joined pages with
    // exactly three ids also catches a project that is read twice.
    expect([...ids(first), ...ids(second)].sort()).toEqual(['AB-1', 'CD-1', 'EF-1'])
  })

  test('a page that fails keeps the rows before it', async () => {
    const tracker = create()
    for (const key of ['AB-1', 'AB-2', 'AB-3']) tracker.add(key)
    tracker.standIn.pageSize = 2
    await using world = await start(providerId, tracker)
    // Matches requests for a second page only. Linear carries its cursor in the query's variables,
    // while Jira has an offset or a page token in the address. With three issues at two a page,
    // the first two rows must survive.
    world.hosts.intercept(
      ({ url, json }) => Boolean(json?.variables?.after ?? /startAt=2|after-2/.test(url.search)),
      'cut',
    )
    expect(await world.list()).toMatchObject({ items: { length: 2 }, fetchFailed: true, page: { truncated: true } })
  })

  // An empty list would read as "no issues", so each fault has to come with `fetchFailed` and a
  // warning of the right kind. The row without a `fault` changes the host's token instead. The
  // reset time in the last row must arrive from the header as a number.
  test.each([
    { name: 'a refused token', fault: undefined, warning: { kind: 'auth', isAuth: true } },
    { name: 'a sign-in page', fault: signInPage, warning: { kind: 'auth' } },
    {
      name: 'a spent quota, with its end,',
      fault: { status: 429, headers: { 'ratelimit-reset': '1900000000' }, json: {} },
      warning: { kind: 'rate-limit', isAuth: false, resetAt: 1_900_000_000 },
    },
  ])('$name is never an empty list', async ({ fault, warning }) => {
    const tracker = create()
    tracker.add('AB-1')
    await using world = await start(providerId, tracker)
    if (fault) world.hosts.intercept('https', fault)
    else tracker.standIn.token = 'another'
    expect(await world.list()).toMatchObject({ items: [], fetchFailed: true, warnings: [warning] })
  })

  test('an aborted read of the own issues is a cancellation, not its first pages', async () => {
    const tracker = create()
    for (const key of ['AB-1', 'AB-2', 'AB-3']) tracker.add(key)
    tracker.standIn.pageSize = 1
    await using world = await start(providerId, tracker)
    const controller = new AbortController()
    // Lets the first page through and aborts during the second, yet still answers that request
    // normally. The error must therefore come from the signal and not from a broken response.
    world.hosts.intercept(tracker.isIssueList, (_request, usual) => (controller.abort(), usual()), { skip: 1 })
    const result = await (
      await world.integration()
    ).searchMyIssuesWithTruncationResult(undefined, controller.signal, world.target.connectionId)
    expect(result).toMatchObject({ error: { name: 'CancellationError' } })
  })

  test('a named project that is new is found, and one that does not exist is said to be missing', async () => {
    const tracker = create()
    tracker.add('AB-1')
    await using world = await start(providerId, tracker)
    // Makes the projects known before NEW exists. The next call succeeds only if an unknown name
    // causes the projects to be looked up again; it also shows that 'new' matches the key NEW.
    await world.list()
    tracker.add('NEW-1')
    expect(ids(await world.list({ project: 'new' }))).toEqual(['NEW-1'])
    const missing = await world.list({ project: 'GONE' })
    expect(missing.warnings).toMatchObject([{ kind: 'not-found', selector: { kind: 'project', value: 'GONE' } }])
    // A missing project is a definite answer, so it gives a warning but doesn't count as a failed
    // fetch.
    expect(missing.fetchFailed).toBeUndefined()
  })

  test('a batch tells found, missing and changed issues apart', async () => {
    const tracker = create()
    tracker.add('AB-1', { isClosed: true })
    const second = tracker.add('AB-2')
    await using world = await start(providerId, tracker)
    // `key` is the caller's own spelling and `identifier` the one sent to the tracker. They differ
    // for 'ab-1'.
    const targets = ['ab-1', 'AB-2', 'AB-9'].map((key) => ({ key, identifier: key.toUpperCase(), ...tracker.resource }))
    const first = await world.service.getIssuesBatch({ ...world.target, targets })
    expect(first).toMatchObject({
      warnings: [],
      items: [{ issue: { closed: true } }, { issue: { closed: false } }, { key: 'AB-9' }],
    })
    expect(first.items[2]?.issue).toBeUndefined()

    // Only AB-2 changes between the two batches, so only its etag may differ.
    second.touch()
    // Pairs etags with targets by index, which relies on the batch answering in the order of its
    // targets, missing ones included.
    const known = targets.map((target, index) => ({ ...target, etag: first.items[index]?.etag }))
    const again = await world.service.getIssuesBatch({ ...world.target, targets: known })
    // A server has no cheap read.
    expect(again.items.map(({ unchanged }) => unchanged)).toEqual([
      providerId !== 'jira-server' || undefined,
      undefined,
      undefined,
    ])
    expect(again.items.map(({ etag }, index) => etag === known[index]?.etag)).toEqual([true, false, true])
  })

  test('project keys become links, which are built once and stay while the tracker is down', async () => {
    const tracker = create()
    tracker.add('AB-1')
    await using world = await start(providerId, tracker)
    const integration = await world.integration()
    // Two calls at the same time must share one build. `toBe` compares identity, so an equal but
    // separately built array would fail.
    const [links, shared] = await Promise.all([integration.autolinks(), integration.autolinks()])
    expect(links[0]).toMatchObject({ prefix: 'AB-', url: `${tracker.issuePath}/AB-<num>` })
    expect(shared).toBe(links)
    world.hosts.intercept('https', 'cut')
    expect(await integration.autolinks()).toBe(links)
  })
})

describe('Jira', () => {
  test('a project that is gone reads as empty and loses its links', async () => {
    const jira = createJira()
    for (const key of ['AB-1', 'CD-1']) jira.addIssue(key)
    await using world = await start('jira', { standIn: jira, address: jira.url })
    // A project can give several rows with the same prefix, hence the set.
    const prefixes = async () => [
      ...new Set((await (await world.integration()).autolinks()).map(({ prefix }) => prefix)),
    ]
    // Builds the links while both projects exist. The list read comes before the second check
    // because links are otherwise kept, as the shared test above shows; that read has to discover
    // that CD is gone.
    expect(await prefixes()).toEqual(['AB-', 'CD-'])
    jira.projects = jira.projects.filter(({ key }) => key !== 'CD')
    expect(await world.list()).toMatchObject({ items: [{ id: 'AB-1' }], warnings: [] })
    expect(await prefixes()).toEqual(['AB-'])
  })

  test('projects that could not be listed at first come with the next page', async () => {
    const jira = createJira()
    for (const key of ['AB-1', 'CD-1', 'EF-1']) jira.addIssue(key)
    // The page size applies to projects as well: three projects need a second page starting at 2,
    // and that request fails once. The first list thus knows only AB and CD.
    jira.pageSize = 2
    await using world = await start('jira', { standIn: jira, address: jira.url })
    world.hosts.intercept('project/search?startAt=2', { status: 500, json: {} }, { times: 1 })
    const options = { includeAllAssignees: true, itemsPerPage: 2 }
    const first = await world.list(options)
    // `hasMore` is false, but the cursor still works and `fetchFailed` tells the caller that using
    // it is worthwhile.
    expect(first).toMatchObject({ items: { length: 2 }, fetchFailed: true, hasMore: false })
    expect(await world.list({ ...options, cursor: first.cursor })).toMatchObject({
      items: [{ id: 'EF-1' }],
      warnings: [],
    })
  })

  test('a project that is too large for one read asks for a narrower scope', async () => {
    const jira = createJira()
    // Eleven issues at one a page exceed the limit by one: the read stops after ten pages and
    // keeps their ten rows.
    for (let number = 1; number <= 11; number++) jira.addIssue(`AB-${number}`)
    jira.pageSize = 1
    await using world = await start('jira', { standIn: jira, address: jira.url })
    expect(await world.list({ includeAllAssignees: true })).toMatchObject({
      items: { length: 10 },
      warnings: [{ omission: { recovery: 'narrow-scope' } }],
    })
  })

  test('one token on two sites keeps them apart', async () => {
    const sites = [createJira({ site: 'one' }), createJira({ site: 'two' })]
    for (const [index, site] of sites.entries()) site.addIssue(`S${index}-1`)
    // Both sites are reached through one shared host, so requests are handed to the site whose
    // `cloudId` is in the path. A request that names neither gets a 404.
    const gateway: StandIn = {
      hostNames: ['api.atlassian.com'],
      handle: (request) =>
        sites.find(({ cloudId }) => request.url.pathname.includes(cloudId))?.handle(request) ?? { status: 404 },
    }
    // Uses `startConnected` directly, since `start` makes a single connection and this test needs
    // two in one world.
    await using world = await startConnected([...sites, gateway])
    for (const [index, { token, url }] of sites.entries()) {
      const connectionId = await world.connect('jira', token, url)
      expect(ids(await world.service.listIssueTrackerIssuesPage({ providerId: 'jira', connectionId }))).toEqual([
        `S${index}-1`,
      ])
    }
  })

  test('the autolink rows are whole or absent, and a project without a key has none', async () => {
    const jira = createJira({ server: 'https://tools.example.com' })
    jira.addIssue('AB-1')
    // The key is a blank, not an empty string, so a check for mere presence would let it through
    // as a prefix.
    jira.projects.push({ id: '7', key: ' ', name: 'Nameless' })
    await using world = await start('jira-server', { standIn: jira, address: jira.url })
    // The result is a pair of owner and rows, or undefined; the fallback lets the destructuring
    // yield undefined, and the assertion fail, instead of throwing.
    const [owner, references] = (await world.service.getJiraAutolinks(world.target)) ?? []
    expect([owner?.id, references?.map(({ prefix }) => prefix)]).toEqual(['jira-server', ['AB-', 'AB-']])
    // With the project list failing, the whole result must be absent, so that a caller can't
    // mistake a part for all links.
    world.hosts.intercept('/project', { status: 503 })
    expect(await world.service.getJiraAutolinks(world.target)).toBeUndefined()
  })
})

describe('Linear', () => {
  test('issues that the person made count only when they are synced with GitHub', async () => {
    const linear = createLinear()
    // With nobody assigned, having created the issue is the person's only tie to it, and the sync
    // alone decides whether it counts.
    const made = { assignee: null, creator: linear.me }
    linear.addIssue('AB-1', made)
    linear.addIssue('AB-2', {
      ...made,
      syncedWith: [{ id: 's', service: 'github', metadata: { owner: 'o', repo: 'r', number: 0 } }],
    })
    linear.addIssue('AB-3', { ...made, syncedWith: [{ id: 'j', service: 'jira' }] })
    await using world = await start('linear', { standIn: linear })
    // The number 0 can't name a GitHub issue, so the owner is dropped together with it. The sync
    // still makes the issue count, whereas AB-3, synced with Jira, stays out.
    expect((await world.list()).items).toMatchObject([
      { id: 'AB-2', syncedWith: [{ id: 's', owner: null, number: null }] },
    ])
    // The explicit filter asks for assigned issues, and AB-2 has no assignee.
    expect(ids(await world.list({ filters: ['assignee'] }))).toEqual([])
  })

  test('its workspace projects are listed and narrow a read', async () => {
    const linear = createLinear()
    const project = {
      id: 'p1',
      name: 'Launch',
      url: 'https://linear.app/acme/project/launch',
      status: { type: 'started' },
    }
    linear.projects.push(project)
    linear.addIssue('AB-1', { project })
    linear.addIssue('AB-2')
    await using world = await start('linear', { standIn: linear })
    expect((await world.service.listLinearProjects()).items).toMatchObject([
      { id: 'p1', providerId: 'linear', state: 'started' },
    ])
    expect(ids(await world.list({ linearProjects: ['p1'] }))).toEqual(['AB-1'])
    // An unknown project id must be named in a warning; an empty result alone would look like a
    // project without issues.
    expect((await world.list({ linearProjects: ['p2'] })).warnings).toMatchObject([
      { selector: { kind: 'linearProject' } },
    ])
  })
})

test("Trello lists the person's cards of all boards with their lists as states, and finds one by link or number", async () => {
  const trello = createTrello()
  // Without a last activity this card must still be listed, after card 2, and still get a creation
  // date.
  const card = trello.addCard('Roadmap', { dateLastActivity: undefined })
  trello.addCard('Support')
  trello.addCard('Support', { members: [] })
  const archived = trello.addCard('Roadmap', { closed: true })
  await using world = await start('trello', { standIn: trello })

  expect((await world.list()).items).toMatchObject([
    { id: '2', project: { name: 'Support' } },
    { id: '1', closed: false, providerState: { name: 'Doing' }, createdDate: new Date(1_600_000_000_000) },
  ])
  // Reading everybody's cards adds card 3, which has no members and was absent from the personal
  // list above.
  expect(ids(await world.list({ project: 'Support', includeAllAssignees: true })).sort()).toEqual(['2', '3'])
  // One target for each way of naming a card: a short link, a number on the board and a link that
  // doesn't exist. The archived card is absent from the lists but must be found here, as closed.
  const targets = [card.shortLink, String(archived.idShort), 'Missing1'].map((key) => ({
    key,
    identifier: key,
    resourceId: card.idBoard,
  }))
  const { items, warnings } = await world.service.getIssuesBatch({ ...world.target, targets })
  expect([items.map(({ issue }) => issue?.closed), warnings]).toEqual([[false, true, undefined], []])
  // The token may not appear in any address, since addresses easily end up in logs.
  expect(world.hosts.requests.some(({ url }) => url.href.includes('trello-token'))).toBe(false)
})
