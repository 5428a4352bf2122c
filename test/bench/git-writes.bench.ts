/*
 * Measures three pieces of the repository library against the plain git commands that do the same
 * work: reading the log, creating a worktree and reading the status. All use one large repository,
 * one after the other. `sideBySide` runs the library and git in turns and keeps the shortest time
 * of each, which is the one least disturbed by other work. Each measurement turns its result into
 * rows with a limit.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createTestLibrary, type TestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { createStatusSnapshots } from '#backend/repos/files/status-snapshots.ts'
import { createGitCredentials } from '#backend/repos/network/git-credentials.ts'
import { createStatusReads } from '#backend/repos/service/status.ts'
import { createWorktreeCreation } from '#backend/repos/worktrees/creation.ts'
import { createWorktreeListing } from '#backend/repos/worktrees/listing.ts'
import { createPathTurns } from '#backend/repos/worktrees/path-turns.ts'
import { createRemovedWorktrees } from '#backend/repos/worktrees/removed/removed-worktrees.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder, writeFiles } from '../kit/folders.ts'
import type { TestRepository } from '../kit/repositories.ts'
import type { Bench, BenchRow } from './bench.ts'
import { createLargeRepository, largeRepositoryFile } from './large-repository.ts'

const bench: Bench = async () => {
  using repository = await createLargeRepository()
  using kit = createTestLibrary()
  // The elements are awaited in this order. The status comes last because it switches the branch
  // and leaves 500 changes behind, which the others would otherwise meet.
  return [
    ...(await measureLog(kit, repository)),
    await measureCreateWorktree(kit, repository),
    await measureStatus(kit, repository),
  ]
}

export default bench

/** The best time of each, taken in turns so that a busy machine slows both. */
async function sideBySide(
  rounds: number,
  ours: (round: number) => Promise<unknown>,
  bare: (round: number) => Promise<unknown>,
) {
  // Starts at Infinity so that the first time counts. Times of 120, 95 and 101 ms leave 95.
  const best = { ours: Infinity, yardstick: Infinity }
  for (let round = 0; round < rounds; round++) {
    for (const [name, run] of [
      ['ours', ours],
      ['yardstick', bare],
    ] as const) {
      const startedAt = performance.now()
      await run(round)
      best[name] = Math.min(best[name], performance.now() - startedAt)
    }
  }
  return { ...best, unit: 'ms' }
}

async function measureLog({ provider, commands }: TestLibrary, { path }: TestRepository): Promise<BenchRow[]> {
  // Run once before timing so that `commands` ends with the git command behind the log. The
  // yardstick repeats that very command.
  await provider.commits.getLog(path, 'HEAD')
  // Splitting at spaces gives the right arguments only while none of them contains a space.
  const args = commands.at(-1)!.split(' ')
  // Watches over the whole comparison, including the moments in which the plain git process is
  // started.
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const times = await sideBySide(
    5,
    () => provider.commits.getLog(path, 'HEAD'),
    () => once(spawn('git', args, { cwd: path, stdio: 'ignore', env: { ...process.env, GIT_FLUSH: '0' } }), 'exit'),
  )
  delay.disable()
  return [
    {
      what: 'the whole log as records, against the same git log with its output dropped',
      ...times,
      wanted: { atMost: 2 },
    },
    {
      what: 'the longest stop of the event loop meanwhile, against 50 ms',
      ours: delay.max / 1e6,
      yardstick: 50,
      unit: 'ms',
      wanted: { atMost: 1 },
    },
  ]
}

async function measureCreateWorktree(
  { library: lib, events, logger }: TestLibrary,
  repository: TestRepository,
): Promise<BenchRow> {
  using folder = temporaryFolder()
  const db = openAppDatabase(join(folder.path, 'app.db'), { warn() {} })
  const { id } = db.addRepo({ path: repository.path, name: 'large' })
  const credentials = createGitCredentials({
    dataDir: folder.path,
    wrapperPath: '',
    scriptRuntime: () => ({ command: process.execPath, options: '' }),
    getEnvironment: async () => ({}),
    logger,
  })
  // Collects what has to be undone, so that it runs after the timing and not within it.
  const releases: (() => unknown)[] = []
  const onRelease = (release: () => unknown) => void releases.push(release)
  // Built once outside the timed part, so the rounds measure creating worktrees and not setting up
  // the services.
  const creation = createWorktreeCreation(
    {
      lib,
      db,
      logger,
      credentials,
      removed: createRemovedWorktrees({ lib, db, dataDir: folder.path, logger, onRelease }),
    },
    createWorktreeListing({ lib, events }),
    createPathTurns(),
  )
  // Paths and branches carry the number of the round, because git refuses a branch that already
  // exists. The prefixes `ours` and `bare` keep the two sides apart within a round.
  const times = await sideBySide(
    3,
    (round) =>
      creation.create(lib.forRepo(repository.path), id, {
        path: join(folder.path, `ours-${round}`),
        branch: `ours-${round}`,
      }),
    (round) => repository.git('worktree', 'add', '--quiet', '-b', `bare-${round}`, join(folder.path, `bare-${round}`)),
  )
  // Released before the database is closed, since what registers here was given that database.
  for (const release of releases) release()
  db.close()
  return { what: 'a worktree created and announced, against git worktree add', ...times, wanted: { atMost: 1.2 } }
}

async function measureStatus({ library: lib, events }: TestLibrary, repository: TestRepository): Promise<BenchRow> {
  // The changes below are made on a branch of their own.
  await repository.git('switch', '--quiet', '--create', 'work')
  await repository.commit({})
  // Steps of 97 spread the changes over the repository, from number 0 up to 499 × 97 = 48,403.
  // Where `at` divides by 5 the path gets `.new`, so 100 paths have that ending and 400 are as the
  // repository names them.
  const changes = Array.from({ length: 500 }, (_, at) => [
    largeRepositoryFile(at * 97) + (at % 5 ? '' : '.new'),
    'changed\n',
  ])
  writeFiles(repository.path, Object.fromEntries(changes))
  const { status } = createStatusReads(
    { lib, trash: undefined },
    createStatusSnapshots({ lib, events, onRelease() {} }),
  )
  const times = await sideBySide(
    7,
    () => status(repository.path, { fresh: true }),
    () => repository.git('status', '--porcelain=v2', '-z'),
  )
  return { what: 'a fresh status with 500 changes, against git status', ...times, wanted: { atMost: 1.5 } }
}
