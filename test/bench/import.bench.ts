/*
 * Checks that the time an import needs for one workspace stays about the same whether it takes in
 * 20 or 500. One repository and 500 hand-written worktrees serve all runs, while each run gets a
 * fresh home, store and back end. The import is started through the back end's own import runs and
 * polled until it has finished, and the total is divided by the number of workspaces.
 */
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { writeStore } from '#backend/onboarding/import/testing/write-store.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { withEnvironment } from '../kit/environment.ts'
import { temporaryFolder, writeFiles } from '../kit/folders.ts'
import { waitUntil } from '../kit/processes.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'
import { median } from './watched-browser.ts'

const [few, many] = [20, 500]

/** An import of hundreds may not slow down as it goes on. */
const bench: Bench = async () => {
  using repository = await createRepository()
  using worktrees = temporaryFolder()
  const folders = Array.from({ length: many }, (_, at) => join(worktrees.path, `work-${at}`))
  // As git would make them, without starting it five hundred times.
  for (const [at, folder] of folders.entries()) {
    // Git links a worktree both ways: its .git file names the admin folder, whose gitdir names
    // that file again. For work-7 the admin folder is .git/worktrees/work-7, and ../.. from there
    // leads back to the shared .git.
    const admin = `.git/worktrees/work-${at}`
    writeFiles(folder, { '.git': `gitdir: ${join(repository.path, admin)}\n` })
    writeFiles(join(repository.path, admin), {
      HEAD: `ref: refs/heads/work-${at}\n`,
      commondir: '../..\n',
      gitdir: `${join(folder, '.git')}\n`,
    })
  }

  /** Milliseconds for each workspace, in a profile of its own. */
  async function importFirst(count: number): Promise<number> {
    using home = temporaryFolder()
    using _environment = withEnvironment({ HOME: home.path })
    // The store lists all 500 workspaces even for a short run, so runs differ in what they select
    // and not in the size of the store. The ids are positions in the list, which is why the keys
    // below are positions written as text.
    writeStore(join(home.path, '.conductor/store.db'), {
      repos: [{ id: 'r', root_path: repository.path }],
      workspaces: folders.map((workspace_path, id) => ({ id, repository_id: 'r', workspace_path })),
    })
    const root = openScratchBackend(home.path, createRecordingLogger().logger)
    const { importRuns } = root
    try {
      const workspaceKeys = folders.slice(0, count).map((_, id) => String(id))
      const started = performance.now()
      importRuns.start({ origin: 'dialog', sources: [{ sourceId: 'conductor', workspaceKeys, automationKeys: [] }] })
      await waitUntil(() => importRuns.current()?.state === 'finished', { what: 'the import', timeoutMs: 600_000 })
      const { tasksCreated } = importRuns.current()!
      // A run that skipped workspaces would look faster for each one, so a wrong count fails the
      // bench.
      if (tasksCreated !== count) throw new Error(`${tasksCreated} of ${count} workspaces were imported`)
      return (performance.now() - started) / count
    } finally {
      // This runs before the environment and the home folder are disposed of, so the back end
      // closes its files while they still exist.
      await root.shutdown({ endSessions: true })
    }
  }

  // The first run pays for loading code and filling caches, so its result is dropped.
  await importFirst(few)
  // A short import is over before a busy machine has shown its mean, so several stand around the long one.
  const short = [await importFirst(few), await importFirst(few)]
  const ours = await importFirst(many)
  short.push(await importFirst(few), await importFirst(few), await importFirst(few))
  return [
    {
      what: `time for each workspace in an import of ${many}, against one of ${few}`,
      ours,
      yardstick: median(short),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
  ]
}

export default bench
