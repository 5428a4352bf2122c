/*
 * Tells three stories to a running server over HTTP and a socket, as a page would, and checks the
 * outcome with git itself or on disk. openPage signs in and hands out the git requests with two
 * helpers: addTrusted has to come first for a repository, whose git requests are refused until
 * then, and announced ties a request to the event that follows it. The first story takes a
 * worktree through signing, pulling, a conflicting rebase and a forced push; the second brings
 * about one failure after another; the third looks at the environment a hook gets.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import { editHash } from '#common/git/file-contents.ts'
import { readErrorAnswer } from '#common/server/coded-error.ts'
import { clientIdHeader } from '#common/server/http.ts'
import { parseSocketMessage, writeSocketQuery } from '#common/server/socket.ts'
import { createRequestClient } from '#contract/requests/calls.ts'
import { buildRequestCall } from '#contract/requests/http.ts'
import { installHook, outcomeOf } from '#backend/server/handlers/git/testing/git-page.ts'
import { binFolder, root } from '../scripts/setup/packages.js'
import { temporaryFolder, writeFiles } from './kit/folders.ts'
import { cloneRepository, createRepository } from './kit/repositories.ts'
import { startServer, type TestServer } from './kit/server.ts'
import { skipWithout } from './kit/system-programs.ts'

/** A signed-in page with its event socket. */
async function openPage({ origin, signInAddress }: TestServer) {
  // The sign-in address carries a value that is exchanged for a token; the token then authorizes
  // both the requests and the socket.
  const bootstrap = new URL(signInAddress).searchParams.get('bootstrap')
  const exchange = await fetch(`${origin}/api/auth/exchange`, { method: 'POST', body: JSON.stringify({ bootstrap }) })
  const { token } = (await exchange.json()) as { token: string }
  const clientId = 'story-page'
  const { app, git } = createRequestClient('http', async ({ entry }, args) => {
    const { path, method, body } = buildRequestCall(entry, args)
    const response = await fetch(origin + path, {
      method,
      headers: { Authorization: `Bearer ${token}`, [clientIdHeader]: clientId },
      body: body === undefined || typeof body === 'string' ? body : JSON.stringify(body),
    })
    // Read as text first, because an empty body means undefined and would make JSON.parse throw. A
    // refusal is thrown as an error made from status and text, which is what the checks on
    // failures look at.
    const text = await response.text()
    if (!response.ok) throw readErrorAnswer(response.status, text)
    return text ? JSON.parse(text) : undefined
  })

  const abilities = {
    countsEvents: true,
    scopesSessionStreams: false,
    offersViewRequests: false,
    legacyOutputScoped: false,
  }
  const query = writeSocketQuery({ token, clientId, deliveryGeneration: 1, ...abilities })
  const socket = new WebSocket(`${origin.replace('http', 'ws')}/ws?${query}`)
  // Registered at once, so that a failure further down still drops the socket. terminate doesn't
  // wait for the other side to agree to closing.
  onTestFinished(() => socket.terminate())
  const messages: { type: string; data?: unknown }[] = []
  // A message that can't be parsed is kept under a type of its own, so it shows in the list and
  // doesn't vanish.
  socket.on('message', (bytes: Buffer) => messages.push(parseSocketMessage(bytes.toString()) ?? { type: 'unreadable' }))
  // The first message proves that the socket delivers. A request sent earlier could cause an event
  // that nobody hears, and announced would wait for it in vain.
  await vi.waitFor(() => expect(messages).not.toEqual([]))

  async function addTrusted(path: string): Promise<string> {
    const added = await app.addLocationByPath(path)
    if (added.kind !== 'repo') throw new Error(`${path} was added as ${added.kind}`)
    // Being added isn't enough: the same path has to be refused before it is trusted, which every
    // caller of this helper checks along the way.
    expect(await outcomeOf(git.status(path))).toBe('REPO_UNTRUSTED')
    await app.trustLocations([{ kind: 'repo', id: added.repo.id }])
    return added.repo.id
  }

  /** Runs the request, and waits for a `git-changed` that names the path. */
  async function announced<Answer>(path: string, request: () => Promise<Answer>): Promise<Answer> {
    // Counted before the request, since the event may overtake the answer. Messages already in the
    // list don't count, even if they name the same path.
    const before = messages.length
    const answer = await request()
    const changed = () =>
      messages.slice(before).flatMap(({ type, data }) => {
        // An event names several paths or a single one; flatMap makes one flat list of both. The
        // type is checked before data is read, as other messages may have none.
        const change = data as GitChangedEvent
        return type === 'git-changed' ? (change.repoPaths ?? change.repoPath) : []
      })
    await vi.waitFor(() => expect(changed()).toContain(path))
    return answer
  }
  return { git, messages, addTrusted, announced }
}

