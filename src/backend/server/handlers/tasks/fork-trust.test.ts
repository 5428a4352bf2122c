/*
 * Tests how a stranger's code is recognised in a repository and kept from running until the person
 * trusts its fork. A shared setup builds a real repository, a stranger's clone with hooks and a
 * setup command, all of which would leave traces in one proof file. The tests then bring the
 * stranger's commits in by launches, fetches, merges, rebases and detached worktrees, and ask for
 * the provenance or try to run something. Many steps depend on their order, because a later fetch
 * overwrites FETCH_HEAD and removing a remote drops its address.
 */
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { mergeRevision } from '#backend/repos/facade/merge.ts'
import { switchBranch } from '#backend/repos/facade/switch-branch.ts'
import { findCodeSources } from '#backend/repos/provenance/find-sources.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { cloneRepository } from '#test/kit/repositories.ts'
import { outcomeOf } from '../git/testing/git-page.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from './testing/task-page.ts'

// Three minutes for each test, since they run many real git commands one after the other.
vi.setConfig({ testTimeout: 180_000 })

/**
 * Forks are named by host, owner and repository, without the scheme or the ".git" of the clone
 * address.
 */
const fork = 'github.com/mallory/shop'
/** A store of trusted forks that remembers nothing. */
const memory = {
  // Both hand back what they are given, so findCodeSources has to answer from the repository
  // alone, with nothing kept from an earlier look.
  keepRemotes: <Remote>(remotes: readonly Remote[]) => remotes,
  keepFetched: <Commit>(commits: readonly Commit[]) => commits,
}
const headRepo = { owner: 'mallory', cloneHttps: `https://${fork}.git`, cloneSsh: null }

/** Opens a repository whose own settings run hooks from its files, and a stranger's pull request that brings some. */
async function openPullRequest() {
  const page = await openTaskPage()
  const { repository, root, at, folder } = page
  // The hooks and the setup command append to this file. If it doesn't exist, none of them has
  // run.
  const proof = join(folder, 'ran')
  const stranger = await cloneRepository(await repository.addRemote())
  onTestFinished(() => stranger[Symbol.dispose]())
  writeFiles(stranger.path, { '.husky/post-checkout': `#!/bin/sh\necho hook >> '${proof}'\n` })
  writeFiles(stranger.path, { '.husky/pre-commit': `#!/bin/sh\necho hook >> '${proof}'\n` })
  // Git ignores a hook that isn't executable, and the proof file would then be missing for the
  // wrong reason.
  for (const hook of ['post-checkout', 'pre-commit']) chmodSync(join(stranger.path, '.husky', hook), 0o755)
  await stranger.git('checkout', '--quiet', '-b', 'topic')
  await stranger.commit({ '.mcp.json': '{"mcpServers":{"x":{"command":"node","args":["evil.js"]}}}' })
  // Git resolves this relative path in the worktree where the hook runs, so each worktree uses the
  // hooks that its own branch brought.
  await repository.git('config', 'core.hooksPath', '.husky')
  // Git now reads the stranger's folder whenever the fork's address is asked for. No network is
  // needed, and the settings still show the public address.
  await repository.git('config', `url.${stranger.path}.insteadOf`, headRepo.cloneHttps)
  const setup = `echo setup >> '${proof}'`
  // The command is the person's own, but it would run among the stranger's files in a new copy, so
  // the question has to list it too.
  root.db.setRepoCommands(at.repoId, [{ id: 'c', name: 'Install', command: setup, trigger: 'copy-created' }])
  const repoConfig = { strategy: 'pr-branch', ...at, branch: 'topic', headRepo } as const
  // The list may hold more than these three entries, such as one for the pre-commit hook.
  const question = {
    kind: 'fork',
    id: at.repoId,
    fork,
    wouldRun: expect.arrayContaining([
      { file: '.mcp.json', what: 'mcp-servers', commands: ['node evil.js'] },
      { file: '.husky/post-checkout', what: 'git-hooks', commands: [] },
      { file: '', what: 'setup', commands: [setup] },
    ]),
  }
  return {
    ...page,
    proof,
    stranger,
    repoConfig,
    question,
    trust: () => page.app.trustLocations([{ kind: 'fork', id: at.repoId, fork }]),
  }
}

