import { chmodSync, existsSync } from 'node:fs'
import { assert, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import type { StandIn } from '#test/kit/hosts/stand-in.ts'
import { cloneRepository, createRepository } from '#test/kit/repositories.ts'
import { createTaskForAgent } from '#backend/tasks/launch/task-creation.ts'
import { openProviderPage } from '../handlers/provider/testing/provider-page.ts'

// The limit of a test is three times that of a single poll. A poll that fails can thus report what
// it last saw before the whole test is cut off.
vi.setConfig({ testTimeout: 180_000 })
const soon = { timeout: 60_000 }

async function start(...others: StandIn[]) {
  const github = new GitHubStandIn()
  const page = await openProviderPage([github, ...others])
  const connectionId = await page.connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  onTestFinished(() => expect(github.faults).toEqual([]))
  const { app, root } = page
  const taskOf = async (id: string) => (await app.getTask(id))!

  /** Adds a task with a worktree on a branch, in a clone of a repository on the host. Pushes go to a folder. */
  async function addWorktreeTask(path: string, branch: string, host = 'github.com') {
    const repository = await createRepository()
    // The repository has to outlive this function, so it is disposed of when the test ends and not
    // at the end of this block.
    onTestFinished(() => repository[Symbol.dispose]())
    const pushUrl = await repository.addRemote()
    // Sets the default branch of the remote locally, without asking it. The next line gives
    // `origin` an address that Git cannot use here.
    await repository.git('remote', 'set-head', 'origin', 'main')
    await repository.git('remote', 'set-url', 'origin', `https://${host}/${path}.git`)
    // Without a push address of its own, `origin` would push to the address on the host that was
    // set one line above.
    await repository.git('remote', 'set-url', '--push', 'origin', pushUrl)
    const folder = await repository.addWorktree(branch)
    const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
    await app.updateRepo(repoId, { trusted: true })
    // The worktree was made with Git alone, so its id is only known from a discovery. The branch
    // name picks it out, which works because a branch is checked out in one worktree.
    const worktreeId = (await root.git.worktreeDiscover(repoPath, repoId)).find((one) => one.branch === branch)!.id
    const { id: taskId } = await app.createTask(branch, '')
    await app.addTaskWorktree(taskId, repoId, worktreeId)
    // `--allow-empty` moves the head without any change to a file, while files that were staged
    // before still go in. The result is the hash of the new head, ready to be used as `headSha`.
    async function commit() {
      await repository.git('-C', folder, 'commit', '--quiet', '--allow-empty', '-m', 'Work')
      return repository.git('-C', folder, 'rev-parse', 'HEAD')
    }
    return { repository, folder, repoId, worktreeId, taskId, commit }
  }

  // For tests that need a link but no worktree: nothing here has a branch by which a pull request
  // could be found.
  async function addLinkedTask(url: string) {
    const { id } = await app.createTask('Linked', '')
    await app.addTaskLink(id, { url })
    return id
  }

  return { ...page, github, connectionId, taskOf, addWorktreeTask, addLinkedTask }
}

/** Moves a repository. The host still answers at the old address. */
function moveRepository(github: GitHubStandIn, path: string, owner: string, name: string): void {
  // The one repository object is renamed in place and entered under the new path as well. A pull
  // request that a test changes later therefore shows the change at both addresses.
  github.addUser(owner)
  const repository = Object.assign(github.addRepository(path), { owner, name })
  github.repositories.set(`${owner}/${name}`, repository)
  // A pull request names the repository of its head by path. Left alone, it would still point to
  // the old owner and name after the move.
  for (const pullRequest of repository.pullRequests) github.update(pullRequest, { headRepository: `${owner}/${name}` })
}

test('a pushed branch finds its pull request and its issue, and after the merge the worktree can go', async () => {
  const { github, app, provider, root, taskOf, addWorktreeTask } = await start()
  const issue = github.addIssue('acme/app', { title: 'It breaks' })
  // The number in the branch name is what leads to the issue: for issue 1 the branch is
  // `fix/1-breakage`. The correlation found further down has the source `branch-name` for this
  // reason.
  const branch = `fix/${issue.number}-breakage`
  const { repository, folder, repoId, worktreeId, taskId, commit } = await addWorktreeTask('acme/app', branch)
  // Nothing is fetched in this test, so the remote branch `release` is put in place by hand. It is
  // the base of the pull request and must be detected as the merge target.
  await repository.git('update-ref', 'refs/remotes/origin/release', 'main')
  // Two pull requests that must not be attached although their branch has the right name: one is
  // merged already, the other comes from a repository of somebody else. The list expected after
  // the push has exactly one entry.
  github.addPullRequest('acme/app', { headRef: branch, state: 'MERGED', title: 'An earlier branch of that name' })
  github.addPullRequest('acme/app', { headRef: branch, headRepository: 'mallory/app', author: 'mallory' })
  const headSha = await commit()
  // The commit was made past the app, so the event is sent by hand. The poll makes sure that the
  // state before the push, a baseline without a hash, is stored before the push happens.
  root.events.emit('git-changed', { repoPath: folder, scopes: ['refs'] })
  await expect.poll(() => root.db.getPushBaseline(worktreeId), soon).toMatchObject({ sha: null })

  const pullRequest = github.addPullRequest('acme/app', { headRef: branch, headSha, baseRef: 'release', title: 'Mend' })
  // No refresh is asked for after this push. The link has to appear as a consequence of the push
  // itself.
  await root.git.push(folder, { publish: true })
  await expect
    .poll(async () => (await taskOf(taskId)).prLinks, soon)
    .toMatchObject([{ title: 'Mend', repoId, headSha }])

  const url = `https://github.com/acme/app/pull/${pullRequest.number}`
  const checkout = { worktreeId, branch }
  // The answers come in the order of the questions, and a worktree that is not known gets an
  // answer with nulls instead of failing the whole batch.
  const [answer, missing] = await provider.getWorktreeCorrelationsBatch([
    { repoId, worktreeId },
    { repoId, worktreeId: 'none' },
  ])
  expect(missing).toEqual({ repoId, worktreeId: 'none', taskId: null, correlations: null })
  const correlations = 'correlations' in answer! ? answer.correlations! : undefined
  expect(correlations?.pullRequests.filter((found) => found.checkout)).toMatchObject([
    { source: 'attached-link', linkUrls: [url], branchMatched: true, checkout },
  ])
  expect(correlations?.issues).toMatchObject([{ source: 'branch-name', entry: { issue: { title: 'It breaks' } } }])
  expect(await root.git.readMergeTargets(folder, branch)).toMatchObject({ detected: 'origin/release' })

  github.update(pullRequest, { state: 'MERGED' })
  // The branch vanishes from the remote, as it often does after a merge. The link must keep its
  // checkout all the same.
  await repository.git('push', '--quiet', 'origin', '--delete', branch)
  expect(await app.refreshTaskProviderData(taskId)).toMatchObject({ status: 'refreshed', changedLinks: 1 })
  const held = { links: [{ url, checkout }] }
  expect(await provider.getTaskPrLinkCheckouts(taskId)).toEqual(held)
  expect(await provider.getTaskPrLinkCheckoutsBatch(['none', taskId])).toEqual([{ links: [] }, held])
  expect(await app.inspectTaskWorktrees(taskId)).toMatchObject([
    { mergedPullRequest: { url, baseRemotes: ['origin'] } },
  ])

  // One commit beyond the merged head is work that the pull request does not contain, so the
  // worktree no longer counts as merged. The reset to `headSha` takes that commit away again
  // before the task is archived.
  await commit()
  expect((await app.inspectTaskWorktrees(taskId))[0]).not.toHaveProperty('mergedPullRequest')
  await repository.git('-C', folder, 'reset', '--quiet', '--hard', headSha)
  await app.archiveTask(taskId, { deleteWorktrees: true, deleteBranches: true })
  // `git branch --list` prints nothing for a branch that is gone. Archiving deletes in the
  // background, hence the poll; the folder must be gone by then too.
  await expect.poll(() => repository.git('branch', '--list', branch), soon).toBe('')
  expect(existsSync(folder)).toBe(false)
})

test('a worktree holds a merged pull request also when its host brought the branch up to date, squashed and deleted it', async () => {
  const { github, app, provider, root, addWorktreeTask } = await start()
  const { repository, folder, repoId, worktreeId, taskId, commit } = await addWorktreeTask('acme/app', 'topic')
  const remote = await repository.git('remote', 'get-url', '--push', 'origin')
  // The host's address leads nowhere here.
  vi.spyOn(root.git, 'fetch').mockImplementation(async () => {
    // Only `main` is brought over. The deletion of `topic` on the remote therefore does not reach
    // the clone by this path.
    await repository.git('fetch', '--quiet', remote, 'main:refs/remotes/origin/main')
  })
  // This test needs a real file: the squashed commit on `main` has another hash than the branch,
  // and only the content shows that they belong together.
  writeFiles(folder, { 'total.txt': '42' })
  await repository.git('-C', folder, 'add', '--all')
  const pullRequest = github.addPullRequest('acme/app', { headRef: 'topic', headSha: await commit() })
  await app.addTaskLink(taskId, { url: `https://github.com/acme/app/pull/${pullRequest.number}` })
  await root.git.push(folder, { publish: true })

  // A second clone plays the part of the host: it moves `main` on, squashes the branch into it and
  // pushes, without the first clone hearing of it.
  const onHost = await cloneRepository(remote)
  onTestFinished(() => onHost[Symbol.dispose]())
  await onHost.commit({ 'README.md': '# Moved on' }, 'Main moves')
  // `--squash` only stages the changes of the branch. The commit after it writes them to `main`,
  // with no link to the commits of `topic`.
  await onHost.git('merge', '--quiet', '--squash', 'origin/topic')
  await onHost.commit({}, 'Squashed')
  // `main` is pushed and `:topic` deletes the branch in the same command.
  await onHost.git('push', '--quiet', 'origin', 'main', ':topic')
  // The head that the host reports is a hash that no commit in this clone has, as happens when the
  // host itself added a commit to the branch.
  github.update(pullRequest, { state: 'MERGED', headSha: 'f'.repeat(40) })
  expect(await app.refreshTaskProviderData(taskId)).toMatchObject({ status: 'refreshed' })
  // Comparing hashes finds nothing, so at first the link has no checkout. It has to appear after
  // the correlations were asked for, which is why the answer is polled below and not read once.
  expect(await provider.getTaskPrLinkCheckouts(taskId)).toEqual({ links: [] })
  await provider.getWorktreeCorrelationsBatch([{ repoId, worktreeId, taskId }])
  const readCheckouts = () => provider.getTaskPrLinkCheckouts(taskId)
  await expect.poll(readCheckouts, soon).toMatchObject({ links: [{ checkout: { worktreeId } }] })
})

test('a branch stays on its host while nobody can tell whether that would close a pull request', async () => {
  const { github, app, hosts, root, record, addWorktreeTask } = await start()
  const { repository, folder, taskId, commit } = await addWorktreeTask('acme/app', 'topic')
  github.addPullRequest('acme/app', { headRef: 'topic', headSha: await commit(), author: 'grace' })
  // The host fails from before the push, so that a read set off by the push cannot learn of the
  // open pull request either.
  hosts.intercept('/graphql', { status: 503 })
  await root.git.push(folder, { publish: true })
  // Without it, the local branch stays as well.
  await repository.git('branch', 'copy', 'topic')
  // Recording starts before the task is archived, so that a notice sent early is not missed.
  const notices = record('task-cleanup-failed')
  await app.archiveTask(taskId, { deleteWorktrees: true, deleteBranches: true, deleteRemoteBranches: true })
  await expect.poll(() => notices, soon).toMatchObject([{ failures: [{ remoteReason: 'pull-requests-unknown' }] }])
  const pushUrl = await repository.git('remote', 'get-url', '--push', 'origin')
  // The folder is asked directly, because `origin` itself would be read from its address on the
  // host. The branch must still be there.
  expect(await repository.git('ls-remote', '--heads', pushUrl, 'topic')).toContain('topic')
})

test('a landed branch stays on its host while its repository is hidden from the connected account', async () => {
  const { app, root, record, addWorktreeTask } = await start()
  const { repository, folder, taskId, commit } = await addWorktreeTask('acme/hidden', 'topic')
  await commit()
  await root.git.push(folder, { publish: true })
  const pushUrl = await repository.git('remote', 'get-url', '--push', 'origin')
  // Lands the branch on `main` in the folder, and the fetch after it updates `origin/main` here.
  // For Git alone the branch is merged now; only the unanswered question about pull requests keeps
  // it on the host.
  await repository.git('push', '--quiet', pushUrl, 'topic:main')
  await repository.git('fetch', '--quiet', pushUrl, 'main:refs/remotes/origin/main')
  const notices = record('task-cleanup-failed')
  await app.archiveTask(taskId, { deleteWorktrees: true, deleteBranches: true, deleteRemoteBranches: true })
  // The refusal concerns the remote branch alone: the worktree is deleted as asked.
  await expect.poll(() => existsSync(folder), soon).toBe(false)
  await expect.poll(() => notices, soon).toMatchObject([{ failures: [{ remoteReason: 'pull-requests-unknown' }] }])
  expect(await repository.git('ls-remote', '--heads', pushUrl, 'topic')).toContain('topic')
})

// With the list read, the open pull request is named as the reason, also after the repository has
// moved. Without the list the reason is that nobody knows.
test.each([
  { listed: true, remoteReason: 'open-pull-request' },
  { listed: true, remoteReason: 'open-pull-request', moved: true },
  { listed: false, remoteReason: 'pull-requests-unknown' },
])('a merged branch stays on its host while the next pull request of a stack may go into it: %j', async (expected) => {
  const { github, app, hosts, root, record, addWorktreeTask } = await start()
  const { repository, folder, taskId, commit } = await addWorktreeTask('acme/app', 'lower')
  github.addPullRequest('acme/app', { headRef: 'lower', headSha: await commit(), state: 'MERGED' })
  // The branch has a merged pull request of its own, which would let it go. This second one is
  // open and has `lower` as its base, so deleting `lower` would pull the base away from under it.
  github.addPullRequest('acme/app', { headRef: 'upper', baseRef: 'lower' })
  if (expected.moved) moveRepository(github, 'acme/app', 'guild', 'app')
  await root.git.push(folder, { publish: true })
  // Fails only the search that lists pull requests. It has to be set before the forced read in the
  // next line, which would otherwise fill the list.
  if (!expected.listed) hosts.intercept('searchPullRequestsPage', { status: 503 })
  await root.providerData.reads.listAllPullRequestsComplete({ forceRefresh: true })
  const notices = record('task-cleanup-failed')
  await app.archiveTask(taskId, { deleteWorktrees: true, deleteBranches: true, deleteRemoteBranches: true })
  await expect.poll(() => notices, soon).toMatchObject([{ failures: [{ remoteReason: expected.remoteReason }] }])
  const pushUrl = await repository.git('remote', 'get-url', '--push', 'origin')
  expect(await repository.git('ls-remote', '--heads', pushUrl, 'lower')).toContain('lower')
})

test('the reconcile finds a pull request from a fork, and leaves alone one that was set aside', async () => {
  const { github, app, provider, root, taskOf, addWorktreeTask } = await start()
  const { taskId, commit } = await addWorktreeTask('ada/app', 'topic')
  // Both pull requests share this head and differ in their base and title, so the head alone
  // cannot tell the wanted one from the unwanted one.
  const head = { headRef: 'topic', headRepository: 'ada/app', headSha: await commit() }
  github.addPullRequest('acme/app', { ...head, title: 'From the fork' })
  const unwanted = github.addPullRequest('acme/app', { ...head, baseRef: 'release' })
  // The address differs from the usual form in its capitals and in the trailing `/files`. It must
  // be recognised as the same pull request nevertheless.
  await app.setAsideTaskLink(taskId, { url: `https://github.com/ACME/app/pull/${unwanted.number}/files` })
  await root.refresher.tick()
  // The one entry is the link that was set aside, which stays on the task as an archived one. The
  // pull request from the fork is not attached yet.
  expect((await taskOf(taskId)).prLinks).toHaveLength(1)

  // Asking for the correlations of the task comes before the second round, and that round attaches
  // the pull request from the fork. The archived link must not come back to life.
  await provider.getTaskLinkCorrelations([{ taskId, kind: 'issue' }])
  await root.refresher.tick()
  expect((await taskOf(taskId)).prLinks).toMatchObject([
    { bindingState: 'archived' },
    { title: 'From the fork', headIsFork: true, bindingState: 'live' },
  ])
})

test('with nobody looking a merge makes a task done, and wakes the task that waits for it', async () => {
  const { github, app, root, taskOf, addWorktreeTask } = await start()
  const { taskId, commit } = await addWorktreeTask('acme/app', 'topic')
  const pullRequest = github.addPullRequest('acme/app', { headRef: 'topic', headSha: await commit() })
  await root.taskStages.setExplicitStage(taskId, 'review', { source: 'agent' })
  const { id: waiting } = await app.createTask('Afterwards', '')
  // The second task waits for the first one and has no link of its own, so only the change of the
  // first task's stage can wake it.
  await app.setTaskStage(waiting, 'on-hold', { wake: { on: 'task-done', taskId } })
  // A round with the pull request still open must change neither task. Without this check, a task
  // that woke too early would go unnoticed.
  await root.refresher.tick()
  expect([root.taskStages.getStage(taskId).stage, (await taskOf(waiting)).status]).toEqual(['review', 'on-hold'])

  github.update(pullRequest, { state: 'MERGED' })
  // The round is the only thing that reads the host here; no page asks for the task's provider
  // data.
  await root.refresher.tick()
  await expect.poll(() => taskOf(waiting), soon).toMatchObject({ status: 'active', notices: [{ detail: 'task-done' }] })
})

test('a branch finds its merge request on a self-hosted GitLab', async () => {
  const gitlab = new GitLabStandIn('https://git.example.com')
  const { app, provider, connect, taskOf, addWorktreeTask } = await start(gitlab)
  await connect('gitlabSelfHosted', 'git.example.com', gitlab.addToken('glpat-ada', 'ada'))
  // The path has three parts, because a GitLab project can lie in a group within a group. The
  // repository cannot be taken as a plain pair of owner and name.
  const { taskId, worktreeId } = await addWorktreeTask('acme/web/app', 'topic', 'git.example.com')
  gitlab.addMergeRequest('acme/web/app', { author: 'grace', title: 'Lab', sourceBranch: 'topic' })
  expect(await app.refreshTaskProviderData(taskId)).toMatchObject({ status: 'refreshed', branchChanged: true })
  expect((await taskOf(taskId)).prLinks).toMatchObject([{ providerId: 'gitlabSelfHosted', title: 'Lab' }])
  expect(await provider.getTaskPrLinkCheckouts(taskId)).toMatchObject({ links: [{ checkout: { worktreeId } }] })
})

test('links to a self-hosted GitLab follow their merge request and their issue when the project is moved', async () => {
  const gitlab = new GitLabStandIn('https://git.example.com')
  const { app, connect, taskOf, addWorktreeTask } = await start(gitlab)
  await connect('gitlabSelfHosted', 'git.example.com', gitlab.addToken('glpat-ada', 'ada'))
  const { taskId } = await addWorktreeTask('acme/web/app', 'topic', 'git.example.com')
  const { project } = gitlab.addMergeRequest('acme/web/app', { sourceBranch: 'topic' })
  gitlab.addIssue('acme/web/app')
  // GitLab counts merge requests and issues separately within a project, so the first of each has
  // number 1 and both addresses end in `/1`.
  const urlsIn = (path: string) => ['merge_requests', 'issues'].map((kind) => `${gitlab.url}/${path}/-/${kind}/1`)
  for (const url of urlsIn('acme/web/app')) await app.addTaskLink(taskId, { url })

  // The project is renamed in place, so the merge request and the issue move with it and keep
  // their numbers.
  project.fullPath = 'guild/app'
  await app.refreshTaskProviderData(taskId)
  const [mergeRequest, issue] = urlsIn('guild/app')
  // The two kinds of link follow differently: the link to the merge request takes on the new
  // address, while that to the issue gets it in `movedTo`.
  expect(await taskOf(taskId)).toMatchObject({
    prLinks: [{ url: mergeRequest }],
    issueLinks: [{ movedTo: { url: issue } }],
  })
})

test('an issue is read from a GitLab that calls itself by another name than the one it is reached by', async () => {
  const gitlab = new GitLabStandIn('https://git.example.com')
  const { app, provider, connect, addLinkedTask } = await start(gitlab)
  await connect('gitlabSelfHosted', 'git.example.com', gitlab.addToken('glpat-ada', 'ada'))
  const { iid } = gitlab.addIssue('acme/app', { title: 'Off by one' })
  const url = `${gitlab.url}/acme/app/-/issues/${iid}`
  Object.assign(gitlab, { url: 'http://gitlab.internal:8080' })
  const taskId = await addLinkedTask(url)
  await app.refreshTaskProviderData(taskId)
  const [found] = await provider.getTaskLinkCorrelations([{ taskId, kind: 'issue' }])
  expect(found).toMatchObject({ issues: { issues: [{ entry: { issue: { title: 'Off by one' } } }] } })
})

test('a new task knows what lies on a self-hosted GitLab, also when it was added as a plain link', async () => {
  const gitlab = new GitLabStandIn('https://git.example.com')
  const { app, root, connect, taskOf } = await start(gitlab)
  await connect('gitlabSelfHosted', 'git.example.com', gitlab.addToken('glpat-ada', 'ada'))
  const issue = gitlab.addIssue('acme/web/app', { description: 'It is off by one' })
  const mergeRequest = gitlab.addMergeRequest('acme/web/app')
  const project = `${gitlab.url}/acme/web/app/-`
  const urls = [`${project}/issues/${issue.iid}`, `${project}/merge_requests/${mergeRequest.iid}`]

  // The links come without any hint: their kind is a plain `url` and they name no provider. What
  // they are has to be found out from the address and the connected hosts.
  const links = urls.map((url) => ({ url, kind: 'url' as const, providerId: null }))
  const { task } = await app.launchTask({ prompt: 'Mend it', repos: [], links })
  const request = { prompt: 'Mend it', links: urls.map((url) => ({ url })), relationship: {} }
  // The second way to create a task, as an agent does from its session `s`. Both ways must lead to
  // the same links and notes, so the loop checks them alike.
  const ofAgent = await createTaskForAgent(root.launchParts, 's', request)
  for (const taskId of [task.id, ofAgent.taskId]) {
    expect(await taskOf(taskId)).toMatchObject({
      issueLinks: [{ url: urls[0], title: issue.title }],
      prLinks: [{ url: urls[1], providerId: 'gitlabSelfHosted' }],
    })
    // The description of the issue has to reach the files of the task, so that an agent can read
    // it there.
    const notes = root.db.listTaskFiles(taskId).map(({ content }) => content)
    expect(notes).toContainEqual(expect.stringContaining('It is off by one'))
  }
})

test('the pull requests of one host are there while another hangs, and its own follow when it answers', async () => {
  const gitlab = new GitLabStandIn('https://git.example.com')
  const { github, provider, hosts, connect, record, addWorktreeTask } = await start(gitlab)
  await connect('gitlabSelfHosted', 'git.example.com', gitlab.addToken('glpat-ada', 'ada'))
  const worktrees = [
    await addWorktreeTask('acme/app', 'topic'),
    await addWorktreeTask('acme/lab', 'topic', 'git.example.com'),
  ]
  github.addPullRequest('acme/app', { headRef: 'topic', title: 'Hub' })
  gitlab.addMergeRequest('acme/lab', { author: 'grace', title: 'Lab', sourceBranch: 'topic' })
  // Each worktree becomes a list that starts with the providers whose answer is incomplete, or
  // `undefined` if there are none, followed by the titles found.
  const readTitles = async () => {
    const answers = await provider.getWorktreeCorrelationsBatch(
      worktrees.map(({ repoId, worktreeId }) => ({ repoId, worktreeId })),
    )
    return answers.map((answer) => {
      const { pullRequests, pullRequestCompleteness } = 'correlations' in answer ? answer.correlations! : assert.fail()
      return [
        pullRequestCompleteness?.incompleteProviderIds,
        ...pullRequests.map(({ entry }) => entry.pullRequest.title),
      ]
    })
  }
  const changes = record('provider-correlations-changed')
  const answered = Promise.withResolvers<void>()
  // Holds back each request to GitLab until `answered` is resolved, and then lets the usual answer
  // through.
  hosts.intercept('git.example.com', (_, usual) => answered.promise.then(usual))

  // This must return while GitLab still hangs. The worktree on GitHub is complete, and the other
  // has no titles but names the host that is missing, so an empty list is not mistaken for a final
  // one.
  expect(await readTitles()).toEqual([[undefined, 'Hub'], [['gitlabSelfHosted']]])
  // The waiting requests must stay open. Had they been given up, the late answer would be lost and
  // the titles would need new requests.
  expect(hosts.requests.some(({ wasGivenUp }) => wasGivenUp)).toBe(false)
  answered.resolve()
  // The event tells those who show the list that it is worth reading again; the titles are read
  // only after it has come.
  await expect.poll(() => changes.length, soon).toBeGreaterThan(0)
  await expect.poll(readTitles, soon).toEqual([
    [undefined, 'Hub'],
    [undefined, 'Lab'],
  ])
})

test('with nobody looking a check ends: the task wakes, and the watching session gets one report', async () => {
  const { github, app, root, taskOf, addLinkedTask } = await start()
  const pullRequest = github.addPullRequest('acme/app')
  // A check without a conclusion is still running. Giving it one later, on the same object, ends
  // it.
  const check = github.addCheck(pullRequest, { name: 'unit', conclusion: null })
  // Older than the watch, so it belongs to the baseline and must not be reported.
  github.addComment(pullRequest, { author: 'grace', body: 'Said before the watch' })
  const url = `https://github.com/acme/app/pull/${pullRequest.number}`
  const taskId = await addLinkedTask(url)
  const at = new Date().toISOString()
  // The session is written straight to the database and is never started. It only has to exist,
  // with this task, so that reports can land in its inbox.
  root.db.saveSessionMetadata({ id: 's', adapterId: 'agent', createdAt: at, lastActiveAt: at, label: 's', taskId })
  const reports = () => root.db.listInboxItems('s').map(({ payload }) => (payload as { text: string }).text)
  const request = {
    bindingId: root.db.listTaskLinks(taskId)[0]!.id,
    events: ['check-logs', 'reviews', 'comments'] as const,
  }
  expect(await root.prWatch.watch('s', taskId, request)).toMatchObject({
    kind: 'watching',
    state: expect.stringContaining('checks: pending on'),
  })
  await app.setTaskStage(taskId, 'on-hold', { wake: { on: 'ci', prUrl: url } })
  // Nothing has changed since the watch and the hold began, so this round must neither wake the
  // task nor send a report.
  await root.refresher.tick()
  expect([(await taskOf(taskId)).status, reports()]).toEqual(['on-hold', []])

  Object.assign(check, { conclusion: 'FAILURE', log: 'compiling\nexpected 1, got 2\n' })
  await root.refresher.tick()
  // The second round sees the same failed check again. As exactly one report is expected below, it
  // must not lead to another.
  await root.refresher.tick()
  await expect
    .poll(() => taskOf(taskId), soon)
    .toMatchObject({
      status: 'active',
      ciFailing: true,
      notices: [{ kind: 'woke', detail: 'ci-failed', linkUrl: url }],
    })
  // The seven characters are the shortened hash of the head. `[^]*` also matches line breaks, so
  // the quoted line of the log may stand anywhere further down.
  expect(reports()).toEqual([
    expect.stringMatching(/^PR #1: checks failed on \w{7} \(unit\)\.\n[^]*> expected 1, got 2/),
  ])

  // The first review of all must wake it: "no reviews" is a baseline too.
  await app.setTaskStage(taskId, 'on-hold', { wake: { on: 'review', anyPr: true } })
  // The review below must come after the baseline is stored. Otherwise it would be part of the
  // baseline and could not wake the task.
  await expect.poll(() => root.holds.awaitsReviewBaseline(taskId), soon).toBe(false)
  // Written by the connected account itself. Two texts are added here, yet the report must count
  // one new comment.
  github.addComment(pullRequest, { author: 'ada', body: 'My own' })
  github.addReview(pullRequest, { author: 'grace', state: 'CHANGES_REQUESTED', body: 'Please\nadd a test' })
  github.update(pullRequest)
  await root.refresher.tick()
  await expect.poll(async () => (await taskOf(taskId)).notices, soon).toMatchObject([{ detail: 'changes-requested' }])
  // The review was written on two lines and has to appear on one: `Please\nadd a test` becomes
  // `Please add a test`.
  expect(reports()[1]).toMatch(/grace requested changes; 1 new comment[^]*- grace \(review, .*\): Please add a test/)

  // A merge ends the watch: there is one last report, and the session has no watch left. Asking
  // again for the same pull request then gives `ended` and starts nothing.
  github.update(pullRequest, { state: 'MERGED' })
  await root.refresher.tick()
  expect([reports().slice(2), root.prWatch.list('s')]).toEqual([[expect.stringContaining('merged')], []])
  expect(await root.prWatch.watch('s', taskId, request)).toMatchObject({ kind: 'ended', status: 'merged' })
})

test('right after a push, a task can wait for checks that began when its pull request was read already', async () => {
  const { github, app, root, taskOf, addLinkedTask } = await start()
  const pullRequest = github.addPullRequest('acme/app')
  const taskId = await addLinkedTask('https://github.com/acme/app/pull/1')
  // The stored copy must say `none` before the check is added. If the first read came later, it
  // would see the check and the test would prove nothing.
  await expect.poll(async () => (await taskOf(taskId)).prLinks[0]?.checks, soon).toBe('none')
  github.addCheck(pullRequest, { conclusion: null })
  // The stored copy still says that there are no checks. Putting the task on hold has to read the
  // pull request again, and so finds the one that is pending.
  await app.setTaskStage(taskId, 'on-hold', { wake: { on: 'ci', anyPr: true } })
  expect(await taskOf(taskId)).toMatchObject({ status: 'on-hold', prLinks: [{ checks: 'pending' }] })

  // Those of the next push begin later than Orvane reads it.
  pullRequest.checks = []
  // The new head has no checks yet. This must not count as passed, or the task would wake before
  // the checks have even begun.
  github.push(pullRequest)
  await root.refresher.tick()
  await expect.poll(async () => (await taskOf(taskId)).prLinks[0]?.checks, soon).toBe('none')
  github.addCheck(pullRequest)
  github.update(pullRequest)
  await root.refresher.tick()
  // Only now, with a finished check on the new head, may the wait end.
  await expect.poll(async () => (await taskOf(taskId)).notices, soon).toMatchObject([{ detail: 'ci-passed' }])
})

test('checks that the token may not read are unknown, and not absent', async () => {
  const { github, taskOf, addLinkedTask } = await start()
  // This takes the list of scopes from the token, and the checks can then not be read through it.
  github.tokens.get('ghp_ada')!.scopes = null
  github.addCheck(github.addPullRequest('acme/app'), { conclusion: 'FAILURE' })
  const taskId = await addLinkedTask('https://github.com/acme/app/pull/1')
  const mergeQueue = { status: 'none' }
  // A failed check does exist, so `none` would be wrong; null says that it is not known. The rest
  // of the pull request is read all the same, as the merge queue shows.
  await expect.poll(async () => (await taskOf(taskId)).prLinks, soon).toMatchObject([{ mergeQueue, checks: null }])
})

test('many links travel in one request, and a failing or limiting host is named', async () => {
  const { github, app, provider, hosts, root } = await start()
  const { id: taskId } = await app.createTask('Many', '')
  for (let number = 1; number <= 12; number++) {
    // Pull requests 1 to 11 exist, while the twelfth link leads to none. The link is stored
    // directly in the database, past the call of the app that adds links.
    if (number < 12) github.addPullRequest('acme/app', { author: 'grace' })
    root.db.attachTaskLink(taskId, { url: `https://github.com/acme/app/pull/${number}`, provider: 'github' })
  }
  // The result of `intercept` takes the failure away again, and is called once the first answer
  // was checked.
  const mend = hosts.intercept('/graphql', { status: 500 })
  // Two failures that must stay apart: a host that does not answer is named in the completeness,
  // whereas a task that does not exist gets an error in its own place in the list.
  expect(
    await provider.getTaskLinkCorrelations([
      { taskId, kind: 'pr' },
      { taskId: 'none', kind: 'pr' },
    ]),
  ).toMatchObject([
    { pullRequests: { pullRequests: [], pullRequestCompleteness: { incompleteProviderIds: ['github'] } } },
    { error: 'Task not found: none' },
  ])
  mend()

  // Requests from the failed attempt are counted already, so only the difference says how many the
  // refresh needed. Fewer than four for twelve links means that they were bundled.
  const before = hosts.requestsTo('pullRequest(').length
  expect(await app.refreshTaskLinks(taskId, 'pr', true)).toMatchObject({ status: 'refreshed', changedLinks: 11 })
  expect(hosts.requestsTo('pullRequest(').length - before).toBeLessThan(4)
  const [answer] = await provider.getTaskLinkCorrelations([{ taskId, kind: 'pr' }])
  // The host did answer this time, so the twelfth link is listed as unresolved and the host is no
  // longer called incomplete.
  expect(answer).toMatchObject({ pullRequests: { unresolvedLinks: [{ url: 'https://github.com/acme/app/pull/12' }] } })
  expect(answer).not.toHaveProperty('pullRequests.pullRequestCompleteness')

  github.remainingRequests = 0
  const { rateLimited } = await app.refreshTaskProviderData(taskId)
  expect(rateLimited).toMatchObject([{ providerId: 'github' }])
  // The wait must be a real one of more than half a minute, so that a caller does not ask again
  // right away.
  expect(rateLimited[0]!.retryAfterMs).toBeGreaterThan(30_000)
})

test('what Orvane writes on the host shows on the links at once, and a late read does not undo it', async () => {
  const { github, app, provider, root, connectionId, taskOf, addLinkedTask } = await start()
  // GitHub numbers issues and pull requests of a repository in one sequence, so the issue gets 1
  // and the pull request 2. The addresses and the writes below rely on this order.
  const [issue, pullRequest] = [github.addIssue('ada/app'), github.addPullRequest('ada/app')]
  const [issueUrl, prUrl] = ['https://github.com/ada/app/issues/1', 'https://github.com/ada/app/pull/2']
  const taskId = await addLinkedTask(issueUrl)
  await app.addTaskLink(taskId, { url: prUrl })
  const target = { providerId: 'github', connectionId, owner: 'ada', repo: 'app' } as const
  // Taken while the issue is still open and stored only after it was closed, this copy plays a
  // read that was overtaken by the write.
  const late = (await root.links.snapshots.captureLinkSnapshot('github', 'issue', issueUrl))!
  const identity = { ...target, number: 1, expectedNodeId: issue.id }

  await provider.writeIssue({ ...identity, action: 'set-state', state: 'closed', reason: 'completed' })
  // The copy gets a fresh time, so its age alone does not give it away. The link must stay closed
  // nevertheless.
  root.db.refreshLinkSnapshot('issue', issueUrl, 'github', { ...late, capturedAt: Date.now() })
  expect((await taskOf(taskId)).issueLinks).toMatchObject([{ state: 'closed' }])
  await provider.deleteIssue({ ...identity, confirmed: true })
  // The link outlives the issue and shows that it was deleted.
  expect((await taskOf(taskId)).issueLinks).toMatchObject([{ state: 'deleted' }])

  await app.setTaskStage(taskId, 'on-hold', { wake: { on: 'pr-closed', prUrl } })
  // The merge names the pull request, head and base it expects, so it is meant for exactly the
  // state that was seen before.
  const expected = { expectedNodeId: pullRequest.id, expectedHeadSha: pullRequest.headSha, expectedBaseRef: 'main' }
  await provider.writePullRequest({ ...target, ...expected, number: 2, action: 'merge', mergeMethod: 'squash' })
  expect((await taskOf(taskId)).prLinks).toMatchObject([{ merged: true }])
  // A merge also ends a wait for `pr-closed`. No round of the refresher is run here: the write
  // itself has to wake the task.
  await expect.poll(async () => (await taskOf(taskId)).notices, soon).toMatchObject([{ detail: 'merged' }])
})

test('a pull request that is refreshed shows as it is now, also where the list of all was read a moment ago', async () => {
  const { github, app, provider, root, addLinkedTask } = await start()
  const pullRequest = github.addPullRequest('ada/app', { author: 'ada' })
  const taskId = await addLinkedTask('https://github.com/ada/app/pull/1')
  // Fills the list of all pull requests with the old head, before the host moves on. It is the
  // stale source that must not win below.
  await provider.listAllPullRequests()
  github.push(pullRequest)
  github.update(pullRequest, { queueEntry: { state: 'QUEUED', enqueuedAt: pullRequest.updatedAt } })
  await app.refreshTaskLinks(taskId, 'pr', true)
  const entry = { pullRequest: { headSha: pullRequest.headSha, mergeQueue: { status: 'queued' } } }
  const read = async () => (await provider.getTaskLinkCorrelations([{ taskId, kind: 'pr' }]))[0]
  // The refreshed link must win over the older entry in the list, both for the head and for the
  // merge queue.
  expect(await read()).toMatchObject({ pullRequests: { pullRequests: [{ entry }] } })
  // After the list itself was read anew, the answer must still be the same, whichever of the two
  // it is taken from.
  await root.providerData.reads.listAllPullRequestsComplete({ forceRefresh: true })
  expect(await read()).toMatchObject({ pullRequests: { pullRequests: [{ entry }] } })
})

// A change of the name alone and a change of the owner alone, each with the other part kept.
test.each([
  ['is renamed', 'acme', 'shop'],
  ['moves to another owner', 'guild', 'app'],
])(
  'a link follows its pull request when the repository %s, and so does a task that waits for that',
  async (_, owner, name) => {
    const { github, app, root, taskOf, addWorktreeTask } = await start()
    const { taskId, commit } = await addWorktreeTask('acme/app', 'topic')
    const pullRequest = github.addPullRequest('acme/app', { headRef: 'topic', headSha: await commit() })
    const url = 'https://github.com/acme/app/pull/1'
    await app.addTaskLink(taskId, { url })
    // The wait is stored with the address from before the move. It has to find the pull request
    // when that is merged under its new address.
    await app.setTaskStage(taskId, 'on-hold', { wake: { on: 'pr-closed', prUrl: url } })
    const { number } = github.addIssue('acme/app')
    await app.addTaskLink(taskId, { url: `https://github.com/acme/app/issues/${number}` })

    moveRepository(github, 'acme/app', owner, name)
    await app.refreshTaskProviderData(taskId)
    await root.refresher.tick()
    // As the pull request takes number 1, the issue gets 2. The link to the pull request changes
    // its address, while the one to the issue keeps its own and points to the new one through
    // `movedTo`.
    const moved = { url: `https://github.com/${owner}/${name}/pull/1`, state: 'open' }
    const movedTo = { url: `https://github.com/${owner}/${name}/issues/${number}` }
    const issueLinks = [{ identifier: `${number}`, movedTo }]
    // The move itself must not look like a closed pull request, so the task is still on hold here.
    expect(await taskOf(taskId)).toMatchObject({ status: 'on-hold', prLinks: [moved], issueLinks })

    github.update(pullRequest, { state: 'MERGED' })
    await app.refreshTaskLinks(taskId, 'pr', true)
    await expect.poll(async () => (await taskOf(taskId)).notices, soon).toMatchObject([{ detail: 'merged' }])
  },
)

test('a fork that was cloned under a name of the SSH configuration finds its pull request', async () => {
  // A small `ssh` that answers any call with `hostname github.com`. The test thus does not depend
  // on the SSH configuration of the machine.
  using folder = temporaryFolder({ ssh: '#!/bin/sh\necho "hostname github.com"\n' })
  chmodSync(`${folder.path}/ssh`, 0o755)
  const { app, github, root, taskOf, addWorktreeTask } = await start()
  // It would put the system's `ssh` first again.
  await root.launching.loginShell.captureLoginShellPath()
  // The folder goes to the front of the path, so that its `ssh` is found before that of the
  // system.
  vi.stubEnv('PATH', `${folder.path}:${process.env.PATH}`)
  const { taskId, repository } = await addWorktreeTask('ada/app', 'topic')
  // `github.com-work` is no real host but a name that only the SSH configuration can resolve.
  // Taken literally, it would match no connected host.
  await repository.git('remote', 'set-url', 'origin', 'git@github.com-work:ada/app.git')
  // The pull request lies in `acme/app` while the clone knows only the fork `ada/app`, so it has
  // to be found through its head.
  github.addPullRequest('acme/app', { headRef: 'topic', headRepository: 'ada/app', title: 'Mend' })
  await app.refreshTaskProviderData(taskId)
  expect((await taskOf(taskId)).prLinks).toMatchObject([{ title: 'Mend' }])
})
