/*
 * Writes a small program that calls runStoppable into a temporary folder, starts it directly or
 * through npm, and stops it by a signal. From its output each case learns the pids of two children
 * and the path of a folder, and makes sure that all three exist. Then it polls until they are
 * gone.
 */
import { existsSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { isProcessAlive, startProgram } from '#test/kit/processes.ts'

/**
 * The program runs from another folder, so it imports by absolute URL, and JSON.stringify adds the
 * quotes that the import needs.
 */
const stoppable = JSON.stringify(new URL('stoppable.ts', import.meta.url).href)

/** Starts a process that is made to outlive it, and one that holds out against signals; both would go on for a minute. */
const program = `
  import { spawn } from 'node:child_process'
  import { mkdtempSync } from 'node:fs'
  import { tmpdir } from 'node:os'
  import { runStoppable } from ${stoppable}
  await runStoppable(async () => {
    const deaf = "for (const each of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(each, () => {}); "
    const wait = 'setTimeout(() => {}, 60_000); console.log("child " + process.pid + ".")'
    const child = "require('child_process').spawn(process.execPath, ['-e', " + JSON.stringify(wait) + "], { detached: true, stdio: 'inherit' })"
    // The one in between ends, so that nothing but the folder tells where its child comes from.
    spawn(process.execPath, ['-e', child + '.unref()'], { detached: true, stdio: 'inherit' })
    spawn(process.execPath, ['-e', deaf + wait], { stdio: 'inherit' })
    console.log('folder ' + mkdtempSync(tmpdir() + '/left-') + '.')
    await new Promise((resolve) => setTimeout(resolve, 60_000))
  })`

describe.skipIf(process.platform === 'win32')('all that a run has begun ends, and its files go', () => {
  test.each([
    { name: 'Ctrl+C', signal: 'SIGINT', viaNpm: false },
    { name: 'SIGTERM', signal: 'SIGTERM', viaNpm: false },
    { name: 'a closed terminal', signal: 'SIGHUP', viaNpm: false },
    { name: 'a signal to npm alone, which hands none on', signal: 'SIGTERM', viaNpm: true },
  ] as const)('with $name', async ({ signal, viaNpm }) => {
    using checkout = temporaryFolder({
      'run.mjs': program,
      'package.json': JSON.stringify({ scripts: { test: 'node run.mjs' } }),
    })
    const launch = viaNpm ? { command: 'npm', args: ['test'] } : { command: process.execPath, args: ['run.mjs'] }
    // Declared after the checkout and so disposed of before it: the run has to end before its
    // folder goes.
    await using run = await startProgram({ ...launch, cwd: checkout.path })
    // The program prints a point after each pid and after the folder, so that a number cut in two
    // between chunks of output isn't taken for a whole one.
    await run.waitForOutput(/child \d+\.[^]*child \d+\./)
    const [, folder] = await run.waitForOutput(/folder (\S+)\./)
    const children = [...run.output.matchAll(/child (\d+)\./g)].map(([, pid]) => Number(pid))
    expect(await Promise.all(children.map(isProcessAlive))).toEqual([true, true])
    expect(existsSync(folder!)).toBe(true)

    run.signal(signal)
    // A signal to npm alone is noticed only by the look that runStoppable takes every 500 ms. The
    // folder goes last, on exit.
    await expect.poll(() => Promise.all(children.map(isProcessAlive))).toEqual([false, false])
    await expect.poll(() => existsSync(folder!)).toBe(false)
  })
})