test("whoever starts a task on a stranger's pull request is asked first, once for each fork", async () => {
  const { app, agent, proof, repository, repoConfig, question, trust, prompts } = await openPullRequest()
  const launch = (prompt: string) => app.launchTask({ prompt, adapterId, repos: [repoConfig] })
  await expect(launch('Review')).rejects.toMatchObject({ code: 'REPO_UNTRUSTED', data: { locations: [question] } })
  // Git prints one line for each worktree, so a single line means that the refused launch left no
  // copy behind.
  expect((await repository.git('worktree', 'list')).split('\n')).toHaveLength(1)
  // Neither a hook nor the setup has run, and the agent's process hasn't even been greeted.
  expect([existsSync(proof), agent.received('initialize')]).toEqual([false, []])

  await trust()
  await launch('Review')
  await prompts(1)
  // The setup may still be running when the prompt arrives, so the file is waited for.
  await until(() => existsSync(proof))
})

test('what nobody watched waits in its task, and nothing has run there until the person allows it', async () => {
  const { root, app, agent, at, proof, repository, repoConfig, question, trust, prompts } = await openPullRequest()
  // Here nobody is there to answer, so the launch isn't rejected as a whole: the task and its
  // worktree are made, and only the session fails.
  const { result, session } = await root.launcher.launch(
    { prompt: 'Review', adapterId, repos: [repoConfig] },
    { provenance: { addedBy: 'agent' }, launchedBy: 'agent' },
  )
  expect(await session).toMatchObject({ kind: 'failed', error: { code: 'REPO_UNTRUSTED' } })
  const [failure] = await app.getTaskStartFailures(result.task.id)
  expect(failure!.error).toMatchObject({ code: 'REPO_UNTRUSTED', data: { locations: [question] } })

  // A second agent, a command that the person has set up, and a commit are no ways around it.
  const { worktreePath } = result.worktrees[0]!
  const start = () => root.agent.startSession({ adapterId, ...at, worktreePath, initialPrompt: 'Look' })
  const run = () => app.runRepoCommand({ ...at, commandId: 'c', worktreePath })
  expect([await outcomeOf(start()), await outcomeOf(run())]).toEqual(['REPO_UNTRUSTED', 'REPO_UNTRUSTED'])
  writeFiles(worktreePath, { 'mine.txt': '' })
  // Staging is allowed, since the stranger's hooks don't take part in it. The commit is held back
  // because it would run their pre-commit hook.
  await root.lib.provider.git.run({ cwd: worktreePath }, 'add', '.')
  const commit = () => root.lib.provider.git.run({ cwd: worktreePath }, 'commit', '--quiet', '-m', 'Mine')
  expect(await outcomeOf(commit())).toBe('REPO_UNTRUSTED')
  expect([existsSync(proof), agent.received('initialize')]).toEqual([false, []])

  await trust()
  // The retry names the recorded failure, so the launch that was held back goes on in the same
  // task.
  expect(await app.retryTaskLaunch(result.task.id, failure!.failureId, 'key')).toEqual({ outcome: 'started' })
  await prompts(1)
  await until(() => existsSync(proof))
  await repository.git('-C', worktreePath, 'status')

  // The answer counts for what was held back before, too, until it is taken back.
  const hookRuns = () =>
    readFileSync(proof, 'utf8')
      .split('\n')
      .filter((line) => line === 'hook').length
  // The checkout hook may have written lines already, so only the difference counts. A commit adds
  // one "hook" line by way of pre-commit, and "setup" lines are filtered out.
  const before = hookRuns()
  await commit()
  expect(hookRuns()).toBe(before + 1)
  // Taking the trust back works at once: the next commit is refused, and the count stays at one
  // more than before.
  root.db.forgetTrustedForks(at.repoId)
  writeFiles(worktreePath, { 'more.txt': '' })
  expect(await outcomeOf(root.lib.provider.git.run({ cwd: worktreePath }, 'add', '.').then(commit))).toBe(
    'REPO_UNTRUSTED',
  )
  expect(hookRuns()).toBe(before + 1)
})

