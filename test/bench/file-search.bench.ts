/*
 * Measures opening "Go to file" over 100 worktrees against opening it over one. It links the files
 * of one repository into all worktrees, enters each with a task in the database, and then opens
 * the search again and again. Each opening first makes a new file and has to find it, so an old
 * list cannot pass as a quick answer. Three rows come out: the time, the longest stop of the event
 * loop, and the growth in memory.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, statfsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder, writeFiles } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'

const worktrees = 100
const files = 20_000
const rounds = 10
/** Whoever opens it again has mostly opened a file in between. */
const untilWatchedMs = 20_000
/** Two million files are made sooner where no disk has to keep them. */
const memoryDisk = '/dev/shm'

/** "Go to file" over all tasks, while agents make files in their worktrees. */
const bench: Bench = async () => {
  // `ffree` counts free file nodes: 100 × 20,000 × 1.1 asks for 2.2 million. This has to precede
  // the first temporary folder, and it sends repository and worktrees to the same disk, which hard
  // links need.
  if (existsSync(memoryDisk) && statfsSync(memoryDisk).ffree > worktrees * files * 1.1) process.env.TMPDIR = memoryDisk
  using folder = temporaryFolder()
  using repository = await createRepository()
  const roots = await addWorktrees(repository, folder.path)
  const root = openScratchBackend(join(folder.path, 'home'), createRecordingLogger().logger)
  const { db, fileSearch } = root
  const { id: repoId } = db.addRepo({ path: repository.path, name: 'large', trusted: true })
  for (const [at, path] of roots.entries()) {
    const worktree = { repoId, worktreeId: `worktree-${at}`, branch: `task-${at}` }
    db.upsertWorktree({
      ...worktree,
      id: worktree.worktreeId,
      path,
      head: null,
      isMain: false,
      base: null,
      createdBy: null,
      sessionId: null,
    })
    db.createTask({ id: `task-${at}`, name: `Task ${at}`, prompt: '', worktrees: [worktree] })
  }
  root.attendance.report({ callerId: 'page', isDesktop: true }, true)
  // The threads and processes that search keep none alive.
  const alive = setInterval(() => {}, 60_000)

  /** Opens the palette and types the first word. Answers how long that took, and how long others had to wait. */
  async function open(searched: readonly string[], name: string) {
    // The file goes into the last root searched: `worktree-0` when one is searched, `worktree-99`
    // when all are. Names are not used twice, so no earlier opening can have seen it.
    writeFileSync(join(searched.at(-1)!, 'area-7', `${name}.ts`), '')
    const request = {
      openId: name,
      sources: searched.map((path) => ({ id: path, kind: 'worktree' as const, root: path })),
    }
    // Samples the event loop every millisecond while the search runs; `max` is in nanoseconds,
    // hence the division by 1e6 below.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const startedAt = performance.now()
    // Warming and searching share one `openId` and are timed together, since a person waits for
    // both.
    await fileSearch.warmFileSearch(request)
    const { matches } = await fileSearch.searchFiles({ ...request, query: name })
    const took = performance.now() - startedAt
    delay.disable()
    if (matches[0]?.relPath !== `area-7/${name}.ts`) throw new Error('A file that was there is not found')
    return { took, stop: delay.max / 1e6 }
  }

  const one = roots.slice(0, 1)
  // The first opening of either kind is left out of the times, and both come before the memory
  // that later openings are compared with.
  await open(one, 'first-of-one')
  await open(roots, 'first-of-all')
  const memory = { yardstick: process.memoryUsage.rss(), ours: 0 }
  await sleep(untilWatchedMs)
  const opened = { ours: [] as Opening[], yardstick: [] as Opening[] }
  // Starts at 1 because the first opening is already done: nine pairs follow, which makes ten
  // openings over all worktrees.
  for (let round = 1; round < rounds; round++) {
    opened.yardstick.push(await open(one, `only${round}`))
    opened.ours.push(await open(roots, `every${round}`))
  }
  // Read before the shutdown, while the back end still holds what it keeps between openings.
  memory.ours = process.memoryUsage.rss()
  await root.shutdown()
  // Left running, the interval would keep the process from ending.
  clearInterval(alive)

  // Sorts a copy made by `map`. Nine values give index 9 >> 1 = 4, the middle one.
  const median = (which: 'ours' | 'yardstick', what: keyof Opening) =>
    opened[which].map((each) => each[what]).sort((a, b) => a - b)[opened[which].length >> 1]!
  const over = `over ${worktrees} worktrees of ${files.toLocaleString('en')} files, against one of them`
  return [
    {
      what: `opening "Go to file" ${over}`,
      ours: median('ours', 'took'),
      yardstick: median('yardstick', 'took'),
      unit: 'ms',
      wanted: { atMost: 2 },
    },
    {
      what: `the longest that other requests wait meanwhile, against a tenth of a second`,
      ours: median('ours', 'stop'),
      yardstick: 100,
      unit: 'ms',
      wanted: { atMost: 1 },
    },
    {
      what: `the back end's memory after ${rounds} openings, against the first`,
      ours: memory.ours / 2 ** 20,
      yardstick: memory.yardstick / 2 ** 20,
      unit: 'MB',
      wanted: { atMost: 1.1 },
    },
  ]
}

export default bench

/**
 * Both in milliseconds: the whole opening, and the longest delay of the event loop during it.
 */
interface Opening {
  took: number
  stop: number
}

/** Adds worktrees that all have the same files, by hard links. */
async function addWorktrees(repository: Awaited<ReturnType<typeof createRepository>>, folder: string) {
  const { path } = repository
  const git = (...args: string[]) => repository.git(...args)
  // File 1234 becomes `area-34/part-234/file-1234.ts`. As 1000 is a multiple of 50, each part lies
  // in just one area, with 20 files in it.
  const names = Array.from({ length: files }, (_, file) => `area-${file % 50}/part-${file % 1000}/file-${file}.ts`)
  writeFiles(path, Object.fromEntries(names.map((name) => [name, ''])))
  await git('add', '--all')
  await git('commit', '--quiet', '--message', 'Files')
  const areas = Array.from({ length: 50 }, (_, area) => join(path, `area-${area}`))
  const roots: string[] = []
  for (let at = 0; at < worktrees; at++) {
    const root = join(folder, `worktree-${at}`)
    // `--no-checkout` makes the branch and git's record of the worktree but writes no files; the
    // links below stand in for them.
    await git('worktree', 'add', '--quiet', '--no-checkout', '-b', `task-${at}`, root)
    // The links share their content with the repository, so writing into one in place would change
    // it in all worktrees. The bench only adds files.
    execFileSync('cp', ['-al', ...areas, root])
    // Without an index git would take all files for deleted and untracked at once. Git names its
    // folder for a worktree after the last part of the path, here `worktree-${at}`.
    execFileSync('cp', [join(path, '.git/index'), join(path, '.git/worktrees', `worktree-${at}`, 'index')])
    roots.push(root)
  }
  return roots
}
