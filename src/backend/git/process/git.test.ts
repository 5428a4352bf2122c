/*
 * Runs real git in temporary repositories and checks how the runner queues, cancels, retries,
 * caches, streams and reports. Repositories and test libraries are bound with `using`, so they are
 * cleared away even when a test fails. Several tests hold a command at a known point with a file:
 * an alias, hook or filter creates it or waits for it, and the test polls with `vi.waitFor`. The
 * order of events then rests on those files and not on guessed delays.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CancellationError } from '#common/async/cancellation.ts'
import { installScopeLogger } from '#backend/foundation/logging/log-scope.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import { queueLimits } from './command-queue.ts'
import { GitError, UntrustedPathError } from './errors.ts'
import type { GitRunOptions } from './run-options.ts'

function addHook(repo: TestRepository, name: string, script: string) {
  writeFiles(repo.path, { [`.git/hooks/${name}`]: `#!/bin/sh\n${script}\n` })
  // Git skips a hook that is not executable.
  chmodSync(`${repo.path}/.git/hooks/${name}`, 0o755)
}

test('50 runs keep the limit, an interactive one overtakes them, and a waiting one can give up', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const cwd = repo.path
  // Keeps each run going until the file `go` appears, so the queue stays full for as long as the
  // test needs it.
  const configs = ['-c', 'alias.hold=!until [ -e go ]; do sleep 0.05; done']
  const running = new Set<ChildProcess>()
  let most = 0
  const onSpawn = (child?: ChildProcess) => {
    // `add` answers the set itself, so its size already includes the new process.
    most = Math.max(most, running.add(child!).size)
    child!.once('exit', () => running.delete(child!))
  }
  const runs = Array.from({ length: 50 }, () => t.git.run({ cwd, configs, onSpawn }, 'hold'))
  // Of the 50 runs 8 have started and 42 wait. The commands sent next without a priority line up
  // behind them.
  await vi.waitFor(() => expect(running.size).toBe(queueLimits.default))
  const impatient = new AbortController()
  const givenUp = t.git.run({ cwd, cancellation: impatient.signal }, 'version')
  const pushedBack = t.git.run({ cwd }, 'rev-parse', '--is-bare-repository')

  // Has a queue of its own, so it finishes while all the default slots are still held.
  expect((await t.git.run({ cwd, priority: 'interactive' }, 'branch', '--show-current')).stdout).toBe('main\n')
  impatient.abort()
  await expect(givenUp).rejects.toThrow(CancellationError)
  // Must come before `go` is written, while the command still waits. It may lose its place but not
  // its answer, which is checked below.
  t.git.clearPendingCommands([cwd])
  writeFiles(cwd, { go: '' })
  await Promise.all(runs)
  expect([most, (await pushedBack).stdout, t.commands.includes('version')]).toEqual([
    queueLimits.default,
    'false\n',
    false,
  ])
})

test('an abort ends git with its sleeping hook, and leaves no lock', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  // The pid is moved into place once it is complete, so the test can't read an empty file. `exec`
  // makes the sleeper take over the shell's pid, so the pid watched below is that of the sleeper.
  addHook(repo, 'pre-commit', 'echo $$ > .git/pid.new; mv .git/pid.new .git/pid; exec sleep 600')
  writeFiles(repo.path, { 'README.md': 'changed' })
  const abort = new AbortController()
  const commit = t.git.run({ cwd: repo.path, cancellation: abort.signal, notify: 'infer' }, 'commit', '-am', 'Never')
  const pid = await vi.waitFor(() => Number(readFileSync(`${repo.path}/.git/pid`, 'utf8')))
  abort.abort()
  await expect(commit).rejects.toMatchObject({ name: 'CancellationError', reason: 'aborted' })
  expect(existsSync(`${repo.path}/.git/index.lock`)).toBe(false)
  await vi.waitFor(() => expect(isPidTaken(pid)).toBe(false))
  // An aborted commit is still announced as a change.
  expect(t.changes).toEqual([{ repoPath: repo.path, scopes: ['all'], origin: 'core' }])

  // The hook still sleeps, so the 50 ms run out. With errors ignored this comes back as a result
  // and does not reject.
  const late = await t.git.run({ cwd: repo.path, timeout: 50, errors: 'ignore' }, 'commit', '-am', 'Never')
  expect(late).toMatchObject({ exitCode: undefined, completion: { status: 'cancelled', reason: 'timeout' } })
})

test('changes that git had put aside and could not keep are in the stash, and it has failed', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  writeFiles(repo.path, { 'README.md': 'changed' })
  // Makes a commit of the changes but lists it nowhere, so the stash is empty until the runner
  // stores this hash.
  const changes = await repo.git('stash', 'create')
  // As a rebase does on a full disk, which calls itself done.
  const fail = `alias.full=!echo 'error: cannot store ${changes}' >&2`
  // The alias ends with exit code 0. Only the text on its error stream shows that something
  // failed.
  await expect(t.git.run({ cwd: repo.path }, '-c', fail, 'full')).rejects.toThrow('cannot store')
  expect(await repo.git('stash', 'list', '--format=%H')).toBe(changes)
})

test('whoever waits for writes also waits for what belongs to them', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const ends: string[] = []
  const [begun, next] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const operation = t.git.asOne(async () => {
    await t.git.run({ cwd: repo.path }, 'config', 'test.step', 'first')
    begun.resolve()
    await next.promise
    ends.push('operation')
  })
  await begun.promise
  const written = t.git.whenWritten().then(() => ends.push('wait'))
  // Gives the wait a chance to end too early. No git process runs at this point, so a wait that
  // looked only at processes would put `wait` before `operation`.
  await new Promise(setImmediate)
  next.resolve()
  await Promise.all([operation, written])
  expect(ends).toEqual(['operation', 'wait'])
})

test('a clone ends with the back end, and leaves nothing', async () => {
  using repo = await createRepository()
  using folder = temporaryFolder()
  using t = createTestLibrary()
  // Git appends the repository's path to this command and hands it to a shell. The closing `:`
  // swallows the path, and the clone hangs in `sleep` once `began` exists.
  const uploadPack = `--upload-pack=touch ${folder.path}/began; sleep 600; :`
  const clone = t.git.run({ cwd: folder.path }, 'clone', uploadPack, `file://${repo.path}`, 'copy')
  await vi.waitFor(() => expect(existsSync(`${folder.path}/began`)).toBe(true))
  t.git.dispose()
  await expect(clone).rejects.toThrow(CancellationError)
  // The half-made copy must be gone by the time the clone rejects, so there is no polling here.
  expect(existsSync(`${folder.path}/copy`)).toBe(false)
})

test('a hook sees a prepared environment, and what it leaves running does not hold the answer up', async () => {
  using repo = await createRepository()
  using t = createTestLibrary({ getEnvironment: async () => ({ TOOL: 'found' }) })
  addHook(
    repo,
    'post-commit',
    'echo "$LANGUAGE $GIT_TERMINAL_PROMPT $TOOL [$GIT_OPTIONAL_LOCKS]"; sleep 600 & echo $! > pid',
  )
  // If this got through, the commit would look for its repository in `/nowhere` and fail.
  vi.stubEnv('GIT_DIR', '/nowhere')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Git sends a hook's output to its error stream. The background `sleep` inherits that stream and
  // keeps it open, so a run that waited for it to close would hang for ten minutes.
  const { stderr } = await t.git.run({ cwd: repo.path }, 'commit', '--amend', '--allow-empty')
  process.kill(Number(readFileSync(`${repo.path}/pid`, 'utf8')))
  // The empty brackets show that a commit, being a write, runs without `GIT_OPTIONAL_LOCKS`.
  expect(stderr).toBe('en 0 found []\n')
})

test('reads leave the index alone; it is refreshed once after a write, also while another git holds its lock', async () => {
  using repo = await createRepository()
  using t = createTestLibrary({ refreshIndexAfterWrites: true })
  const index = `${repo.path}/.git/index`
  const before = readFileSync(index)
  const { mtime, mtimeMs } = statSync(`${repo.path}/README.md`)
  // With the index as old as the file, git can't rule out a change in the same instant. The
  // refresh has to make the index newer though its content stays the same.
  utimesSync(index, mtime, mtime)
  writeFiles(repo.path, { '.git/index.lock': '' })
  await t.provider.indexRefresher.refreshAfter(repo.path, async () => {})
  await vi.waitFor(() => expect(statSync(index).mtimeMs).toBeGreaterThan(mtimeMs))
  rmSync(`${index}.lock`)
  expect(readFileSync(index)).toEqual(before)

  // The content is unchanged, but its time no longer matches the index. A plain status would write
  // the new time into the index, which the reads below must not do.
  utimesSync(`${repo.path}/README.md`, 1, 1)
  for (const read of ['status', 'diff']) expect((await t.git.run({ cwd: repo.path }, read, '--')).exitCode).toBe(0)
  expect(readFileSync(index)).toEqual(before)
  await t.provider.indexRefresher.refreshAfter(repo.path, async () => {})
  await vi.waitFor(() => expect(readFileSync(index)).not.toEqual(before))
  expect(existsSync(`${index}.lock`)).toBe(false)
})

test('others commit while the index is being refreshed', async () => {
  using repo = await createRepository()
  using t = createTestLibrary({ refreshIndexAfterWrites: true })
  // Announces itself by creating the file, then blocks until the test removes it, and passes the
  // content through unchanged.
  const untilToldOtherwise = 'touch .git/reading; while [ -e .git/reading ]; do sleep 0.05; done; cat'
  await repo.git('config', 'filter.slow.clean', untilToldOtherwise)
  writeFiles(repo.path, { '.git/info/attributes': '* filter=slow' })
  // Without a new time git would trust its index and never call the filter.
  utimesSync(`${repo.path}/README.md`, 1, 1)
  await t.provider.indexRefresher.refreshAfter(repo.path, async () => {})
  await vi.waitFor(() => expect(existsSync(`${repo.path}/.git/reading`)).toBe(true))
  // Uses `cat` as the filter so as not to block as well. It can succeed only if the refresh, still
  // stuck in its filter, does not hold the index lock.
  await repo.git('-c', 'filter.slow.clean=cat', 'commit', '--allow-empty', '--message', 'Meanwhile')
  rmSync(`${repo.path}/.git/reading`)
})

test('a fetch that needs a password fails without asking, and no token gets into errors or the log', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  // Lines about finished commands go through the shared `Logger`, which would otherwise not reach
  // `t.lines`.
  onTestFinished(installScopeLogger(t.logger, 'info'))
  await using server = createServer((_request, response) => {
    response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end()
  }).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  // A user name without a password, so git has to ask for one after the 401.
  const url = `http://sesame@127.0.0.1:${(server.address() as AddressInfo).port}/repo.git`
  // Keeps a proxy set on the machine from taking the request to the local server.
  const err = await t.git
    .run({ cwd: repo.path, env: { no_proxy: '*' } }, 'fetch', url)
    .catch((thrown: unknown) => thrown)
  expect(err).toBeInstanceOf(GitError)
  expect(err).toMatchObject({ exitCode: 128, message: expect.stringContaining('terminal prompts disabled') })
  // `fatal:` is cut from git's message and its line breaks become dots, so `could` follows a dot
  // directly.
  expect(t.lines.at(-1)).toMatchObject({
    level: 'error',
    message: expect.stringMatching(/^\[GIT\] git fetch .* · could/),
  })
  expect(JSON.stringify([err, t.lines])).not.toContain('sesame')
})

test('a held index lock is waited out, and reported when it stays', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const lock = `${repo.path}/.git/index.lock`
  writeFiles(repo.path, { 'new.txt': '', '.git/index.lock': '' })
  // Nobody owns this lock, so it never goes away and the retries run out.
  await expect(t.git.run({ cwd: repo.path }, 'add', '.')).rejects.toThrow('index.lock')
  expect(t.commands.filter((command) => command === 'add .').length).toBeGreaterThan(1)
  // Removes the lock between two attempts, so the next one succeeds.
  await t.git.run({ cwd: repo.path, beforeIndexLockRetry: () => rmSync(lock) }, 'add', '.')
  expect(await repo.git('status', '--porcelain')).toBe('A  new.txt')
})

test.skipIf(process.platform === 'win32')(
  'a checkout that could not write a file has failed for everybody, though git calls it done',
  async () => {
    using repo = await createRepository()
    await repo.addBranch('topic', { large: 'x'.repeat(100_000) })
    // The limit is a few kilobytes, far below the 100,000 bytes of `large`. With the signal
    // ignored, the write fails with an error and git lives on to report it. `$0` is git and `$@`
    // its arguments.
    const withLittleRoom = `trap '' XFSZ; ulimit -f 8; exec "$0" "$@"`
    using t = createTestLibrary({
      spawn: (command, args, options) => spawn('sh', ['-c', withLittleRoom, command, ...args], options),
    })
    const { exitCode, stderr } = await t.git.run({ cwd: repo.path, errors: 'ignore' }, 'checkout', 'topic')
    expect([exitCode, stderr]).toEqual([1, expect.stringContaining('unable to write file large')])
  },
)

// Each case leads to `/evil` by another way: from `/good`, `sub` and then `../../evil` end there.
// The variable is in lower case, so its name must be matched without regard to case.
test.each<{ name: string; options: GitRunOptions; args?: string[] }>([
  { name: 'the working folder', options: { cwd: '/evil' } },
  { name: 'an absolute override', options: { cwd: '/good', configs: ['-C', '/evil'] } },
  { name: 'overrides that lead out', options: { cwd: '/good' }, args: ['-C', 'sub', '-C', '../../evil'] },
  { name: 'the git directory', options: { cwd: '/good' }, args: ['--git-dir=../evil'] },
  { name: 'the working tree', options: { cwd: '/good' }, args: ['--work-tree', '/evil'] },
  { name: 'a variable', options: { cwd: '/good', env: { git_dir: '/evil' } } },
])('an untrusted path as $name starts no process', async ({ options, args = [] }) => {
  using t = createTestLibrary({ isPathTrusted: (path) => path.startsWith('/good') })
  // Ignoring errors covers failures of git, not this refusal, which still rejects.
  await expect(t.git.run({ ...options, errors: 'ignore' }, ...args, 'status')).rejects.toEqual(
    new UntrustedPathError('/evil'),
  )
  expect(t.commands).toEqual([])
})

test('only answers are cached', async () => {
  using repo = await createRepository()
  using t = createTestLibrary()
  const runsOf = async (options: GitRunOptions, ...args: string[]) => {
    const run = () =>
      t.git.run({ cwd: repo.path, errors: 'ignore', caching: { cache: t.cache.gitResults }, ...options }, ...args)
    await run()
    await run()
    // Empties the list, so each call counts only its own processes: 2 means that nothing was
    // cached, 1 that the second run was answered from the cache.
    return t.commands.splice(0).length
  }
  expect(await runsOf({}, 'rev-parse', '--verify', '-q', 'missing')).toBe(2)
  // The same exit code 1 is an answer once the caller expects it, and is then kept.
  expect(await runsOf({ expectedExitCodes: [1] }, 'rev-parse', '--verify', '-q', 'missing')).toBe(1)
  // `FETCH_HEAD` is run again even though its exit code was expected.
  expect(await runsOf({ expectedExitCodes: [1] }, 'rev-parse', '--verify', '-q', 'FETCH_HEAD')).toBe(2)
})

test('a stream gives the whole output, ends its process when left, and fails at its end', async () => {
  // Each character takes two bytes, so a chunk may end in the middle of one. Decoding chunk by
  // chunk without carrying the rest over would garble the text.
  const text = 'é'.repeat(2_000_000)
  using repo = await createRepository({ 'big.txt': text })
  using t = createTestLibrary()
  const cwd = repo.path
  // Compared outside `expect`, so a failure does not print millions of characters.
  expect((await Array.fromAsync(t.git.stream({ cwd }, 'show', 'HEAD:big.txt'))).join('') === text).toBe(true)

  let child: ChildProcess | undefined
  const stream = t.git.stream({ cwd, onSpawn: (started) => (child = started) }, 'show', 'HEAD:big.txt')
  await stream.next()
  await stream.return()
  await vi.waitFor(() => expect(child?.exitCode ?? child?.signalCode).not.toBeNull())

  const abort = new AbortController()
  const aborted = t.git.stream({ cwd, cancellation: abort.signal }, 'show', 'HEAD:big.txt')
  await aborted.next()
  abort.abort()
  // The stream must reject: a plain end would pass the partial output off as the whole.
  await expect(Array.fromAsync(aborted)).rejects.toThrow(CancellationError)
  await expect(Array.fromAsync(t.git.stream({ cwd }, 'show', 'missing'))).rejects.toThrow(GitError)
})

test('the top level is found from inside, from the git directory and from a folder that is gone', async () => {
  using repo = await createRepository({ 'sub/a.txt': '' })
  using outside = temporaryFolder()
  using t = createTestLibrary()
  const bare = await repo.addRemote()
  // A missing folder is looked up through its nearest existing parent, a bare repository answers
  // its own path, and a folder outside gives an empty answer, not an error.
  const paths = [`${repo.path}/sub`, `${repo.path}/.git/refs`, `${repo.path}/gone/too`, bare, outside.path]
  const found = await Promise.all(paths.map((path) => t.git.rev_parse__show_toplevel(path)))
  expect(found).toEqual([[true, repo.path], [true, repo.path], [true, repo.path], [true, bare], []])

  const linked = await repo.addWorktree('linked')
  // The common path is present only for the linked worktree, whose own git directory is another
  // one.
  expect(await t.git.rev_parse__git_dir(repo.path)).toEqual({ path: `${repo.path}/.git` })
  expect(await t.git.rev_parse__git_dir(linked)).toMatchObject({ commonPath: `${repo.path}/.git` })
})