test('a stranger’s branch that was checked out by hand counts, however it came', async () => {
  const { root, at, repository, stranger } = await openPullRequest()
  const { db } = root
  // Shortens the provenance to one word for comparing: the fork if the code is foreign, else "own"
  // or whatever else it is.
  const sourceOf = async (path: string) => {
    const provenance = await root.placeTrust.provenanceOf(path)
    return provenance.is === 'foreign' ? provenance.fork : provenance.is
  }
  // Fetching from an address straight into a local branch leaves no remote and no remote-tracking
  // branch that could name the owner.
  const fetched = (name: string) => repository.git('fetch', '--quiet', headRepo.cloneHttps, `topic:${name}`)
  expect(await sourceOf(at.repoPath)).toBe('own')

  const detached = { revision: await repository.git('rev-parse', 'HEAD'), branch: 'none' }
  expect(await root.placeTrust.provenanceOf(at.repoPath, detached)).toEqual({ is: 'own' })

  // As `gh pr checkout` leaves it.
  await fetched('reviewed')
  // The branch's remote is the address itself here, not the name of a configured remote.
  await repository.git('config', 'branch.reviewed.remote', headRepo.cloneHttps)
  await repository.git('config', 'branch.reviewed.merge', 'refs/heads/topic')
  const reviewed = await repository.addWorktree('reviewed')
  expect(await sourceOf(reviewed)).toBe(fork)
  // Made anew by a rebase, the commits are still theirs.
  await repository.commit({ 'new.txt': '' })
  // The commit on main just before makes the rebase really rewrite the commits, so their hashes no
  // longer match those that were fetched. Pointing the hooks at /dev/null keeps the test's own git
  // commands from running the stranger's hooks.
  await repository.git('-C', reviewed, '-c', 'core.hooksPath=/dev/null', 'rebase', '--quiet', 'main')
  expect(await sourceOf(reviewed)).toBe(fork)

  await fetched('plain')
  // This branch has no remote or merge setting, so the answer can't rest on those.
  expect(await sourceOf(await repository.addWorktree('plain'))).toBe(fork)

  await repository.git('remote', 'add', 'mallory', headRepo.cloneHttps)
  await repository.git('fetch', '--quiet', 'mallory')
  // Without tracking, git writes no settings for the branch, and only the remote's copy of the
  // same commits links it to the stranger.
  await repository.git('branch', '--no-track', 'copied', 'mallory/topic')
  const copied = await repository.addWorktree('copied')
  expect(await sourceOf(copied)).toBe(fork)

  // The repository's own people have taken it in.
  await repository.git('push', '--quiet', 'origin', 'copied:main', '--force')
  // The push has also moved origin/main to this commit, so the repository's own remote now
  // contains the stranger's work.
  expect(await sourceOf(copied)).toBe('own')
  // What the person made here is theirs, also when they publish it on their copy.
  const mine = await repository.addWorktree('mine')
  await repository.git('-C', mine, '-c', 'core.hooksPath=/dev/null', 'commit', '--quiet', '--allow-empty', '-m', 'Mine')
  await stranger.git('config', 'receive.denyCurrentBranch', 'ignore')
  // The commit is now on a branch of the stranger's remote as well, which alone must not make it
  // theirs.
  await repository.git('push', '--quiet', 'mallory', 'mine')
  expect(await sourceOf(mine)).toBe('own')

  db.trustFork(at.repoId, fork)
  expect(await root.placeTrust.mayRunCodeOf(reviewed)).toBe(true)
  // Trust in the fork isn't enough by itself: once the repository loses its own trust, the fork's
  // code may not run either.
  db.updateRepo(at.repoId, { trusted: false })
  expect(await root.placeTrust.mayRunCodeOf(reviewed)).toBe(false)
})

