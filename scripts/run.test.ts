import { spawn, spawnSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { root } from './setup/packages.js'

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

test('several people start at once in one unbuilt checkout, and Ctrl+C ends what each started', async () => {
  const runs = ['one', 'two', 'three'].map((name) => {
    const run = spawn('npm', ['run', 'serve', '--', '--data-dir', join(parent, name)], {
      cwd: checkout,
      detached: true,
      shell: process.platform === 'win32',
    })
    const address = new Promise<string>((resolve, reject) => {
      let output = ''
      const read = (text: string) => {
        output += text
        const found = /http:\S+/.exec(output)
        if (found) resolve(found[0])
      }
      run.stdout.setEncoding('utf8').on('data', read)
      run.stderr.setEncoding('utf8').on('data', read)
      run.on('exit', () => reject(new Error(`It ended without an address:\n${output}`)))
    })
    return { pid: run.pid ?? 0, address, ended: new Promise((resolve) => run.on('exit', resolve)) }
  })
  for (const { address } of runs)
    expect(await fetch(await address, { redirect: 'manual' })).toMatchObject({ status: 303 })
  expect(existsSync(join(checkout, 'dist/pages/index.html'))).toBe(true)

  for (const { pid } of runs) process.kill(-pid, 'SIGINT')
  await Promise.all(runs.map((run) => run.ended))
  for (const { pid } of runs) expect(() => process.kill(-pid, 0)).toThrow('ESRCH')
})
