/*
 * Archives two tasks while the server may be killed: one whose worktree has no changes, and one
 * with uncommitted work. The first must lose its worktree and branch, the second must keep its
 * files, and both must end as archived. Each round launches its own pair in a shared repository
 * and deletes it at the end.
 */
import { deepStrictEqual } from 'node:assert'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '#test/kit/folders.ts'
import { waitPatiently, type KilledWork } from './world.ts'

const all = { deleteWorktrees: true, deleteBranches: true }

/** Once a task is archived, its finished worktree and branch go without another word. Work that is nowhere else stays. */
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
    // The note belongs to the task whose worktree goes, and is counted at the end to show that it
    // outlives the worktree.
    await app.addTaskContextItem(finished.id, { title: 'Rules', content: `Note ${round}` })
    // One tracked file is changed and one is new, so git status has to show both kinds: " M" and
    // "??".
    writeFiles(begun.path, { 'src/0.ts': `Begun ${round}`, 'new.txt': `New ${round}` })
    const ids = [finished.id, begun.id]
    const tasks = async () => (await app.listTasks()).filter(({ id }) => ids.includes(id))
    // A kill can fall between the two removals, so the clean-up counts as over only when folder
    // and branch are both gone.
    const isLeft = async () =>
      existsSync(finished.path) || (await repository.git('branch', '--list', `finished-${round}`)) !== ''
    const isCleanedUp = () => waitPatiently(async () => !(await isLeft()), 'the clean-up of the finished worktree')
    return {
      async start() {
        await app.archiveTasks(ids, all)
        // Waiting here makes the clean-up part of the measured length of this work, so that kills
        // fall into it too.
        await isCleanedUp()
      },
      async finish() {
        // Tasks archived before the kill are not archived again; what remains of their clean-up
        // has to happen without a new request.
        const open = (await tasks()).flatMap(({ id, status }) => (status === 'archived' ? [] : id))
        if (open.length > 0) await app.archiveTasks(open, all)
        await isCleanedUp()
        deepStrictEqual(
          {
            states: (await tasks()).map(({ status }) => status),
            changed: readFileSync(join(begun.path, 'src/0.ts'), 'utf8'),
            added: readFileSync(join(begun.path, 'new.txt'), 'utf8'),
            changes: await repository.git('-C', begun.path, 'status', '--porcelain'),
            notes: (await app.getTaskContext(finished.id)).items.length,
          },
          {
            states: ['archived', 'archived'],
            changed: `Begun ${round}`,
            added: `New ${round}`,
            changes: ' M src/0.ts\n?? new.txt',
            notes: 1,
          },
        )
        await app.deleteTasks(ids, { ...all, confirmed: true })
      },
    }
  }
}