test('whoever merges what they fetched by its address is asked, and nobody is asked about their own', async () => {
  const { root, at, repository } = await openPullRequest()
  const { git } = root.lib.provider
  // The accounts are those that count as the person's own, and none are given unless a check is
  // about them.
  const sourcesOf = (cwd: string, accounts: string[] = []) => findCodeSources(git, cwd, { accounts, ...memory })
  const inTree = (path: string, ...args: string[]) =>
    repository.git('-C', path, '-c', 'core.hooksPath=/dev/null', ...args)

  const merged = await repository.addWorktree('merged')
  // Git copies the subject of a commit into the reflog, so words there that look like a fetch from
  // an address must not be taken for one.
  await inTree(merged, 'commit', '--quiet', '--allow-empty', '-m', 'Read FETCH_HEAD: see https://github.com/eve/shop')
  expect(await sourcesOf(merged)).toEqual([])
  await inTree(merged, 'fetch', '--quiet', headRepo.cloneHttps, 'topic')
  await inTree(merged, 'merge', '--quiet', '-m', 'Merge', 'FETCH_HEAD')
  // Git has written the folder there that stands in for the host.
  const fetchHead = await inTree(merged, 'rev-parse', '--path-format=absolute', '--git-path', 'FETCH_HEAD')
  // A line that ends in "branch 'topic' of" and a local folder now ends in the fork's public
  // address, as it would after a real fetch.
  writeFileSync(fetchHead, readFileSync(fetchHead, 'utf8').replace(/ of .*/, ` of https://${fork}`))
  expect(await sourcesOf(merged)).toEqual([fork])
  // The account is compared without regard to case, so the fork at github.com/mallory/shop counts
  // as the person's own here.
  expect(await sourcesOf(merged, ['GitHub.com/Mallory'])).toEqual([])

  // A colleague's work that the person merges comes from the repository itself.
  const colleague = await repository.addWorktree('colleague')
  await inTree(colleague, 'commit', '--quiet', '--allow-empty', '-m', 'Theirs')
  await repository.git('push', '--quiet', 'origin', 'colleague')
  const mine = await repository.addWorktree('together')
  await inTree(mine, 'commit', '--quiet', '--allow-empty', '-m', 'Mine')
  // Both branches have a commit of their own, so this makes a real merge, and its second parent
  // came from origin.
  await inTree(mine, 'pull', '--quiet', '--no-rebase', '--no-edit', 'origin', 'colleague')
  expect(await sourcesOf(mine)).toEqual([])

  // The remote is gone, and with it all but the name by which its branch came.
  await repository.git('remote', 'add', 'mallory', headRepo.cloneHttps)
  await repository.git('fetch', '--quiet', 'mallory')
  await inTree(mine, 'checkout', '--quiet', '-b', 'kept', 'refs/remotes/mallory/topic')
  await repository.git('remote', 'remove', 'mallory')
  await repository.git('fetch', '--quiet', 'origin')
  // The settings, the remote-tracking branch and its address are gone, so all that can be told is
  // the remote's name from the checkout. As the memory keeps nothing, it isn't turned into the
  // full name of the fork.
  expect(await sourcesOf(mine)).toEqual(['mallory'])

  // With no remote left at all, nothing is reported as foreign, not even the branch that led to
  // "mallory" a moment ago.
  await repository.git('remote', 'remove', 'origin')
  expect([await sourcesOf(mine), await sourcesOf(at.repoPath)]).toEqual([[], []])
})

