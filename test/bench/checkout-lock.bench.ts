/*
 * Measures for how long `.git/index.lock` exists while 3,000 files move from one commit to
 * another, once through the library's checkouts and once through plain `git read-tree`. Each
 * measurement resets the repository, starts a worker that polls for the lock file, waits until it
 * reports ready and only then runs the work. The worker posts the time from seeing the file to
 * seeing it gone. The lowest of five rounds counts for each side.
 */
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { bringTree } from '#backend/repos/checkout/tree-moves.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'

const files = 3000
const rounds = 5
const missedAfterMs = 500

/** Looks at the lock without a pause, from a thread of its own. */
const observer = `
  const { existsSync } = require('node:fs')
  const { parentPort, workerData } = require('node:worker_threads')
  const wait = (isThere) => {
    while (existsSync(workerData) !== isThere) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 0.05)
    return performance.now()
  }
  parentPort.postMessage('ready')
  const taken = wait(true)
  parentPort.postMessage(wait(false) - taken)`

const bench: Bench = async () => {
  using kit = createTestLibrary()
  const content = (text: string) =>
    Object.fromEntries(Array.from({ length: files }, (_, at) => [`${at % 50}/${at}`, text]))
  using repository = await createRepository(content('before\n'))
  const { path } = repository
  const from = await repository.git('rev-parse', 'HEAD')
  const to = await repository.commit(content('after\n'))

  async function measure(work: () => Promise<unknown>): Promise<number> {
    // Both sides must start from the same files and branch. The reset takes the index lock itself,
    // so it has to end before the worker starts looking.
    await repository.git('reset', '--quiet', '--hard', from)
    const worker = new Worker(observer, { eval: true, workerData: join(path, '.git/index.lock') })
    const told = Promise.withResolvers<number>()
    const ready = Promise.withResolvers<void>()
    worker.on('message', (message: 'ready' | number) => (message === 'ready' ? ready.resolve() : told.resolve(message)))
    await ready.promise
    // A worker that missed the lock still waits for it to appear and posts nothing. After 500 ms
    // the sleep then answers Infinity, which `Math.min` passes over in favour of any round that
    // was seen.
    await work()
    // A busy machine may not have let the thread look in time.
    const measured = await Promise.race([told.promise, sleep(missedAfterMs, Infinity)])
    // Without this, a worker that never saw the lock would poll on through the next rounds.
    await worker.terminate()
    return measured
  }

  const best = { ours: Infinity, yardstick: Infinity }
  for (let round = 0; round < rounds; round++) {
    const refs = [{ ref: 'refs/heads/main', from, to }]
    const change = { reason: 'measure', refs, prepare: bringTree(from, to) }
    best.ours = Math.min(best.ours, await measure(() => kit.library.checkouts.change(path, change)))
    best.yardstick = Math.min(best.yardstick, await measure(() => repository.git('read-tree', '-m', '-u', from, to)))
  }
  return [
    {
      what: `the index locked while a branch and ${files} files move, against git read-tree -m -u alone`,
      ...best,
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
  ]
}

export default bench
