/*
 * Builds the Orbiter into a temporary folder and takes two readings of it, one after the other.
 * The first is the private memory of an instance that hosts an idle `cat`, next to a bare Node
 * process. The second is the rate at which a hosted pseudo-terminal's output reaches a client,
 * next to the same command in a pseudo-terminal of our own. Memory is read from `/proc`, so this
 * needs Linux.
 */
import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { spawn as spawnPty } from '@lydell/node-pty'
import { launchOf, startOrbiter } from '#orbiter/testing/running-orbiter.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { buildOrbiter, orbiterExecutable } from '../../scripts/build/orbiter.ts'
import type { Bench, BenchRow } from './bench.ts'

const megabyte = 1024 ** 2
const allowedMegabytes = 10
const printNumbers = ['seq', '1', '4000000']

/** Measures the executable as it is delivered. Two of each run at once: what they share belongs to neither. */
export default (async () => {
  using folder = temporaryFolder()
  await buildOrbiter(folder.path)
  const command = [join(folder.path, orbiterExecutable)]
  return [await measureMemory(command), await measureOutput(command)]
}) satisfies Bench

async function measureMemory(command: string[]): Promise<BenchRow> {
  // Only the first of each pair is read. The second maps the same files, which makes their common
  // pages count as shared and drop out of the private figure.
  const bare = [0, 1].map(() => spawn(process.execPath, ['-e', 'setInterval(() => {}, 1e6)']))
  await using first = await startOrbiter({ command })
  await using second = await startOrbiter({ command })
  for (const orbiter of [first, second]) {
    const connection = await orbiter.connect()
    await connection.spawn(launchOf('cat'))
    await connection.attach({ rx: 0, tx: 0 }, () => {})
    await connection.send('{}')
  }
  await sleep(2000)
  // The allowance is part of the yardstick, hence a limit of 1: a bare Node at 40 MB lets the
  // Orbiter have 50 MB. This is read before the kill, as the figures go with the process.
  const yardstick = privateMegabytes(bare[0]!.pid!) + allowedMegabytes
  for (const child of bare) child.kill()
  return {
    what: `private memory of an Orbiter with an idle agent, against a bare Node and ${allowedMegabytes} MB`,
    ours: privateMegabytes(first.pid),
    yardstick,
    unit: 'MB',
    wanted: { atMost: 1 },
  }
}

async function measureOutput(command: string[]): Promise<BenchRow> {
  await using orbiter = await startOrbiter({ command })
  const connection = await orbiter.connect()
  // On both sides the clock starts before the command does, so its start-up counts too.
  let startedAt = performance.now()
  let bytes = 0
  await connection.spawn({ ...launchOf(...printNumbers), pty: { cols: 80, rows: 24 } })
  // Counts decoded bytes, not characters: `aGk=` has four characters and adds 2.
  const count = ({ b64 }: { b64: string }) => (bytes += Buffer.byteLength(b64, 'base64'))
  // Both callbacks and the loop below add to one total, whichever way a piece of output arrives.
  await connection.attachPty(
    ({ output }) => output.forEach(count),
    (output) => void count(output),
  )
  for (let frame = await connection.nextPtyFrame(); frame.t !== 'pty_exit'; frame = await connection.nextPtyFrame()) {
    if (frame.t === 'pty_output') count(frame)
  }
  const ours = bytes / megabyte / ((performance.now() - startedAt) / 1000)

  const [file = '', ...args] = printNumbers
  startedAt = performance.now()
  bytes = 0
  // Without an encoding the output comes as buffers, so `length` is in bytes.
  const pty = spawnPty(file, args, { encoding: null })
  pty.onData((output) => (bytes += output.length))
  await new Promise((resolve) => pty.onExit(resolve))
  const yardstick = bytes / megabyte / ((performance.now() - startedAt) / 1000)
  const what = 'output of a hosted terminal at its back end, against the bare pseudo-terminal'
  return { what, ours, yardstick, unit: 'MB/s', wanted: { atLeast: 0.7 } }
}

function privateMegabytes(pid: number): number {
  const facts = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')
  // Shared pages don't match. Private lines of 20,480 and 10,240 kB add up to 30 MB.
  const kilobytes = [...facts.matchAll(/^Private_(?:Clean|Dirty):\s+(\d+)/gm)].map(([, size]) => Number(size))
  return kilobytes.reduce((sum, size) => sum + size, 0) / 1024
}