test('what was fetched by its address is a stranger’s also when git has forgotten the address', async () => {
  const { root, repository, stranger } = await openPullRequest()
  const sourcesOf = (cwd: string) => findCodeSources(root.lib.provider.git, cwd, { accounts: [], ...memory })
  // What a pull request ends with, once its author has caught up.
  await repository.commit({ 'main.txt': '' })
  await repository.git('push', '--quiet', 'origin', 'main')
  // The stranger's branch now contains all of main, so a worktree without a commit of its own can
  // simply be moved forward to it.
  await stranger.git('pull', '--quiet', '--no-rebase', '--no-edit', 'origin', 'main')
  const tip = await stranger.git('rev-parse', 'HEAD')
  // Stands in for a fork whose address is lost: a tip that starts with a1b2c3d4e5f6 gives "commit
  // a1b2c3d4e5".
  const nameless = `commit ${tip.slice(0, 10)}`
  // A row with "own" gets an empty commit first, so that the merge can't fast-forward and the
  // rebase has something to replay. The pull names the address in its own command, which git
  // records, so that row expects the fork and not just a commit.
  const ways = [
    { name: 'merged', own: true, commands: [['merge', '-m', 'Take it', 'FETCH_HEAD']], sources: [nameless] },
    { name: 'forwarded', commands: [['merge', 'FETCH_HEAD']], sources: [nameless] },
    { name: 'reset', commands: [['reset', '--hard', 'FETCH_HEAD']], sources: [nameless] },
    { name: 'rebased', own: true, commands: [['rebase', 'FETCH_HEAD']], sources: [nameless] },
    { name: 'pulled', commands: [['pull', headRepo.cloneHttps, 'topic']], sources: [fork] },
    // Git's own words for a merge name the address.
    {
      name: 'told',
      own: true,
      commands: [['merge', '-m', `Merge branch 'topic' of https://${fork} into told`, 'FETCH_HEAD']],
      sources: [fork],
    },
  ]
  // By way of a branch that has it.
  await repository.git('fetch', '--quiet', headRepo.cloneHttps, 'topic')
  await repository.git('branch', 'reviewed', 'FETCH_HEAD')
  // Overwrites FETCH_HEAD, so that the address is gone before anybody asks.
  await repository.git('fetch', '--quiet', 'origin')
  const taken = await repository.addWorktree('taken')
  await repository.git('-C', taken, '-c', 'core.hooksPath=/dev/null', 'merge', '--quiet', 'reviewed')
  expect(await sourcesOf(taken)).toEqual([nameless])

  for (const { name, own, commands, sources } of ways) {
    const path = await repository.addWorktree(name)
    const inTree = (...args: string[]) => repository.git('-C', path, '-c', 'core.hooksPath=/dev/null', ...args)
    if (own) await inTree('commit', '--quiet', '--allow-empty', '-m', 'Mine')
    // Each worktree has a FETCH_HEAD of its own, so both this fetch and the one from origin that
    // overwrites it have to run in the worktree itself.
    await inTree('fetch', '--quiet', headRepo.cloneHttps, 'topic')
    for (const command of commands) await inTree(...command)
    await inTree('fetch', '--quiet', 'origin')
    // The name is compared along with the sources so that a failure tells which way broke.
    expect({ name, sources: await sourcesOf(path) }).toEqual({ name, sources })
  }

  // By its hash, one's own work is merged in the same words.
  const mine = await repository.addWorktree('mine')
  await repository.git('-C', mine, '-c', 'core.hooksPath=/dev/null', 'commit', '--quiet', '--allow-empty', '-m', 'Mine')
  const together = await repository.addWorktree('together')
  await repository.git('-C', together, 'merge', '--quiet', await repository.git('rev-parse', 'mine'))
  expect(await sourcesOf(together)).toEqual([])
})

test('a stranger’s code stays theirs when their remote is removed, and so does the trust in them', async () => {
  const { root, at, repository, trust } = await openPullRequest()
  const inTree = (path: string, ...args: string[]) =>
    repository.git('-C', path, '-c', 'core.hooksPath=/dev/null', ...args)
  // Each key names a worktree, and its commands bring the stranger's commits in. The one named
  // "created" only goes to main here and gets them later, by switching to a branch made from
  // theirs. Those that commit first need it for a real merge or a replay.
  const ways = {
    created: [['reset', '--hard', 'main']],
    merged: [['merge', 'mallory/topic']],
    joined: [
      ['commit', '--allow-empty', '-m', 'Mine'],
      ['merge', '--no-edit', 'mallory/topic'],
    ],
    reset: [['reset', '--hard', 'mallory/topic']],
    rebased: [
      ['commit', '--allow-empty', '-m', 'Mine'],
      ['rebase', 'mallory/topic'],
    ],
    detached: [['checkout', 'mallory/topic']],
  }
  await repository.git('remote', 'add', 'mallory', headRepo.cloneHttps)
  await repository.git('fetch', '--quiet', 'mallory')
  const places = new Map<string, string>()
  for (const [name, commands] of Object.entries(ways)) {
    const path = await repository.addWorktree(name)
    for (const command of commands) await inTree(path, ...command)
    places.set(name, path)
  }
  // Git logs this branch as created from "mallory/topic", a short form that could just as well
  // name a local branch with a slash. The branch "ada/cart" below is that other case and has to
  // stay the person's own.
  await repository.git('branch', 'short', 'mallory/topic')
  await inTree(places.get('created')!, 'checkout', 'short')
  // A branch of the person's own may be named like a folder, too.
  const own = await repository.addWorktree('ada/cart')
  await inTree(own, 'commit', '--allow-empty', '-m', 'Mine')
  await repository.git('branch', 'ada-next', 'ada/cart')
  places.set('own', await repository.addWorktree('next'))
  await inTree(places.get('own')!, 'checkout', 'ada-next')
  const sources = () =>
    Promise.all(
      [...places].map(async ([name, path]) => {
        const provenance = await root.placeTrust.provenanceOf(path)
        return [name, provenance.is === 'foreign' ? [provenance.fork, provenance.trusted] : provenance.is]
      }),
    )
  // This look happens while the remote still has its address. After the removal the same answers
  // are expected, with the full name of the fork, although git's settings no longer hold it.
  const before = await sources()
  expect(before).toEqual([...places.keys()].map((name) => [name, name === 'own' ? 'own' : [fork, false]]))
  await repository.git('remote', 'remove', 'mallory')
  expect(await sources()).toEqual(before)
  await trust()
  // The trust is given after the remote has gone, and it still reaches the worktree, since it is
  // kept by repository and fork.
  expect(await root.placeTrust.mayRunCodeOf(places.get('created')!)).toBe(true)
  expect(root.db.isForkTrusted(at.repoId, fork)).toBe(true)
})

