/*
 * Runs the Jira client against a simulated Jira host, so that each test goes through the real
 * request code and checks either the returned records or what the host has stored. A test starts
 * its own world, adds issues to the fake Jira, calls the client and compares. Where the usual
 * answer isn't enough, an interceptor replaces or changes it. Two tests run once for the cloud and
 * once for a server, since the two differ in address, search route and paging.
 */
import { expect, test } from 'vitest'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { createJira } from '#test/kit/hosts/jira/jira.ts'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { JiraProviderApi } from './jira-provider-api.ts'

/**
 * Starts one host and a client wired to its HTTP layer, and returns both on the hosts object, so
 * that `await using` in a test disposes of them together.
 */
async function start(server?: string) {
  const jira = createJira({ server })
  const hosts = await startHosts([jira])
  const api = new JiraProviderApi({ request: createProviderRequest(hosts.http) })
  // A server is found by the `baseUrl` in the options, so its site input stays empty; a cloud site
  // is named by its id and address.
  const site = server ? {} : { resourceId: jira.cloudId, siteUrl: jira.url }
  return Object.assign(hosts, { jira, api, site, options: { token: jira.token, isPAT: true, baseUrl: server } })
}

const servers = [undefined, 'https://tools.example.com/jira']

test.each(servers)('an issue comes with its category, sprint and address (server: %s)', async (server) => {
  await using world = await start(server)
  const { jira, api, site, options } = world
  jira.addIssue('AB-1', {
    status: { name: 'Shipped', category: 'done' },
    sprint: 'Week 7, part 2',
    comments: ['a', 'b'],
  })
  expect((await api.getIssue({ ...site, key: 'AB-1' }, options)).data).toMatchObject({
    number: 'AB-1',
    url: `${jira.url}/browse/AB-1`,
    state: { name: 'Shipped', category: 'DONE' },
    sprints: [{ id: '7', name: 'Week 7, part 2', isActive: true }],
    commentCount: 2,
    project: { key: 'AB', resourceId: server ? null : jira.cloudId },
  })
})

test('a quote in a name adds no clause, and a name cannot leave its place in the path', async () => {
  await using world = await start()
  const { jira, api, site, options } = world
  // If a quote ended early, the text after it would be read as a further OR clause on the
  // assignee.
  const hostile = String.raw`x\" OR assignee = "account-ada`
  jira.addIssue('AB-1')
  jira.addIssue('AB-2', { assignee: undefined, comments: [`Ask ${hostile}`] })
  const user = { assignee: hostile, author: hostile, mention: hostile }
  const { data } = await api.getIssuesForProjects({ ...site, projectKeys: ['AB'], user }, options)
  expect(data.map(({ number }) => number)).toEqual(['AB-2'])

  // Clearing the log first makes the later check prove that the refused key caused no request, not
  // even the one for the fields.
  world.requests.length = 0
  await expect(api.getIssue({ ...site, key: '..' }, options)).rejects.toThrow('cannot be used')
  expect(world.requests).toEqual([])
})

test('issues that cannot be read are named, and the rest of the page is kept', async () => {
  await using world = await start()
  const { jira, api, site, options } = world
  jira.addIssue('AB-1')
  jira.addIssue('AB-2', { created: 'never' })
  // The added null makes three rows: one readable, one with a bad date and one without a key.
  // Hence a total of 2 with a single key, and `complete: false`.
  world.intercept('search/jql', async (_request, usual) => ({
    json: { issues: [...((await usual()).json as { issues: [] }).issues, null] },
  }))
  const { data, metadata } = await api.getIssuesForCurrentUser(site, options)
  expect(data).toHaveLength(1)
  expect(metadata?.failures?.[0]).toMatchObject({
    message: expect.stringMatching(
      /^Skipped Jira issues that could not be read: AB-2 \('never' is not a date\), result 3 \(/,
    ),
    skippedItems: { keys: ['AB-2'], total: 2, complete: false },
  })
})

test.each([
  { answer: { startAt: 100, total: 102 }, pageInfo: { hasNextPage: false, endCursor: '102' } },
  { answer: { startAt: 100, total: 103 }, pageInfo: { hasNextPage: true, endCursor: '102' } },
  { answer: { startAt: undefined, total: undefined }, pageInfo: { hasNextPage: true, endCursor: '2' } },
])('a full page of a server with $answer goes on as $pageInfo', async ({ answer, pageInfo }) => {
  await using world = await start(servers[1])
  for (const key of ['AB-1', 'AB-2']) world.jira.addIssue(key)
  world.intercept('search?', async (_request, usual) => ({ json: { ...((await usual()).json as object), ...answer } }))
  // The cursor 'junk' reads as offset 0. The third case therefore ends at 0 + 2 = 2, while the
  // others count from the answer's own `startAt`, 100 + 2 = 102.
  expect((await world.api.getIssuesForCurrentUser({ pageSize: 2, cursor: 'junk' }, world.options)).pageInfo).toEqual(
    pageInfo,
  )
})

test('an answer given to a stranger is a refusal, not an empty list', async () => {
  await using world = await start()
  // The status is a success and the list is empty, so the login header is the one sign of the
  // refusal.
  world.intercept('search/jql', { headers: { 'x-seraph-loginreason': 'AUTHENTICATED_FAILED' }, json: { issues: [] } })
  await expect(world.api.getIssuesForCurrentUser(world.site, world.options)).rejects.toMatchObject({ status: 401 })
})

test.each(servers)('labels, components and the status are written (server: %s)', async (server) => {
  await using world = await start(server)
  const { jira, api, site, options } = world
  const stored = jira.addIssue('AB-1')
  const { data: issue } = await api.getIssue({ ...site, key: 'AB-1' }, options)
  await api.setIssueLabels({ issue, labels: [{ name: 'urgent' }] }, options)
  await api.setIssueComponents({ issue, components: [{ id: '5' }] }, options)
  await api.setIssueStatus({ issue, status: { id: '31' } }, options)
  expect(stored).toMatchObject({ labels: ['urgent'], components: [{ id: '5' }], status: { name: '31' } })
  await expect(api.setIssueStatus({ issue, status: {} }, options)).rejects.toThrow('requires a status "id"')
  // An issue without a project doesn't tell which site it belongs to, so the write is refused.
  await expect(api.setIssueLabels({ issue: { id: '1' }, labels: [] }, options)).rejects.toThrow('requires a "project"')
})
