/*
 * Runs `scripts/run.js` and the set-up as child processes and judges them by exit status, output
 * and the files they leave; one test only reads the lock file. The tests that run `scripts/run.js`
 * share one copy of the project, made beforehand under a temporary parent that is deleted at the
 * end. Fakes of git, npm and the platform show how a machine unlike this one fares. The last test
 * builds in the copy and then renames it, so whatever else needs the copy has to come before.
 */
import { spawnSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import {
  chmodSync,
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { startProgram } from '#test/kit/processes.ts'
import packageLock from '../package-lock.json' with { type: 'json' }
import { nodePackage, root } from './setup/packages.js'

const parent = mkdtempSync(join(tmpdir(), 'orvane-run-'))
const checkout = join(parent, 'checkout')

beforeAll(() => {
  // Only these names at the top are left out, since the filter compares the whole path relative to
  // the root. Without `dist` and `.cache` the copy starts unbuilt; the packages are linked instead
  // of copied.
  const left = new Set(['node_modules', 'dist', '.cache', '.git'])
  cpSync(root, checkout, { recursive: true, filter: (path) => !left.has(relative(root, path)) })
  // The type counts on Windows alone, where a junction needs no special rights.
  symlinkSync(join(root, 'node_modules'), join(checkout, 'node_modules'), 'junction')
})

// Removes the link to `node_modules` and not the packages behind it.
afterAll(() => rmSync(parent, { recursive: true, force: true }))

describe.skipIf(process.platform === 'win32')('a machine that lacks something', () => {
  // Each `git` is what a shell script echoes, so the second case can redirect its text to stderr
  // and exit with 1. With null there is no script, and PATH names an empty folder.
  test.each([
    { name: 'no git', git: null, sentence: 'Install git' },
    { name: 'a git that only offers itself', git: 'No developer tools >&2; exit 1', sentence: 'Install git' },
    { name: 'an old git', git: 'git version 2.17.1', sentence: 'Update git' },
  ])('$name is told what to do', ({ git, sentence }) => {
    const path = mkdtempSync(join(parent, 'bin-'))
    if (git) {
      writeFileSync(join(path, 'git'), `#!/bin/sh\necho ${git}\n`)
      chmodSync(join(path, 'git'), 0o755)
    }
    // Node.js is started by its full path, as PATH holds at most the fake git. Every command but
    // `start` checks the machine even when the packages are current.
    const run = spawnSync(process.execPath, ['scripts/run.js', 'check'], {
      cwd: checkout,
      env: { PATH: path },
      encoding: 'utf8',
    })
    expect(run).toMatchObject({ status: 1, stdout: '' })
    // Exactly one line: a stack trace or a second complaint would fail here.
    expect(run.stderr.trim().split('\n')).toEqual([expect.stringContaining(sentence)])
  })
})

test.each(['', 'http://updates.example.com/feed.json'])(
  'no release is packed that could not update itself: "%s"',
  (feed) => {
    const key = join(parent, 'key.pem')
    // A real key is supplied, so that the feed is what the command has to object to.
    const { privateKey } = generateKeyPairSync('ed25519')
    writeFileSync(key, privateKey.export({ type: 'pkcs8', format: 'pem' }))
    const env = { ...process.env, ORVANE_RELEASE_KEY: key, ORVANE_UPDATE_FEED_URL: feed }
    const run = spawnSync(process.execPath, ['scripts/run.js', 'release'], { cwd: checkout, env, encoding: 'utf8' })
    expect(run).toMatchObject({ status: 1, stderr: expect.stringContaining('ORVANE_UPDATE_FEED_URL must name') })
  },
)

test('whoever has the Node.js for ARM on Windows is told which one to install', () => {
  // Loaded by `--import` before `scripts/run.js`, so the script already sees the changed platform
  // and architecture. The encoding keeps spaces and braces intact in the data URL.
  const machine = `Object.defineProperties(process, { platform: { value: 'win32' }, arch: { value: 'arm64' } })`
  const args = ['--import', `data:text/javascript,${encodeURIComponent(machine)}`, 'scripts/run.js', 'check']
  const run = spawnSync(process.execPath, args, { cwd: checkout, encoding: 'utf8' })
  expect(run).toMatchObject({ status: 1, stderr: expect.stringContaining('x64 build of Node.js') })
})

test.each([
  { os: 'linux', cpu: 'x64' },
  { os: 'linux', cpu: 'arm64' },
  { os: 'darwin', cpu: 'x64' },
  { os: 'darwin', cpu: 'arm64' },
  { os: 'win32', cpu: 'x64' },
])('a first start on $os-$cpu gets a Node.js that was published for it', ({ os, cpu }) => {
  const packages: Partial<Record<string, object>> = packageLock.packages
  // Looks the package up in the lock file and not on the disk, so one machine can check all five
  // platforms. A missing entry is undefined and fails the match.
  expect(packages[`node_modules/${nodePackage(os, cpu)}`]).toMatchObject({ os, cpu, integrity: expect.any(String) })
})

test.skipIf(process.platform === 'win32')('an agent that runs since Node.js lay elsewhere still finds it there', () => {
  const older = join(parent, 'older')
  const former = join(older, 'node_modules/node/bin/node')
  const pinned = join(older, 'node_modules', nodePackage(process.platform, process.arch), 'bin/node')
  cpSync(join(root, 'scripts/setup'), join(older, 'scripts/setup'), { recursive: true })
  // Two separate empty files, so their real paths can only become equal once one leads to the
  // other.
  for (const file of [former, pinned]) {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, '')
  }
  writeFileSync(join(older, 'package.json'), '{"type":"module"}')
  writeFileSync(join(older, 'package-lock.json'), '{}')
  const npm = join(older, 'npm.js')
  // This npm answers the question for its version, and on any other call deletes
  // `node_modules/node`, as an update that no longer has that package would.
  writeFileSync(
    npm,
    `import { rmSync } from 'node:fs'
     if (process.argv[2] === '--version') console.log('11.0.0')
     else rmSync('node_modules/node', { recursive: true })`,
  )
  const update = `await (await import('./scripts/setup/packages.js')).preparePackages()`
  const run = spawnSync(process.execPath, ['--input-type=module', '-e', update], {
    cwd: older,
    env: { npm_execpath: npm, npm_node_execpath: process.execPath },
    encoding: 'utf8',
  })
  expect(run).toMatchObject({ status: 0, stderr: 'Installing packages…\n' })
  expect(realpathSync(former)).toBe(realpathSync(pinned))
})

test('several people start at once in one unbuilt checkout, Ctrl+C ends what each started, and the build can be moved', async () => {
  // Each program joins the stack once it has started, so it is also ended when an expectation
  // fails.
  await using people = new AsyncDisposableStack()
  const programs = await Promise.all(
    ['one', 'two', 'three'].map(async (name) =>
      people.use(
        await startProgram({
          command: 'npm',
          args: ['run', 'serve', '--', '--data-dir', join(parent, name)],
          cwd: checkout,
        }),
      ),
    ),
  )
  for (const program of programs) {
    // The first output may have to wait for the build, hence two minutes.
    const [address] = await program.waitForOutput(/http:\S+/, 120_000)
    const { status } = await fetch(address, { redirect: 'manual' })
    expect(status).toBeLessThan(400)
  }
  expect(existsSync(join(checkout, 'dist/pages/index.html'))).toBe(true)

  // A negative pid addresses the whole process group, as Ctrl+C in a terminal does.
  for (const { pid } of programs) process.kill(-pid, 'SIGINT')
  await Promise.all(programs.map((program) => program.exited))
  // Whatever outlives its parent by a moment counts until the system has taken note of its end.
  for (const { pid } of programs) {
    // Signal 0 is not delivered but only asks: ESRCH means that nobody of the group is left.
    await vi.waitFor(() => expect(() => process.kill(-pid, 0)).toThrow('ESRCH'), { timeout: 10_000 })
  }

  const moved = join(parent, 'moved')
  renameSync(checkout, moved)
  // A link that holds the checkout's old absolute path now leads nowhere, and existsSync follows
  // links, so it would be listed. The check for an empty list keeps a pattern without matches from
  // passing.
  const voiceRuntime = globSync('dist/pages/voice-runtime/*/*/*', { cwd: moved })
  expect(voiceRuntime).not.toEqual([])
  expect(voiceRuntime.filter((file) => !existsSync(join(moved, file)))).toEqual([])
})