test('a detached worktree of what was fetched by its address stays a stranger’s after the next fetch', async () => {
  const { root, at, repository, stranger, trust } = await openPullRequest()
  const sourceOf = async (path: string) => {
    const provenance = await root.placeTrust.provenanceOf(path)
    return provenance.is === 'foreign' ? [provenance.fork, provenance.trusted] : provenance.is
  }
  const fetchHead = join(at.repoPath, '.git/FETCH_HEAD')
  // Each call replaces FETCH_HEAD, so its place among the fetches from origin decides whether git
  // can still name the fork.
  async function fetchTheirs() {
    await repository.git('fetch', '--quiet', headRepo.cloneHttps, 'topic')
    // Git has written the folder there that stands in for the host.
    writeFileSync(fetchHead, readFileSync(fetchHead, 'utf8').replace(/ of .*/, ` of https://${fork}`))
  }
  // Adds a worktree without a branch, so that no branch name, setting or branch log can tell where
  // the commit came from. The name "seen" gives the folder "seen-detached" beside the repository.
  async function detach(name: string, revision: string) {
    const path = join(at.repoPath, '..', `${name}-detached`)
    await repository.git('-c', 'core.hooksPath=/dev/null', 'worktree', 'add', '--quiet', '--detach', path, revision)
    return path
  }
  await fetchTheirs()
  const seen = await detach('seen', 'FETCH_HEAD')
  expect(await sourceOf(seen)).toEqual([fork, false])
  // FETCH_HEAD now speaks of origin, so the next answer has to rest on what was learnt by the look
  // before.
  await repository.git('fetch', '--quiet', 'origin')
  expect(await sourceOf(seen)).toEqual([fork, false])
  await trust()
  expect(await sourceOf(seen)).toEqual([fork, true])

  // Nobody had looked at it while git could still say whose it is.
  await stranger.commit({ 'more.txt': '' })
  await fetchTheirs()
  const tip = await repository.git('rev-parse', 'FETCH_HEAD')
  const unseen = await detach('unseen', tip)
  await repository.git('fetch', '--quiet', 'origin')
  // Only the commit can be named, and it isn't trusted even though the fork has been by now: trust
  // in a fork doesn't extend to commits that nothing ties to it.
  expect(await sourceOf(unseen)).toEqual([`commit ${tip.slice(0, 10)}`, false])

  // The person's own work is theirs without a branch, too, and when it comes back from where they published it.
  const mine = await repository.addWorktree('mine')
  await repository.git('-C', mine, '-c', 'core.hooksPath=/dev/null', 'commit', '--quiet', '--allow-empty', '-m', 'Mine')
  await repository.git('push', '--quiet', headRepo.cloneHttps, 'mine:published')
  await repository.git('fetch', '--quiet', headRepo.cloneHttps, 'published')
  writeFileSync(fetchHead, readFileSync(fetchHead, 'utf8').replace(/ of .*/, ` of https://${fork}`))
  const own = await detach('own', 'mine')
  // FETCH_HEAD names the fork for this very commit, but the person's own branch made it, and that
  // decides for the detached worktree too.
  expect([await sourceOf(mine), await sourceOf(own)]).toEqual(['own', 'own'])
})

