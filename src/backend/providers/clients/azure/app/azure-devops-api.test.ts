import { describe, expect, test } from 'vitest'
import { type AzureDevOpsOptions, createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { brokenJson, signInPage } from '#test/kit/hosts/stand-in.ts'
import { readProvenanceOf } from '#common/providers/models/read-provenance.ts'
import { createFanOutGate } from '#backend/providers/integrations/git-host/commit-lookups.ts'
import { clientCall } from '#backend/providers/clients/testing/client-call.ts'
import { AzureWorkItemDescriptionsCache, AzureWorkItemStatesCache } from '../metadata/metadata-caches.ts'
import { createAzureDevOpsApi } from './azure-devops-api.ts'
import type { WorkItemPageSearch } from './work-item-search.ts'

const repo = { namespace: 'acme', project: 'Web', name: 'app' }
const project = { id: 'p', name: 'Web', resourceId: 'o', resourceName: 'acme' }
const oldServer = { server: 'https://tfs.example.com/tfs', maxVersion: 5.1 }

/**
 * Starts a host and a client with fresh caches, so no test sees what another has cached. Options
 * choose the server integration, no options the cloud. The result carries the dispose method of
 * the hosts, which is why callers bind it with `await using`.
 */
async function start(options?: AzureDevOpsOptions) {
  const azure = createAzureDevOps(options)
  const hosts = await startHosts([azure])
  const api = createAzureDevOpsApi(hosts.context, new AzureWorkItemStatesCache(), new AzureWorkItemDescriptionsCache())
  const call = clientCall(options ? 'azure-devops-server' : 'azureDevOps', azure.token, azure.baseUrl)
  return { azure, hosts, api, call, [Symbol.asyncDispose]: hosts[Symbol.asyncDispose] }
}

describe.each([
  ['the cloud service', undefined],
  ['an old server', oldServer],
])('on %s', (_, options) => {
  test('a work item comes with its description, and its state category says whether it is closed', async () => {
    await using t = await start(options)
    // The description holds markup but no text, so the body has to come from the repro steps
    // instead.
    const fields = { 'System.Description': '<div><br></div>', 'Microsoft.VSTS.TCM.ReproSteps': '<p>Click</p>' }
    // Numbers follow from the order: the bug is 1, the removed item 2, and the item in the other
    // project 3. Number 4 does not exist.
    const bug = t.azure.addWorkItem('acme/Web', { type: 'Bug', state: 'Resolved', fields })
    t.azure.addWorkItem('acme/Web', { state: 'Removed' })
    t.azure.addWorkItem('acme/Other')

    const issue = await t.api.getIssue(t.call, project, '1')
    expect(issue).toMatchObject({
      url: t.azure.workItemUrl(bug),
      state: 'opened',
      body: '<p>Click</p>',
      bodyField: 'Microsoft.VSTS.TCM.ReproSteps',
      providerState: { name: 'Resolved', category: 'IN_PROGRESS' },
    })
    expect(readProvenanceOf(issue)).toBeDefined()
    // The project name differs in case only and must still match. Item 2 also shows that a removed
    // item counts as closed.
    expect(await t.api.getIssue(t.call, { ...project, name: 'WEB' }, '2')).toMatchObject({ closed: true })
    // The project check must manage without a request for the list of projects.
    expect(t.hosts.requestsTo('_apis/projects')).toEqual([])
    // An item that exists in another project is an error, while a number that does not exist gives
    // undefined.
    await expect(t.api.getIssue(t.call, project, '3')).rejects.toThrow('3 is outside the requested project')
    expect(await t.api.getIssue(t.call, project, '4')).toBeUndefined()

    // The server is asked once for each of the two areas, although four items were read. The cloud
    // needs no discovery at all.
    const discoveries = t.hosts.requestsTo(({ method }) => method === 'OPTIONS').map(({ url }) => url.pathname)
    expect(discoveries).toEqual(options ? ['/tfs/acme/_apis/wit', '/tfs/acme/_apis/work'] : [])
  })

  test('a branch finds its active pull request before any closed one, else the one closed last', async () => {
    await using t = await start(options)
    // The ampersand would split a query string if the branch name were sent unescaped.
    const active = t.azure.addPullRequest('acme/Web/app', { branch: 'fix/a&b' })
    t.azure.addPullRequest('acme/Web/app', { branch: 'fix/a&b', status: 'abandoned' })
    t.azure.addPullRequest('acme/Web/app', { branch: 'old', status: 'completed', closedAt: '2026-03-01T00:00:00Z' })
    t.azure.addPullRequest('acme/Web/app', { branch: 'old', status: 'abandoned' })
    const fork = t.azure.addRepository('acme/Forks/app')
    // These pull requests come from a fork whose branches are also called `old` and `main`; they
    // must not be taken for those of the repository itself.
    for (const branch of ['old', 'main']) t.azure.addPullRequest('acme/Web/app', { branch, fork })

    expect(await t.api.getPullRequestForBranch(t.call, repo, 'fix/a&b')).toMatchObject({
      url: t.azure.pullRequestUrl(active),
      refs: { head: { branch: 'fix/a&b', sha: active.headSha, url: t.azure.repositoryUrl(active.repository) } },
    })
    // Number 3 has to win over the abandoned number 4, which was added after it.
    expect(await t.api.getPullRequestForBranch(t.call, repo, 'old')).toMatchObject({ id: '3', state: 'merged' })
    // Just the fork has a pull request from `main`, so there is nothing to find.
    expect(await t.api.getPullRequestForBranch(t.call, repo, 'main')).toBeUndefined()
    expect(await t.api.getPullRequestForBranch(t.call, { ...repo, name: 'gone' }, 'old')).toBeUndefined()
  })

  test("commits find their pull requests with one query, and a fork's with its own address", async () => {
    await using t = await start(options)
    const fork = t.azure.addRepository('acme/Forks/app-of-bob', { parent: t.azure.addRepository('acme/Web/app') })
    // A vote of -5 from a required reviewer has to come out as CHANGES_REQUESTED.
    const reviewers = [{ person: { name: 'Bob' }, vote: -5, isRequired: true }]
    const { headSha } = t.azure.addPullRequest('acme/Web/app', { fork, reviewers })

    // The second commit belongs to no pull request. It still gets an entry, with an undefined
    // value, so results stay in the order of the commits asked for.
    const results = await t.api.getPullRequestsForCommits(
      t.call,
      repo,
      [headSha, 'c'.repeat(40)],
      createFanOutGate(undefined),
    )
    const url = t.azure.repositoryUrl(fork)
    const refs = { isCrossRepository: true, head: { repo: 'app-of-bob', url, cloneHttps: url } }
    expect(results).toMatchObject([{ value: { reviewDecision: 'CHANGES_REQUESTED', refs } }, { value: undefined }])
    // Two commits, one query. This has to be counted before the single lookup below, which may
    // send a query of its own.
    expect(t.hosts.requestsTo('pullrequestquery')).toHaveLength(1)
    expect(await t.api.getPullRequestForCommit(t.call, repo, headSha)).toMatchObject({ refs })
    expect(await t.api.getRepositoryMetadata(t.call, { ...repo, project: 'Forks', name: fork.name })).toMatchObject({
      isFork: true,
      parent: { name: 'app', project: 'Web' },
    })
    expect(await t.api.getDefaultBranch(t.call, repo)).toMatchObject({ name: 'main' })
  })
})

test("a fork's address on another host is not taken", async () => {
  await using t = await start()
  const { branch, headSha } = t.azure.addPullRequest('acme/Web/app', { fork: t.azure.addRepository('acme/Forks/app') })
  // The web address names a foreign host, and the clone address the right host but another
  // organization. Neither may be used, yet the branch name must survive.
  t.hosts.intercept(({ url }) => url.pathname.startsWith('/acme/_apis/git/repositories/'), {
    json: { webUrl: 'https://evil.example.com/acme/x', remoteUrl: 'https://dev.azure.com/other/x' },
  })
  const head = (await t.api.getPullRequestForCommit(t.call, repo, headSha))?.refs?.head
  expect([head?.url, head?.cloneHttps, head?.branch]).toEqual([undefined, undefined, branch])
})

// A sign-in page with status 203 counts as a failed login although the status reports success. The
// last case breaks the connection, so the error is that of `fetch` itself.
test.each([
  { fault: { status: 401 }, error: { name: 'AuthenticationError', reason: 2 } },
  { fault: { ...signInPage, status: 203 }, error: { name: 'AuthenticationError', reason: 2 } },
  { fault: { status: 429 }, error: { name: 'ProviderRateLimitError' } },
  { fault: { status: 500 }, error: { name: 'ProviderFetchError' } },
  { fault: brokenJson, error: { name: 'UnexpectedResponseError' } },
  { fault: 'cut' as const, error: { message: 'fetch failed' } },
])('a failing host does not pass for a missing item: $error', async ({ fault, error }) => {
  await using t = await start()
  t.hosts.intercept('acme', fault)
  // Both lookups answer undefined for something that does not exist, so a failure has to reject to
  // be told apart from that.
  await expect(t.api.getIssue(t.call, project, '1')).rejects.toMatchObject(error)
  await expect(t.api.getPullRequestForBranch(t.call, repo, 'main')).rejects.toMatchObject(error)
})

// Dot segments are collapsed when a URL is parsed, so such a name would address a different path.
// The empty request list shows that not even discovery was sent.
test('a name that would lead elsewhere is refused before anything is sent', async () => {
  await using t = await start(oldServer)
  await expect(t.api.getPullRequestForCommit(t.call, { ...repo, name: '..' }, 'abc')).rejects.toThrow(
    "'..' cannot be used",
  )
  await expect(t.api.getIssue(t.call, { ...project, resourceName: '.' }, '1')).rejects.toThrow("'.' cannot be used")
  expect(t.hosts.requests).toEqual([])
})

describe('the work item search', () => {
  /** Starts a server whose three projects have such long workflows that each needs a query of its own. */
  async function startWithLongWorkflows(count: number) {
    const t = await start(oldServer)
    // A name has 82 to 84 characters, so the 200 states bring 16,690 characters to each project.
    const states = Object.fromEntries(
      Array.from({ length: 200 }, (_, n) => [`${n} ${'waiting '.repeat(10)}`, 'InProgress']),
    )
    // The quote in the second name also tests that project names are escaped in the query.
    const names = ['A', "B's", 'C']
    for (const name of names)
      t.azure.addProject(`acme/${name}`, { types: { Task: { ...states, Active: 'InProgress', Done: 'Completed' } } })
    for (let n = 0; n < count; n++) {
      // Since 101 is prime, the first 101 items get distinct hours in scrambled order; item 3 gets
      // 111 % 101 = 10. After that hours repeat, so with 800 items seven or eight share a time and
      // the order by id decides.
      const updatedAt = new Date(Date.UTC(2026, 1, 1, (n * 37) % 101)).toISOString()
      t.azure.addWorkItem(`acme/${names[n % 3]}`, { updatedAt, state: n % 10 === 0 ? 'Done' : 'Active' })
    }
    const search: WorkItemPageSearch = { workflowProjectNames: names, resolveProject: () => undefined, pageSize: 200 }
    return { ...t, search }
  }

  test('three partitions equal a plain sort, page after page, also when work items change meanwhile', async () => {
    await using t = await startWithLongWorkflows(800)
    // Newest first, then the higher id. The list is built before paging starts, so items added
    // later are not in it. Of 800 items 720 are active, which makes four pages of up to 200.
    const expected = t.azure.workItems
      .filter(({ state }) => state === 'Active')
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt) || b.id - a.id)
      .map(({ id }) => String(id))

    const found: string[] = []
    let cursor: string | undefined
    do {
      const page = await t.api.searchWorkItemsPage(t.call, 'acme', { ...t.search, cursor })
      found.push(...page.values.map(({ id }) => id))
      cursor = page.cursor
      // Dated after all the others, so it would shift the following pages if they were not tied to
      // the first snapshot.
      t.azure.addWorkItem('acme/A', { updatedAt: '2027-01-01T00:00:00Z' })
    } while (cursor)

    expect(found).toEqual(expected)
    const queries = t.hosts.requestsTo('/wiql').map(({ json }) => json.query as string)
    // One ranking query per project for all four pages together; later pages must not rank the
    // projects anew.
    expect(queries.filter((query) => query.includes('TeamProject'))).toHaveLength(3)
    // The first query has no date to refer to yet. Those after it are pinned to a moment, so that
    // all partitions describe the same state.
    expect(queries.slice(1).every((query) => query.includes(' ASOF '))).toBe(true)
    // Every tenth of the 800 items is done, which gives 80.
    expect(await t.api.countWorkItems(t.call, 'acme', { ...t.search, criteria: { state: 'closed' } })).toMatchObject({
      count: 80,
    })
  })

  // Each case spoils one field of an otherwise normal answer. The date with a quote must be
  // refused because it would become part of the next query, and a ranking that returns a single id
  // lacks the others asked for.
  test.each([
    { at: 'TeamProject', change: { asOf: "2026-06-01T12:00:00Z' OR '" }, message: 'no snapshot date' },
    { at: '[System.Id] IN', change: { workItems: [{ id: 2 }] }, message: 'incomplete work item search ranking' },
    { at: 'TeamProject', change: { workItems: undefined }, message: 'no work item query result' },
  ])('fails loudly with $message', async ({ at, change, message }) => {
    await using t = await startWithLongWorkflows(9)
    t.hosts.intercept(at, async (_, usual) => ({ json: { ...((await usual()).json as object), ...change } }))
    await expect(t.api.searchWorkItemsPage(t.call, 'acme', t.search)).rejects.toThrow(message)
  })

  test('a quote in a value stays a value, and a cursor serves its own query only', async () => {
    await using t = await start(oldServer)
    // If the quote ended the value, the rest would read as a condition that the untitled item
    // could meet too. A total of 2 shows that it did not.
    const text = "it's' OR [System.Title] <> '"
    t.azure.addWorkItem('acme/Web')
    for (const title of [text, text]) t.azure.addWorkItem('acme/Web', { title, tags: ['ui'] })
    const search = { projectNames: ['Web'], resolveProject: () => project, pageSize: 1 }
    const page = await t.api.searchWorkItemsPage(t.call, 'acme', { ...search, criteria: { text, labels: ['ui'] } })
    expect(page).toMatchObject({ totalCount: 2, hasMore: true })
    // The same search without its criteria is another query, so the cursor has to be rejected
    // rather than continue in the wrong list.
    await expect(t.api.searchWorkItemsPage(t.call, 'acme', { ...search, cursor: page.cursor })).rejects.toThrow(
      'different query',
    )
  })
})
