/*
 * Times how long the back end takes to list the repositories in a home folder, against a plain
 * recursive walk over the same tree. It lays out 5,000 folders first and points HOME at them
 * before the back end is opened. Both sides then take turns for seven rounds, and their medians
 * are compared.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { withEnvironment } from '../kit/environment.ts'
import { temporaryFolder, writeFiles, type Files } from '../kit/folders.ts'
import { newcomersHome } from '../kit/newcomers-home.ts'
import type { Bench } from './bench.ts'
import { median } from './watched-browser.ts'

const [groups, foldersEach, repositoriesEach, rounds] = [50, 100, 6, 7]

/** What can't be done with less: every folder is listed, and each repository asked for its age. */
async function walk(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true })
  // A `.git` entry ends the descent, so nothing below a repository is walked. A missing log makes
  // `stat` throw, which fails the run instead of lowering the count.
  if (entries.some(({ name }) => name === '.git')) return (await stat(join(folder, '.git/logs/HEAD'))).isFile() ? 1 : 0
  let found = 0
  for (const entry of entries) if (entry.isDirectory()) found += await walk(join(folder, entry.name))
  return found
}

/** A newcomer waits for their repositories, however many folders there are. */
const bench: Bench = async () => {
  using home = newcomersHome()
  using data = temporaryFolder()
  for (let group = 0; group < groups; group++) {
    for (let at = 0; at < foldersEach; at++) {
      const folder = join(home.path, `code/group-${group}/folder-${at}`)
      const repository: Files = { '.git/HEAD': 'ref: refs/heads/main\n', '.git/logs/HEAD': '' }
      // Folders 0 to 5 of each group become repositories and the other 94 hold one plain file, so
      // 50 groups give 300 to find.
      writeFiles(folder, at < repositoriesEach ? repository : { 'a.txt': '' })
    }
  }
  // `using` releases in reverse order, so the environment is let go before the folders it points
  // into.
  using _environment = withEnvironment({ HOME: home.path })
  const root = openScratchBackend(data.path, createRecordingLogger().logger)
  const times = { ours: [] as number[], yardstick: [] as number[] }
  const time = async (list: number[], run: () => Promise<number>) => {
    const started = performance.now()
    const found = await run()
    // A wrong count throws before its time is recorded, so a quick but incomplete listing can't
    // pass for a good one.
    if (found !== groups * repositoriesEach) throw new Error(`${found} repositories were found`)
    list.push(performance.now() - started)
  }
  try {
    for (let round = 0; round < rounds; round++) {
      await time(times.ours, async () => (await root.onboardingRepositories.listCandidates()).candidates.length)
      await time(times.yardstick, () => walk(join(home.path, 'code')))
    }
  } finally {
    await root.shutdown({ endSessions: true })
  }
  return [
    {
      what: `candidate listing, ${groups * repositoriesEach} repositories among ${groups * foldersEach} folders`,
      ours: median(times.ours),
      yardstick: median(times.yardstick),
      unit: 'ms',
      wanted: { atMost: 2 },
    },
  ]
}

export default bench
