/*
 * Imports three workspaces from another app's store while the server may be killed, then imports
 * them again and checks that nothing was doubled. Each round makes its own worktrees and replaces
 * the store, which lies in the server's home folder and is shared by the rounds. The tasks are
 * found by their names, which equal the workspace keys.
 */
import { deepStrictEqual } from 'node:assert'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeStore } from '#backend/onboarding/import/testing/write-store.ts'
import { waitPatiently, type KilledWork } from './world.ts'

const sourceId = 'conductor'

/** Each workspace of another app becomes one task with its notes. */
export const imports: KilledWork = async ({ addRepository, server, requests: { app } }) => {
  const repository = await addRepository()
  const store = join(server.home, '.conductor/store.db')
  return async (round) => {
    const keys = ['one', 'two', 'three'].map((name) => `import-${round}-${name}`)
    const folders: string[] = []
    // Git itself may fail when worktrees of one repository are added at once.
    for (const key of keys) folders.push(await repository.addWorktree(key))
    // The store is written anew, so that it lists the workspaces of this round only.
    rmSync(store, { force: true })
    writeStore(store, {
      repos: [{ id: 'r', root_path: repository.path, name: 'shop' }],
      workspaces: keys.map((key, at) => ({
        id: key,
        repository_id: 'r',
        workspace_path: folders[at]!,
        workspace_name: key,
        branch: key,
        state: 'ready',
        notes: `Note of ${key}`,
        intended_target_branch: 'main',
      })),
      sessions: [{ workspace_id: keys[0]!, claude_session_id: 'lost', title: 'Lost', updated_at: null }],
    })
    const start = async () => {
      await app.startImportRun({ origin: 'dialog', sources: [{ sourceId, workspaceKeys: keys, automationKeys: [] }] })
      // Without an import run the state is undefined, and the waiting goes on.
      const state = async () => (await app.getImportRun())?.state
      await waitPatiently(async () => (await state()) === 'finished', 'the import')
    }
    return {
      start,
      async finish() {
        // Imports again even if the first import got to its end, so a finished import has to bear
        // repetition as well as a broken one.
        await start()
        const tasks = (await app.listTasks()).filter(({ name }) => keys.includes(name))
        const notes = await Promise.all(tasks.map(async ({ id }) => (await app.getTaskContext(id)).items.length))
        // A workspace imported twice would repeat its name in the list, and a note added twice
        // would give 2 in place of 1. Names are sorted on both sides because the order of the
        // tasks does not matter.
        deepStrictEqual(
          {
            names: tasks.map(({ name }) => name).toSorted(),
            notes,
            worktrees: tasks.map(({ worktreeEntries }) => worktreeEntries.length),
          },
          { names: keys.toSorted(), notes: [1, 1, 1], worktrees: [1, 1, 1] },
        )
        const all = { deleteWorktrees: true, deleteBranches: true, confirmed: true }
        await app.deleteTasks(
          tasks.map(({ id }) => id),
          all,
        )
      },
    }
  }
}