test('a piece of work from adding the repository to deleting its worktree', { timeout: 300_000 }, async ({ skip }) => {
  skipWithout('gpg', skip)
  using keys = temporaryFolder({ 'gpg-agent.conf': 's2k-count 65536\n' })
  // Both the commands run here and the server get this keyring, so the test's key stays out of the
  // person's own.
  const env = { GNUPGHOME: keys.path }
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { env: { ...process.env, ...env }, stdio: 'pipe' })
      .toString()
      .trim()
  const forgetPassphrases = () => void run('gpgconf', '--kill', 'gpg-agent')
  // Declared after the keyring's folder and so disposed before it: the agent is stopped while its
  // folder still exists.
  using _agent = { [Symbol.dispose]: forgetPassphrases }
  run(
    'gpg',
    ...'--batch --pinentry-mode loopback --passphrase sesame --quick-generate-key ada@example.com ed25519 sign'.split(
      ' ',
    ),
  )
  // The agent may still hold the passphrase from making the key. The commit below would then sign
  // without asking, and the wait for the prompt would fail.
  forgetPassphrases()

  using repository = await createRepository({ 'notes.txt': 'first\n' })
  using colleague = await cloneRepository(await repository.addRemote())
  // Worktrees share the repository's configuration, so commits in "work" are signed. The
  // colleague's clone has its own and doesn't sign.
  await repository.git('config', 'commit.gpgsign', 'true')
  await repository.git('config', 'user.signingkey', 'ada@example.com')
  await using server = await startServer({ env })
  const { git, messages, addTrusted, announced } = await openPage(server)
  const repoId = await addTrusted(repository.path)

  const path = join(repository.path, '..', 'work')
  const onDisk = (...args: string[]) => run('git', '-C', path, ...args)
  // The request goes to the repository, so the event has to name that path; later ones name the
  // worktree.
  await announced(repository.path, () => git.createWorktree(repository.path, repoId, { path, branch: 'work' }))
  expect(onDisk('branch', '--show-current')).toBe('work')

  // The edit carries the hash of the text it was based on, here the file's first contents.
  const edit = { path: 'notes.txt', text: 'mine\n', expectedHash: editHash('first\n') }
  await announced(path, () => git.writeWorktreeFile(path, edit))
  const found = await git.diffSearch(path, { source: { kind: 'working' }, query: 'mine' })
  expect(found.files).toEqual([{ path: 'notes.txt', matches: 1 }])
  await announced(path, () => git.stage(path, ['notes.txt']))
  // The first column is the index, the second the worktree. Trimming can't blur the two: an
  // unstaged change would read "M notes.txt" with one space, a staged one has two.
  expect(onDisk('status', '--porcelain')).toBe('M  notes.txt')

  // Not awaited yet: the commit stands still until the passphrase arrives, so waiting here would
  // never end.
  const committed = announced(path, () => git.commit(path, 'Mine', { expected: { stagedPaths: ['notes.txt'] } }))
  const prompt = await vi.waitUntil(() => messages.find(({ type }) => type === 'gpg-passphrase-requested'), 60_000)
  await git.provideGpgPassphrase((prompt.data as { sessionId: string }).sessionId, 'sesame')
  await committed
  expect(onDisk('log', '-1', '--format=%G? %s')).toBe('G Mine')

  await announced(path, () => git.push(path, { publish: true }))
  await colleague.git('fetch', '--quiet')
  // This commit changes the same file as "Mine" and makes the later rebase conflict. The one on
  // "work" only adds a file on top of the pushed commit, so the pull can move the branch straight
  // to it.
  await colleague.commit({ 'notes.txt': 'theirs\n' }, 'On main')
  await colleague.git('switch', '--quiet', 'work')
  const theirs = await colleague.commit({ 'more.txt': 'more\n' }, 'On work')
  await colleague.git('push', '--quiet', '--all')
  await announced(path, () => git.pull(path))
  expect(onDisk('rev-parse', 'HEAD')).toBe(theirs)

  await git.fetch(path)
  // A conflict is an answer and not an error: the request succeeds, and the rebase stays open
  // until it is continued.
  expect(await announced(path, () => git.rebase(path, 'origin/main'))).toMatchObject({ conflicted: true })
  expect(await git.status(path)).toMatchObject({ operation: 'rebase', conflicted: [{ path: 'notes.txt' }] })
  // In a rebase the commit being replayed is the incoming side, so this keeps "mine" over
  // "theirs"; the last check of this test finds it on the remote.
  await announced(path, () => git.resolveConflicts(path, ['notes.txt'], 'incoming'))
  expect(await announced(path, () => git.continueOperation(path))).toEqual({ conflicted: false })
  // Newest first. The rebase wrote both commits of the branch anew and signed them (G), the
  // colleague's "On work" included. "On main" was only built upon and stays unsigned (N).
  expect(onDisk('log', '-3', '--format=%G? %s').split('\n')).toEqual(['G On work', 'G Mine', 'N On main'])
  expect((await git.log(path, { scope: { localOnly: true } })).map(({ subject }) => subject)).toEqual([
    'On work',
    'Mine',
  ])

  // The remote branch still has the commits from before the rebase, which are no longer in the
  // local history, so a plain push can't move it forward.
  expect(await outcomeOf(git.push(path))).toBe('PUSH_FORCE_REQUIRED')
  await announced(path, () => git.push(path, { force: true }))
  await announced(repository.path, () => git.deleteWorktree(repository.path, repoId, path))
  // Deleting the worktree takes its folder, while the pushed work stays on the remote branch.
  expect([existsSync(path), await repository.git('show', 'origin/work:notes.txt')]).toEqual([false, 'mine'])
})

