/*
 * Starts eight processes at once on a lock left by a dead owner and lets each add one to a counter
 * file under withLock, so that an overlap shows as a lost count.
 */
import { fork } from 'node:child_process'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

const folder = () => mkdtempSync(join(tmpdir(), 'orvane-lock-'))

test('processes that find a dead owner’s lock take it over and still run one at a time', async () => {
  const dir = folder()
  const lock = join(dir, 'setup.lock')
  const counter = join(dir, 'counter')
  const program = join(dir, 'program.mjs')
  // No process has so high a pid: signal 0 fails with something other than EPERM, and the owner
  // counts as dead.
  writeFileSync(lock, '999999999')
  writeFileSync(counter, '0')
  writeFileSync(
    program,
    `import { readFileSync, writeFileSync } from 'node:fs'
     import { setTimeout as sleep } from 'node:timers/promises'
     import { withLock } from ${JSON.stringify(new URL('./lock.js', import.meta.url).href)}
     await withLock(${JSON.stringify(lock)}, async () => {
       const before = Number(readFileSync(${JSON.stringify(counter)}, 'utf8'))
       await sleep(20)
       writeFileSync(${JSON.stringify(counter)}, String(before + 1))
     })`,
  )
  // Between reading and writing each waits 20 ms. Two that both read 3 would both write 4, and the
  // end would fall short of 8.
  const runs = Array.from({ length: 8 }, () => fork(program, { silent: true }))
  const codes = await Promise.all(runs.map((run) => new Promise((resolve) => run.on('exit', resolve))))
  expect(codes).toEqual(Array(8).fill(0))
  expect(readFileSync(counter, 'utf8')).toBe('8')
})
