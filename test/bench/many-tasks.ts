/*
 * Fills a scratch back end with numbered tasks, and times two rivals against each other. The
 * settings are written before the tasks, which go in together in a single transaction. Whoever
 * opens the profile must dispose it, which shuts the back end down before its folder is removed.
 * The timing loop knows nothing of the profile and takes any two async functions.
 */
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder } from '../kit/folders.ts'
import { welcomedSettings } from '../kit/welcomed-profile.ts'

/** A profile with many tasks, each with two worktrees and five links. */
export function openProfile(taskCount: number, repoPath: string) {
  const folder = temporaryFolder()
  const root = openScratchBackend(folder.path, createRecordingLogger().logger)
  const { db, settingsWriter } = root
  for (const [key, value] of Object.entries(welcomedSettings)) settingsWriter.set(key, value)
  settingsWriter.set('defaultWorktreeRoot', JSON.stringify(join(folder.path, 'worktrees')))
  settingsWriter.set('defaultTasksRoot', JSON.stringify(join(folder.path, 'tasks')))
  const { id: repoId } = db.addRepo({ path: repoPath, name: 'shop', trusted: true })
  db.transaction(() => {
    for (let at = 0; at < taskCount; at++) {
      const worktrees = ['a', 'b'].map((which) => ({ repoId, worktreeId: `${which}-${at}`, branch: `${which}-${at}` }))
      const { id } = db.createTask({ id: `task-${at}`, name: `Task ${at}`, prompt: '', worktrees })
      for (let link = 0; link < 5; link++) {
        // The numbers run on from task to task, so no two links share an address: task 0 gets 1 to
        // 5, task 1 gets 6 to 10.
        db.attachTaskLink(id, { url: `https://github.com/ada/shop/pull/${at * 5 + link + 1}`, provider: 'github' })
      }
    }
  })
  return {
    root,
    repoId,
    folder: folder.path,
    async [Symbol.asyncDispose]() {
      await root.shutdown({ endSessions: true })
      folder.remove()
    },
  }
}

/** The median of each, taken in turns so that a busy machine slows both. The first round only warms up. */
export async function inTurns(rounds: number, runs: Record<'ours' | 'yardstick', (round: number) => Promise<unknown>>) {
  const times = { ours: [] as number[], yardstick: [] as number[] }
  // The bound is inclusive: 40 rounds make 41 passes, of which 40 are kept.
  for (let round = 0; round <= rounds; round++) {
    for (const which of ['ours', 'yardstick'] as const) {
      const started = performance.now()
      await runs[which](round)
      if (round > 0) times[which].push(performance.now() - started)
    }
  }
  // An even count gives the upper of the two middle values, so 40 times yield index 20. At least
  // one kept round is needed.
  const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!
  return { ours: median(times.ours), yardstick: median(times.yardstick) }
}
