import { deepStrictEqual } from 'node:assert'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '#test/kit/folders.ts'
import type { KilledWork } from './world.ts'

/** Archiving never takes work along that is nowhere else. What a kill has left of a finished worktree can go later. */
export const cleanUp: KilledWork = async ({ addRepository, requests: { app } }) => {
  const files = Array.from({ length: 300 }, (_, file) => [`src/${file}.ts`, `${file}\n`])
  const repository = await addRepository(Object.fromEntries(files) as Record<string, string>)
  await repository.addRemote()
  const place = { repoId: repository.id, repoPath: repository.path, strategy: 'new-branch' } as const
  return async (round) => {
    const launchWith = async (name: string) => {
      const branchName = `${name}-${round}`
      const { task, worktrees } = await app.launchTask({ taskName: branchName, repos: [{ ...place, branchName }] })
      return { id: task.id, path: worktrees[0]!.worktreePath }
    }
    const [finished, begun] = [await launchWith('finished'), await launchWith('begun')]
    await app.addTaskContextItem(finished.id, { title: 'Rules', content: `Note ${round}` })
    writeFiles(begun.path, { 'src/0.ts': `Begun ${round}`, 'new.txt': `New ${round}` })
    const ids = [finished.id, begun.id]
    const archive = () => app.archiveTasks(ids, { deleteWorktrees: true, deleteBranches: true })
    return {
      start: archive,
      async finish() {
        await archive()
        const tasks = (await app.listTasks()).filter(({ id }) => ids.includes(id))
        deepStrictEqual(
          {
            states: tasks.map(({ status }) => status),
            changed: readFileSync(join(begun.path, 'src/0.ts'), 'utf8'),
            added: readFileSync(join(begun.path, 'new.txt'), 'utf8'),
            others: existsSync(join(begun.path, 'src/299.ts')),
            notes: (await app.getTaskContext(finished.id)).items.length,
          },
          {
            states: ['archived', 'archived'],
            changed: `Begun ${round}`,
            added: `New ${round}`,
            others: true,
            notes: 1,
          },
        )
        await app.deleteTasks(ids, { deleteWorktrees: true, deleteBranches: true, confirmed: true })
      },
    }
  }
}
