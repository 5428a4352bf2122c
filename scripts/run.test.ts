import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  cpSync,
  existsSync,
  globSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { startProgram } from '#test/kit/processes.ts'
import packageLock from '../package-lock.json' with { type: 'json' }
import { nodePackage, root } from './setup/packages.js'

const parent = mkdtempSync(join(tmpdir(), 'orvane-run-'))
const checkout = join(parent, 'checkout')

beforeAll(() => {
  const left = new Set(['node_modules', 'dist', '.cache', '.git'])
  cpSync(root, checkout, { recursive: true, filter: (path) => !left.has(relative(root, path)) })
  symlinkSync(join(root, 'node_modules'), join(checkout, 'node_modules'), 'junction')
})

afterAll(() => rmSync(parent, { recursive: true, force: true }))

describe.skipIf(process.platform === 'win32')('a machine that lacks something', () => {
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
    const run = spawnSync(process.execPath, ['scripts/run.js', 'check'], {
      cwd: checkout,
      env: { PATH: path },
      encoding: 'utf8',
    })
    expect(run).toMatchObject({ status: 1, stdout: '' })
    expect(run.stderr.trim().split('\n')).toEqual([expect.stringContaining(sentence)])
  })
})

test.each([
  { os: 'linux', cpu: 'x64' },
  { os: 'linux', cpu: 'arm64' },
  { os: 'darwin', cpu: 'x64' },
  { os: 'darwin', cpu: 'arm64' },
  { os: 'win32', cpu: 'x64' },
])('a first start on $os-$cpu gets a Node.js that was published for it', ({ os, cpu }) => {
  const packages: Partial<Record<string, object>> = packageLock.packages
  expect(packages[`node_modules/${nodePackage(os, cpu)}`]).toMatchObject({ os, cpu, integrity: expect.any(String) })
})

test('several people start at once in one unbuilt checkout, Ctrl+C ends what each started, and the build can be moved', async () => {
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
    const [address] = await program.waitForOutput(/http:\S+/, 120_000)
    const { status } = await fetch(address, { redirect: 'manual' })
    expect(status).toBeLessThan(400)
  }
  expect(existsSync(join(checkout, 'dist/pages/index.html'))).toBe(true)

  for (const { pid } of programs) process.kill(-pid, 'SIGINT')
  await Promise.all(programs.map((program) => program.exited))
  for (const { pid } of programs) expect(() => process.kill(-pid, 0)).toThrow('ESRCH')

  const moved = join(parent, 'moved')
  renameSync(checkout, moved)
  const voiceRuntime = globSync('dist/pages/voice-runtime/*/*/*', { cwd: moved })
  expect(voiceRuntime).not.toEqual([])
  expect(voiceRuntime.filter((file) => !existsSync(join(moved, file)))).toEqual([])
})
