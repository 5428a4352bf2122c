/*
 * Measures merge, rebase, pull and switch in a checkout of 30,000 files, through the backend and
 * through the git command of the same name. The branches `news` and `work` part from `main` with
 * two small commits each. Before each run the checkout goes back to the same commit of `work`, and
 * the fastest of three rounds counts.
 */
import { join } from 'node:path'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench, BenchRow } from './bench.ts'

const files = 30_000
const rounds = 3
/** Orvane refreshes the index a second after a change, which would hold plain git's lock in the next round. */
const untilRefreshedMs = 2500
/**
 * Spreads the files over 50 areas and 1,000 parts of 30 files each: file 1234 is
 * `area-34/part-234/file-1234.ts`.
 */
const nameOf = (file: number) => `area-${file % 50}/part-${file % 1000}/file-${file}.ts`

/** Small changes of both sides in a large checkout, where each look at all files takes its time. */
const bench: Bench = async () => {
  using folder = temporaryFolder()
  using repository = await createRepository(
    Object.fromEntries(Array.from({ length: files }, (_, file) => [nameOf(file), `export const value = ${file}\n`])),
  )
  const { path } = repository
  const git = (...args: string[]) => repository.git(...args)
  // Commits five files that lie 1,777 apart: from 10 these are 10, 1787, 3564, 5341 and 7118. The
  // starts 10, 11, 20 and 21 never meet in a file, so the two branches merge and rebase without
  // conflicts.
  const change = (from: number, text: string) =>
    repository.commit(Object.fromEntries(Array.from({ length: 5 }, (_, at) => [nameOf(from + at * 1777), text])), text)
  await git('switch', '--quiet', '--create', 'news')
  await change(10, 'News')
  await change(11, 'More news')
  await git('switch', '--quiet', '--create', 'work', 'main')
  // Gives `pull` something to fetch and merge without a remote: the upstream is a branch of the
  // same repository.
  await git('branch', '--quiet', '--set-upstream-to', 'news')
  await change(20, 'Work')
  await change(21, 'More work')
  // Git does it by itself long before there are so many objects, but not in our repositories for tests.
  await git('repack', '-a', '-d', '--quiet')
  const start = await git('rev-parse', 'HEAD')

  const { logger } = createRecordingLogger()
  const root = openScratchBackend(join(folder.path, 'home'), logger)
  root.db.addRepo({ path, name: 'large', trusted: true })
  const caller = unattendedCaller

  const moves: { what: string; ours: () => Promise<unknown>; yardstick: string[] }[] = [
    {
      what: 'merge',
      ours: () => root.git.merge(path, 'news', caller),
      yardstick: ['merge', '--quiet', '--no-edit', 'news'],
    },
    { what: 'rebase', ours: () => root.git.rebase(path, 'news', caller), yardstick: ['rebase', '--quiet', 'news'] },
    {
      what: 'pull',
      ours: () => root.git.pull(path, caller),
      yardstick: ['pull', '--quiet', '--no-edit', '--no-rebase'],
    },
    { what: 'switch', ours: () => root.git.branchSwitch(path, 'main'), yardstick: ['switch', '--quiet', 'main'] },
  ]
  // Both branches have commits of their own, so a pull has to know whether to merge or rebase.
  // This chooses the merge that the yardstick asks for with `--no-rebase`.
  await git('config', 'pull.rebase', 'false')
  const rows: BenchRow[] = []
  for (const { what, ours, yardstick } of moves) {
    const best = { ours: Infinity, yardstick: Infinity }
    for (let round = 0; round < rounds; round++)
      for (const [name, run] of [
        ['ours', ours],
        ['yardstick', () => git(...yardstick)],
      ] as const) {
        // The switch comes before the reset, because the last move leaves `main` checked out and
        // the reset would then move `main` to the tip of `work`. The clock starts after both.
        await git('switch', '--quiet', 'work')
        await git('reset', '--quiet', '--hard', start)
        const begun = performance.now()
        await run()
        best[name] = Math.min(best[name], performance.now() - begun)
        if (name === 'ours') await sleep(untilRefreshedMs)
      }
    rows.push({ what: `${what} in ${files} files, against git ${what}`, ...best, unit: 'ms', wanted: { atMost: 2 } })
  }
  await root.shutdown()
  return rows
}

export default bench
