import { readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isProcessAlive } from '#test/kit/processes.ts'
import { automation } from './killed-work/automation.ts'
import { cleanUp } from './killed-work/clean-up.ts'
import { commit } from './killed-work/commit.ts'
import { imports } from './killed-work/imports.ts'
import { launch } from './killed-work/launch.ts'
import { prompt } from './killed-work/prompt.ts'
import { sync } from './killed-work/sync.ts'
import { openWorld, waitPatiently, type World } from './killed-work/world.ts'
import type { Soak } from './soak.ts'

const works = { automation, cleanUp, commit, imports, launch, prompt, sync }
/** About as long as the longest takes beside the others. */
const longestMs = 2500

export default {
  what: 'servers that are killed while they launch, wake an agent, commit, update, undo, clean up, import and run an automation',
  /** Each interrupts all seven. */
  rounds: 1000,
  async run(rounds, held) {
    // A round spends most of its time waiting, so several servers are killed side by side.
    const worlds = Math.min(rounds, Math.max(2, availableParallelism()))
    let left = rounds
    const ends = await Promise.allSettled(
      Array.from({ length: worlds }, async () => {
        try {
          await using world = await openWorld()
          const opened = await Promise.all(
            Object.entries(works).map(async ([name, open]) => ({ name, next: await open(world) })),
          )
          for (let round = 0; left-- > 0; round++) {
            await killOnce(world, opened, round)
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

type Opened = { name: string; next: Awaited<ReturnType<(typeof works)['launch']>> }

async function killOnce(world: World, opened: readonly Opened[], round: number): Promise<void> {
  const attempts = await Promise.all(opened.map(async ({ name, next }) => ({ name, ...(await next(round)) })))
  const killAfterMs = Math.floor(Math.random() * longestMs)
  // None is always killed at the same stage as another.
  const underWay = attempts.map(async ({ start }) => {
    await sleep(Math.random() * killAfterMs)
    // It fails together with the server, wherever it stands.
    await start().catch(() => {})
  })
  await sleep(killAfterMs)
  await world.server.restart()
  await Promise.all(underWay)
  const results = await Promise.allSettled(attempts.map(({ finish }) => finish()))
  results.forEach((result, index) => {
    if (result.status === 'fulfilled') return
    const log = readFileSync(join(world.server.dataDir, 'logs/server.log'), 'utf8').slice(-8000)
    const { name } = attempts[index]!
    throw new Error(`${name}, round ${round}, killed after ${killAfterMs} ms. The server's log ends:\n${log}`, {
      cause: result.reason,
    })
  })
  await waitForEnd(world)
}

/** All tasks are gone by now, and their agents with them. */
async function waitForEnd({ scripted }: World): Promise<void> {
  const pids = scripted.log().flatMap(({ kind, pid }) => (kind === 'start' ? pid : []))
  const running = async () => (await Promise.all(pids.map(isProcessAlive))).filter(Boolean).length
  await waitPatiently(async () => (await running()) === 0, 'the agents of deleted tasks to end')
}
