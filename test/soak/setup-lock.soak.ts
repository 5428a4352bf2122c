/*
 * Keeps six processes contending for one lock, kills one in each round, and checks that the lock
 * still changes hands and that no two holders met. The workers run a generated program: the holder
 * leaves its pid in the file room, and whoever finds the pid of a living process there notes it in
 * the file fault. Each finished turn prints one dot, which is how progress is seen from here.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Soak } from './soak.ts'

const workers = 6
const lockModule = new URL('../../scripts/setup/lock.js', import.meta.url).href

/** Takes the lock over and over; whoever holds it must find the room empty, unless the last one died in it. */
const program = (folder: string) => `
  import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
  import { setTimeout as sleep } from 'node:timers/promises'
  import { withLock } from ${JSON.stringify(lockModule)}
  const room = ${JSON.stringify(join(folder, 'room'))}
  const isAlive = (pid) => { try { return pid > 0 && process.kill(pid, 0) } catch { return false } }
  while (true) {
    await withLock(${JSON.stringify(join(folder, 'lock'))}, async () => {
      if (existsSync(room) && isAlive(Number(readFileSync(room, 'utf8')))) {
        writeFileSync(${JSON.stringify(join(folder, 'fault'))}, 'two processes held the lock at once')
      }
      writeFileSync(room, String(process.pid))
      await sleep(2)
      rmSync(room)
      process.stdout.write('.')
    })
  }`

export default {
  what: 'processes that are killed while they hold or wait for the set-up lock',
  rounds: 200,
  async run(rounds) {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-lock-soak-'))
    const file = join(folder, 'program.mjs')
    writeFileSync(file, program(folder))
    let turns = 0
    const start = () => {
      const child = spawn(process.execPath, [file], { stdio: ['ignore', 'pipe', 'ignore'] })
      // One byte is one turn, so the length of a chunk is the number of turns in it.
      child.stdout.on('data', (dots: Buffer) => (turns += dots.length))
      return child
    }
    const running = Array.from({ length: workers }, start)
    try {
      for (let round = 0; round < rounds; round++) {
        const turnsBefore = turns
        await sleep(Math.random() * 50)
        // The oldest worker is struck wherever it stands, and a new one keeps the number at six.
        running.shift()?.kill('SIGKILL')
        running.push(start())
        const deadline = Date.now() + 10_000
        while (turns === turnsBefore) {
          if (Date.now() > deadline) throw new Error(`Nobody got the lock any more after ${round} kills`)
          await sleep(5)
        }
      }
      const fault = readIfThere(join(folder, 'fault'))
      if (fault) throw new Error(fault)
    } finally {
      // The listeners are set before the kill so that no exit is missed. The folder goes last, as
      // a living worker would still write into it.
      const ended = running.map((child) => new Promise((resolve) => child.once('exit', resolve)))
      for (const child of running) child.kill('SIGKILL')
      await Promise.all(ended)
      rmSync(folder, { recursive: true, force: true })
    }
  },
} satisfies Soak

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