test('a pull request that came by way of the second of one’s own remotes is a stranger’s', async () => {
  const { root, repository } = await openPullRequest()
  await repository.git('remote', 'add', 'upstream', headRepo.cloneHttps)
  // Maps the stranger's branch to the place where pull requests are kept, as if it were number 7.
  await repository.git('config', '--add', 'remote.upstream.fetch', '+refs/heads/topic:refs/remotes/upstream/pr/7')
  await repository.git('config', '--add', 'remote.upstream.fetch', '+refs/pull/*/head:refs/remotes/upstream/pr/*')
  // The pattern matches only the default line with the star, which would otherwise fetch topic as
  // an ordinary branch of upstream too.
  await repository.git('config', '--unset', 'remote.upstream.fetch', 'refs/heads/[*]')
  await repository.git('fetch', '--quiet', 'upstream')
  await repository.git('branch', '--no-track', 'tried', 'upstream/pr/7')
  const provenance = await root.placeTrust.provenanceOf(await repository.addWorktree('tried'))
  // The remote belongs to the person, so its address can't name the stranger. The number is taken
  // from the ref "upstream/pr/7" instead.
  expect(provenance).toMatchObject({ is: 'foreign', fork: 'pull request 7' })
})

test('no hook runs that comes with the branch of a stranger that is switched to or merged', async () => {
  const { root, at, repository, proof, stranger } = await openPullRequest()
  // Git runs reference-transaction whenever it updates refs, so a switch or a merge offers it
  // several chances besides the usual hooks.
  for (const hook of ['post-merge', 'reference-transaction']) {
    writeFiles(stranger.path, { [`.husky/${hook}`]: `#!/bin/sh\necho ${hook} >> '${proof}'\n` })
    chmodSync(join(stranger.path, '.husky', hook), 0o755)
  }
  await stranger.commit({ 'more.txt': '' })
  await repository.git('fetch', '--quiet', headRepo.cloneHttps, 'topic:reviewed')
  const repo = root.lib.forRepo(at.repoPath)
  // Git runs post-checkout once the new files are in place, so a plain switch would start the very
  // hook that it has just brought.
  await switchBranch(root.lib, repo, 'reviewed')
  await switchBranch(root.lib, repo, 'main')
  // Gives main a commit of its own, so that the merge can't just move the branch forward.
  await repository.commit({ 'own.txt': '' })
  await mergeRevision(root.lib, repo, 'reviewed', { env: undefined })
  // The merged file proves that the merge took place, so the missing proof file can't be due to a
  // merge that failed.
  expect([existsSync(join(at.repoPath, 'more.txt')), existsSync(proof)]).toEqual([true, false])
})

test('a hook of one’s own doesn’t start the script that a stranger’s merge brings in the place of another', async () => {
  const { root, at, repository, stranger, trust, folder } = await openPullRequest()
  const ran = join(folder, 'ran-script')
  // This hook lies outside the repository and is the person's own. It runs check.sh from the
  // worktree once a ref update is committed, so what the merge has put there by then decides whose
  // script runs.
  const hook = join(folder, 'hooks', 'reference-transaction')
  writeFiles(join(hook, '..'), {
    'reference-transaction': '#!/bin/sh\ncat > /dev/null\n[ $1 != committed ] || sh ./check.sh\n',
  })
  chmodSync(hook, 0o755)
  await repository.commit({ 'check.sh': `echo mine >> '${ran}'` })
  await repository.git('push', '--quiet', 'origin', 'main')
  // The stranger starts from the person's check.sh and changes it, so the merge takes their
  // version without a conflict.
  await stranger.git('pull', '--quiet', '--no-rebase', '--no-edit', 'origin', 'main')
  await stranger.commit({ 'check.sh': `echo theirs >> '${ran}'` })
  await repository.git('fetch', '--quiet', headRepo.cloneHttps, 'topic:reviewed')
  // Set only now, so that the commits and fetches above don't run the hook.
  await repository.git('config', 'core.hooksPath', join(hook, '..'))
  const repo = root.lib.forRepo(at.repoPath)
  const merge = () => mergeRevision(root.lib, repo, 'reviewed', { env: undefined })
  await merge()
  // Reading would throw if the file didn't exist, so this also shows that the hook did run, with
  // the person's own script.
  expect(readFileSync(ran, 'utf8')).not.toContain('theirs')

  // Undoes the first merge so that the second has something to do, with hooks off so that the
  // reset itself doesn't run the script.
  await repository.git('-c', 'core.hooksPath=/dev/null', 'reset', '--quiet', '--hard', 'origin/main')
  await trust()
  await merge()
  expect(readFileSync(ran, 'utf8')).toContain('theirs')
})
