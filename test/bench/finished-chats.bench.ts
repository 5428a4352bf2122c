import { existsSync, lstatSync, readdirSync, writeFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { temporaryFolder } from '../kit/folders.ts'
import { waitUntil } from '../kit/processes.ts'
import { pageClientAt } from '../kit/requests.ts'
import { startServer, type TestServer } from '../kit/server.ts'
import type { Bench } from './bench.ts'
import { finishTask } from './made-history.ts'

const few = 2
const more = 10
/** After this time, all that expires has done so. */
const laterMs = 100 * 24 * 60 * 60_000
const tidyingMs = 30_000
const settlingMs = 10_000

/** Moves the clock of every Node.js program that begins from now on. */
const movedClock = (file: string) => {
  const script = `
    import { readFileSync } from 'node:fs'
    const RealDate = Date
    const moved = Number(readFileSync(${JSON.stringify(file)}, 'utf8'))
    if (moved) globalThis.Date = class Date extends RealDate {
      constructor(...given) { super(...(given.length > 0 ? given : [RealDate.now() + moved])) }
      static now() { return RealDate.now() + moved }
    }`
  return { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(script)}` }
}

/** What is made for a chat goes again; its words stay in the databases. */
const bench: Bench = async () => {
  using finished = await finishTask()
  using folder = temporaryFolder({ clock: '0' })
  const clock = join(folder.path, 'clock')
  await using server = await startServer({ env: movedClock(clock) })
  await server.kill()
  finished.fillDataFolder(server.dataDir, { open: 1, archived: 1 })

  async function measureAfter(chats: number) {
    writeFileSync(clock, '0')
    await server.restart()
    await finishChats(server, finished, chats)
    writeFileSync(clock, String(laterMs))
    await server.restart()
    await sleep(tidyingMs)
    await server.kill()
    const sizes = [server.dataDir, server.home].flatMap(listFileSizes)
    return { files: sizes.length, bytes: sizes.reduce((sum, size) => sum + size, 0) }
  }
  const yardstick = await measureAfter(few)
  const ours = await measureAfter(more)
  const what = `beside databases and logs, ${more} more finished chats later`
  return [
    { what: `files ${what}`, ours: ours.files, yardstick: yardstick.files, unit: 'files', wanted: { atMost: 1 } },
    { what: `bytes ${what}`, ours: ours.bytes, yardstick: yardstick.bytes, unit: 'bytes', wanted: { atMost: 1.01 } },
  ]
}

export default bench

async function finishChats(server: TestServer, { adapterId, repoId, repoPath }: Finished, count: number) {
  const { app, agent } = await pageClientAt(server.signInAddress)
  const taskIds: string[] = []
  for (let chat = 0; chat < count; chat++) {
    const repos = [{ strategy: 'new-branch', repoId, repoPath } as const]
    const { task } = await app.launchTask({ adapterId, prompt: 'edit README.md\nsay It is done.', repos })
    const hasAnswered = async () => (await agent.listTaskSessions(task.id)).some(({ state }) => state === 'unread')
    await waitUntil(hasAnswered, { what: 'an answer of the agent' })
    taskIds.push(task.id)
  }
  await app.archiveTasks(taskIds, { deleteWorktrees: true, confirmed: true })
  // What the agents have edited is kept for a month.
  const kept = join(server.dataDir, 'removed-worktrees')
  const isCleaned = () => existsSync(kept) && readdirSync(kept).filter((name) => !name.startsWith('.')).length === count
  await waitUntil(isCleaned, { what: 'the worktrees to be gone' })
  // What a kill cuts off now begins anew with the next start, and is kept from then on.
  await sleep(settlingMs)
}
type Finished = Awaited<ReturnType<typeof finishTask>>

/** Databases hold the words of the chats, and logs are cut at a fixed size. */
const listFileSizes = (root: string): number[] =>
  readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory() && !/^\.(db|log)/.test(extname(entry.name)))
    .map(({ parentPath, name }) => lstatSync(join(parentPath, name)).size)
