import { existsSync, readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { listDescendants } from '#backend/foundation/processes/process-table.ts'
import { findProcessesNaming } from '#test/kit/processes.ts'
import { automation } from './killed-work/automation.ts'
import { cleanUp } from './killed-work/clean-up.ts'
import { commit } from './killed-work/commit.ts'
import { imports } from './killed-work/imports.ts'
import { launch } from './killed-work/launch.ts'
import { prompt } from './killed-work/prompt.ts'
import { sync } from './killed-work/sync.ts'
import { openWorld, waitPatiently, type KilledWork, type World } from './killed-work/world.ts'
import type { Soak } from './soak.ts'

const kinds = { automation, cleanUp, commit, imports, launch, prompt, sync }
/** Nobody knows how long a work takes on this machine before it was once left alone to its end. */
const firstGuessMs = 3000
const growth = 1.25
/** Lines of the server's log that stand in the report of a failure. */
const loggedLines = 60

export default {
  what: 'servers that are killed while they launch, wake an agent, commit, update, undo, clean up, import and run an automation',
  /** Each interrupts two of the seven. */
  rounds: 1000,
  async run(rounds, held) {
    // A round spends much of its time waiting, so several servers are killed side by side.
    const works = Object.entries(kinds).map(([name, open]): Work => ({ name, open, lengthMs: firstGuessMs }))
    const worlds = Math.min(rounds, Math.max(2, availableParallelism()))
    // Few rounds reach every work too.
    const worksPerRound = Math.max(2, Math.ceil(works.length / rounds))
    let left = rounds
    let turn = 0
    const ends = await Promise.allSettled(
      Array.from({ length: worlds }, async () => {
        try {
          await using world = await openWorld()
          const opened = new Map<Work, OpenedWork>()
          while (left-- > 0) {
            const chosen = Array.from({ length: worksPerRound }, () => works[turn++ % works.length]!)
            for (const work of chosen) {
              if (!opened.has(work)) opened.set(work, { work, next: await work.open(world), round: 0 })
            }
            await killOnce(
              world,
              chosen.map((work) => opened.get(work)!),
            )
            held()
          }
        } catch (err) {
          left = 0
          throw err
        }
      }),
    )
    for (const end of ends) if (end.status === 'rejected') throw end.reason
  },
} satisfies Soak

interface Work {
  readonly name: string
  readonly open: KilledWork
  /** How long it takes when nobody is killed, as far as this is known. */
  lengthMs: number
}

interface OpenedWork {
  readonly work: Work
  readonly next: Awaited<ReturnType<KilledWork>>
  round: number
}

async function killOnce(world: World, opened: readonly OpenedWork[]): Promise<void> {
  const attempts = await Promise.all(
    opened.map(async (each) => {
      const round = each.round++
      // Every moment of each work is as likely to be its last.
      return { ...(await each.next(round)), work: each.work, round, killedAtMs: Math.random() * each.work.lengthMs }
    }),
  )
  const killAfterMs = Math.max(...attempts.map(({ killedAtMs }) => killedAtMs))
  let isKilled = false
  const underWay = attempts.map(async ({ start, work, killedAtMs }) => {
    await sleep(killAfterMs - killedAtMs)
    const started = performance.now()
    const [end] = await Promise.allSettled([start()])
    work.lengthMs = isKilled ? work.lengthMs * growth : performance.now() - started
    // It fails together with the server, wherever it stands, but never before.
    return isKilled ? undefined : end
  })
  await sleep(killAfterMs)
  isKilled = true
  await world.server.restart()
  const early = await Promise.all(underWay)
  const results = await Promise.allSettled(attempts.map(({ finish }) => finish()))
  attempts.forEach(({ work, round, killedAtMs }, index) => {
    const failed = [early[index], results[index]].find((result) => result?.status === 'rejected')
    if (!failed) return
    const log = readLog(world.server.dataDir)
      .filter((line) => !/ \[info\] \[(GIT |perf|insights:perf)/.test(line))
      .slice(-loggedLines)
      .join('\n')
    const when = `round ${round}, killed after ${Math.round(killedAtMs)} ms`
    throw new Error(`${work.name}, ${when}. The server's log ends:\n${log}`, { cause: failed.reason })
  })
  await waitForEnd(world)
}

/** All tasks are gone by now, and with them whatever outlived the server that started it. */
async function waitForEnd({ scripted, server }: World): Promise<void> {
  let left: number[] = []
  const isOver = async () => {
    // Numbers that the agents' log tells may belong to other processes by now.
    const others = new Set(findProcessesNaming(server.dataDir, server.home, scripted.folder))
    others.delete(server.program.pid)
    if (others.size > 0) {
      const isAgent = (args: string) => args.includes(scripted.folder)
      for (const { pid, args } of await listDescendants(server.program.pid)) if (!isAgent(args)) others.delete(pid)
    }
    left = [...others]
    return left.length === 0
  }
  const what = () =>
    `the agents of deleted tasks, and what held them, to end: ${describeProcesses(left, server.dataDir)}`
  await waitPatiently(isOver, what)
}

const readLog = (dataDir: string) => readFileSync(join(dataDir, 'logs/server.log'), 'utf8').split('\n')

/** Names processes, with what the server's log says of them. */
function describeProcesses(pids: number[], dataDir: string): string {
  const log = readLog(dataDir)
  return pids
    .map((pid) => {
      const command = existsSync(`/proc/${pid}`)
        ? readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')
        : ''
      const lines = log.filter((line) => new RegExp(`\\b${pid}\\b`).test(line))
      return [`\n${pid} ${command}`, ...lines].join('\n  ')
    })
    .join('')
}