test('each mishap gets its own answer, and nothing is lost', { timeout: 300_000 }, async () => {
  using repository = await createRepository()
  using colleague = await cloneRepository(await repository.addRemote())
  using empty = temporaryFolder()
  await repository.git('init', '--quiet', '--initial-branch=main', empty.path)
  await using server = await startServer()
  const { git, addTrusted } = await openPage(server)
  const { path } = repository
  for (const each of [path, empty.path]) await addTrusted(each)

  writeFiles(empty.path, { first: 'first\n' })
  await git.stage(empty.path, ['first'])
  // Before the first commit a branch has a name but no commit: the head is null, the log is empty
  // and there is no merge base, and none of these requests fails.
  expect(await git.status(empty.path)).toMatchObject({ branch: 'main', head: null, staged: [{ path: 'first' }] })
  expect([await git.log(empty.path), (await git.mergeBase(empty.path)).sha]).toEqual([[], null])
  expect((await git.diffWorkingSummary(empty.path)).files).toMatchObject([{ path: 'first', additions: 1 }])
  empty.remove()
  expect(await outcomeOf(git.status(empty.path))).toBe('PATH_NOT_FOUND')

  // Git won't write its index while this file exists, so an empty one is enough to act as another
  // git at work. Once it is removed, the same request goes through.
  writeFiles(path, { 'work.txt': 'work\n', '.git/index.lock': '' })
  expect(await outcomeOf(git.stage(path))).toBe('INDEX_LOCKED')
  rmSync(join(path, '.git/index.lock'))
  await git.stage(path)
  installHook(repository, 'pre-commit', 'exit 1')
  expect(await outcomeOf(git.commit(path, 'Work'))).toBe('COMMIT_HOOK_FAILED')
  // The refused commit left the index as it was, so the second attempt needs no staging.
  installHook(repository, 'pre-commit', 'exit 0')
  await git.commit(path, 'Work')

  // The colleague pushes first, so main has a commit that is unknown here. The push has to fail,
  // and their commit has to be on the remote still.
  const theirs = await colleague.commit({ 'theirs.txt': '' })
  await colleague.git('push', '--quiet')
  await expect(git.push(path)).rejects.toThrow('Remote contains work you do not have locally; fetch first')
  expect(await repository.git('ls-remote', 'origin', 'main')).toContain(theirs)

  await repository.git('switch', '--quiet', '--detach')
  expect(await git.status(path)).toMatchObject({ detached: true, staged: [], upstream: null })
  await expect(git.push(path)).rejects.toThrow('HEAD is detached')
  expect(readFileSync(join(path, 'work.txt'), 'utf8')).toBe('work\n')
})

test('hooks find the programs and settings of the person, and not those with which npm started Orvane', async () => {
  using repository = await createRepository()
  const { path } = repository
  // Git runs this hook at the top of the worktree, so the relative path ends up in the
  // repository's own .git folder.
  installHook(repository, 'pre-commit', 'env > .git/seen')
  // Starts the server with what npm adds to an environment: its folder of programs ahead of the
  // others, and variables of its own.
  const PATH = [binFolder, process.env.PATH].join(delimiter)
  await using server = await startServer({ env: { PATH, INIT_CWD: root, npm_config_audit: '' } })
  const { git, addTrusted } = await openPage(server)
  await addTrusted(path)
  writeFiles(path, { 'work.txt': 'work\n' })
  await git.stage(path)
  await git.commit(path, 'Work')
  const seen = readFileSync(join(path, '.git/seen'), 'utf8')
  expect(seen).toMatch(/^PATH=./m)
  // Looks for names at the start of a line, so even npm_config_audit, which is empty, would be
  // noticed.
  expect(seen).not.toMatch(/^(npm_|INIT_CWD=|NODE=)/m)
  expect(seen).not.toContain(binFolder)
})
