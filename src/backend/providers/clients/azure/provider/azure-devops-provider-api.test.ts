/*
 * Runs the provider API against a simulated Azure DevOps host that keeps state. The tests put
 * projects, pull requests and work items into that host, call the API, and then check the result,
 * the stored state or the requests that were sent. The start helper wires host, request function
 * and API together, and its return value also disposes of the hosts. Interceptions stand for
 * failures that the host wouldn't produce by itself, such as a lost answer or a status of 500.
 */
import { expect, test } from 'vitest'
import { type AzureDevOpsOptions, createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { projectIdOf, repositoryIdOf } from '#test/kit/hosts/azure-devops/azure-state.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { readAllProviderPages } from '#backend/providers/clients/core/collection-reads.ts'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { createAzureDevOpsProviderApi } from './azure-devops-provider-api.ts'

/**
 * The space and the '#' are deliberate test data: unescaped in an address, the '#' would cut off
 * the rest as a fragment.
 */
const repo = { namespace: 'acme', project: 'My Web', name: 'a#b' }
const repoPath = 'acme/My Web/a#b'

async function start(options?: AzureDevOpsOptions) {
  const azure = createAzureDevOps(options)
  const hosts = await startHosts([azure])
  const request = createProviderRequest(hosts.http)
  const api = createAzureDevOpsProviderApi({ request, token: azure.token, isPAT: true, baseUrl: options?.server })
  // Reads by number with the remote addresses included. The tests hand the result to the writing
  // methods as their pull request.
  const read = async (number: number) =>
    (await api.getPullRequestForRepo({ repo, number, includeRemoteInfo: true })).data
  // Passing on the disposer lets 'await using' stop the hosts even when an expectation fails.
  return { azure, hosts, api, read, [Symbol.asyncDispose]: hosts[Symbol.asyncDispose] }
}

test('projects and pull requests are read to their last page', async () => {
  await using t = await start()
  for (let n = 0; n < 250; n++) t.azure.addProject(`acme/P${n}`)
  for (let n = 0; n < 6; n++)
    t.azure.addPullRequest(repoPath, { status: n < 4 ? 'active' : n < 5 ? 'completed' : 'abandoned' })

  const projects = await readAllProviderPages((cursor?: string) =>
    t.api.getAzureProjects({ namespace: 'acme', cursor }),
  )
  // The 250 projects from the loop and 'My Web', which came with the pull requests. The Set counts
  // each id once, so a page read twice can't make up for one that was lost.
  expect(new Set(projects.data.map(({ id }) => id)).size).toBe(251)
  const listed = await readAllProviderPages((page?: number) =>
    t.api.getPullRequestsForRepo({ repo, page, pageSize: 2, states: ['OPEN', 'MERGED'] }),
  )
  // Numbers 1 to 4 are active, 5 is completed and 6 abandoned. The first page of two holds 6 and
  // 5, of which only 5 is kept, and reading must still go on: whether a page is full is judged
  // before the states are filtered.
  expect(listed.data.map(({ number }) => number)).toEqual([5, 4, 3, 2, 1])
})

test('a repository that fails or fills its page is named, and costs the others nothing', async () => {
  await using t = await start()
  // Two pull requests fill the page of two for the first repository, the second repository has
  // one, and the third doesn't exist.
  for (const path of [repoPath, repoPath, 'acme/Web/app']) t.azure.addPullRequest(path)
  const repos = [repo, { ...repo, project: 'Web', name: 'app' }, { ...repo, name: 'gone' }]
  const { data, metadata } = await t.api.getPullRequestsForRepos({ repos, pageSize: 2 })
  expect(data).toHaveLength(3)
  // The missing repository is reported as a failure. The full one is an omission, since more could
  // follow, and its rows are still part of the data.
  expect(metadata).toMatchObject({
    completeness: 'partial',
    failures: [{ kind: 'not-found', scope: { repositoryId: 'acme/My Web/gone' } }],
    omissions: [{ scope: { repositoryId: repoPath } }],
  })

  const projects = ['Web', 'My Web'].map((project) => ({ namespace: 'acme', project }))
  // The repository lies in 'My Web', so 'Web' is never asked. Two rows don't fill the default
  // page, which makes the answer complete.
  expect(await t.api.getPullRequestsForProjects({ projects, repo })).toMatchObject({
    data: [{ number: 2 }, { number: 1 }],
    metadata: { completeness: 'complete' },
  })
  // The second repository below has no project. That is found before anything is sent, so even the
  // valid first one causes no request.
  const sent = t.hosts.requests.length
  await expect(t.api.getPullRequestsForRepos({ repos: [repo, { namespace: 'acme', name: 'x' }] })).rejects.toThrow(
    'requires a "project"',
  )
  expect(t.hosts.requests).toHaveLength(sent)
})

test('an old server is asked for its versions once per token, and merges with them', async () => {
  await using t = await start({ server: 'https://tfs.example.com', maxVersion: 5.1 })
  const stored = t.azure.addPullRequest(repoPath, { fork: t.azure.addRepository('acme/Forks/app') })
  const pullRequest = await t.read(1)
  expect(pullRequest.headRepository?.remoteInfo?.cloneUrlHTTPS).toBe('https://tfs.example.com/acme/Forks/_git/app')
  await t.api.mergePullRequest({ pullRequest, mergeStrategy: 'SQUASH' })
  expect(stored).toMatchObject({ status: 'completed', mergeStrategy: 'squash' })

  await t.api.getPullRequestForRepo({ repo, number: 1 }, { token: t.azure.addToken('other') })
  // One request for each of the two tokens: the read and the merge with the first token share
  // theirs.
  expect(t.hosts.requestsTo(({ method }) => method === 'OPTIONS')).toHaveLength(2)
})

test.each([
  { change: { mergeStatus: 'conflicts' }, message: 'Could not merge pull request' },
  { change: { mergeStatus: 'rejectedByPolicy' }, message: 'Could not merge pull request' },
  { change: { status: 'abandoned' }, message: 'Could not merge pull request' },
  { change: { headSha: 'f'.repeat(40) }, message: 'source branch has been modified' },
])('a merge that did not happen is a failure: $change', async ({ change, message }) => {
  await using t = await start()
  const stored = t.azure.addPullRequest(repoPath)
  const pullRequest = await t.read(1)
  // The change is made after the read, so the merge is attempted with a pull request that is out
  // of date. That is how the last case gets a head that no longer matches.
  Object.assign(stored, change)
  await expect(t.api.mergePullRequest({ pullRequest })).rejects.toThrow(message)
})

test('a merge whose answer is lost is sent once', async () => {
  await using t = await start()
  t.azure.addPullRequest(repoPath)
  const pullRequest = await t.read(1)
  // The merge may have taken effect although its answer never arrives, so sending it again could
  // act twice.
  t.hosts.intercept(({ method }) => method === 'PATCH', 'cut-after')
  await expect(t.api.mergePullRequest({ pullRequest })).rejects.toThrow('fetch failed')
  expect(t.hosts.requestsTo(({ method }) => method === 'PATCH')).toHaveLength(1)
})

test('labels are added before others are removed, and changes are asked for after the comment that names them', async () => {
  await using t = await start()
  const stored = t.azure.addPullRequest(repoPath, { labels: ['a/b', 'keep'] })
  const pullRequest = await t.read(1)
  // Taken after the read, so that the slice at the end covers only the requests of the calls
  // below.
  const before = t.hosts.requests.length

  // Keeps 'keep', adds 'c' and thereby drops 'a/b', whose slash has to be escaped in the address
  // of the removal.
  await t.api.setPullRequestLabels({ pullRequest, labels: [pullRequest.labels![1]!, { id: 'c', name: 'c' }] })
  await t.api.requestPullRequestChanges({ pullRequest, comment: 'Not yet' })
  expect(stored).toMatchObject({ labels: ['keep', 'c'], reviewers: [{ vote: -5 }] })
  await t.api.approvePullRequest({ pullRequest })
  // The approval replaces the earlier vote of -5 and leaves one reviewer entry.
  expect(stored.reviewers).toEqual([{ person: t.azure.me, vote: 10 }])
  // POST adds 'c' and DELETE removes 'a/b'. GET finds the user's id, POST writes the comment and
  // PUT the vote. The last PUT is the approval, which needs no second GET because the id is cached
  // by then.
  expect(t.hosts.requests.slice(before).map(({ method }) => method)).toEqual([
    'POST',
    'DELETE',
    'GET',
    'POST',
    'PUT',
    'PUT',
  ])
})

test("only people's general comments are listed, and each can be edited by its id", async () => {
  await using t = await start()
  const author = t.azure.me
  // The first thread drops out because it belongs to a file, and 'Voted' because it is a system
  // comment. Only 'Tpyo' is left, so the first id in the list is the one to edit.
  const threads = [
    { file: '/a.ts', comments: [{ author, content: 'On a line' }] },
    {
      comments: [
        { author, content: 'Voted', isSystem: true },
        { author, content: 'Tpyo' },
      ],
    },
  ]
  t.azure.addPullRequest(repoPath, { threads })
  const list = async () => (await t.api.getCommentsForPullRequest({ repo, pullRequestNumber: 1 })).data
  await t.api.editComment({ commentId: (await list())[0]!.id, body: 'Typo' })
  expect(await list()).toMatchObject([{ body: 'Typo', author: { name: author.name } }])
})

test("one denied administrative right makes no administrator, and a repository's files are read as bytes", async () => {
  await using t = await start()
  // A single denied bit must be enough to lose isAdmin, while pushing and creating webhooks stay
  // allowed.
  const stored = t.azure.addRepository(repoPath, { deniedPermissionBits: [2048], files: { '/a b.txt': 'text' } })
  const [id, projectId] = [repositoryIdOf(stored), projectIdOf(stored.project)]
  expect((await t.api.getPermissionsForRepos({ namespace: 'acme', repos: [{ id, projectId }] })).data).toEqual({
    [`${projectId}/${id}`]: { canPush: true, canCreateWebhook: true, isAdmin: false },
  })
  expect(await (await t.api.getFileContents({ repo, path: '/a b.txt', ref: 'abc' })).data.text()).toBe('text')
})

test("a type whose states can't be read is listed by its closing date", async () => {
  await using t = await start()
  t.azure.addWorkItem('acme/Web', { type: 'Bug' })
  t.azure.addWorkItem('acme/Web', { type: 'Bug', state: 'Closed', closedAt: t.azure.tick() })
  t.azure.addWorkItem('acme/Web', { state: 'Removed' })
  // With no states for Bug, the two bugs are told apart by closing date: the first has none and is
  // listed, the second has one and is not. The third item has another type, whose states can be
  // read, and is left out by its state.
  t.hosts.intercept('/Bug/states', { status: 500 })
  const { data } = await t.api.getIssuesForAzureProject({ namespace: 'acme', project: 'Web' })
  expect(data.map(({ id }) => id)).toEqual(['1'])

  await t.api.updateIssue(data[0]!, [{ op: 'add', path: '/fields/System.Description', value: 'More' }])
  expect(t.azure.workItems[0]?.fields).toEqual({ 'System.Description': 'More' })
})
