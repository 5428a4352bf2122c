/*
 * Runs the clean-up dialog in a browser against a fake back end, and checks what `deleteTasks` is
 * asked for. `openDialog` feeds in guards, terminals and remembered choices, and returns a list
 * that grows with each deletion. The guards are read anew at each inspection, so a test can change
 * them while the dialog is open. The checks on that list poll where a click has only started the
 * work.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { ArchiveOptions } from '#common/tasks/cleanup.ts'
import type { BusyTerminal } from '#common/terminal/calls.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { CleanupChoices } from './remembered-choices.ts'
import { TaskCleanupDialog } from './task-cleanup-dialog.tsx'

/**
 * The changed file makes this a worktree that holds work, so it is not chosen by default. There
 * are no unpushed commits to lose.
 */
const guard: WorktreeDeletionGuard = {
  repoId: 'r',
  worktreeId: 'w',
  worktreePath: '/w/cart',
  isMainWorktree: false,
  lock: null,
  otherTasks: [],
  branch: 'cart',
  headSha: 'a',
  uncommittedFiles: 1,
  fileMarks: { 'a.txt': 'mark' },
  unpushed: { kind: 'counts', aheadBy: 0 },
}

interface DialogSituation {
  taskIds?: string[]
  /** What the person chose last time. */
  remembered?: Partial<CleanupChoices>
  /**
   * Holds back the answer of `deleteTasks` until it resolves, so a test can look at the dialog in
   * between.
   */
  isDeleted?: () => Promise<void>
}

/** Asks about a task whose worktrees are these, which may change while the dialog is open. */
async function openDialog(
  guards: WorktreeDeletionGuard[],
  terminals: BusyTerminal[] = [],
  { taskIds = ['t'], remembered, isDeleted }: DialogSituation = {},
) {
  const tasks = taskIds.map((id) => ({ id, name: 'Cart' }))
  const deletions: (ArchiveOptions | undefined)[] = []
  await openTestWindow({
    pages: { dashboard: () => <TaskCleanupDialog operation="delete" tasks={tasks} onClose={() => {}} /> },
    client: {
      terminal: { listBusy: async () => [...terminals] },
      app: {
        // JSON text under the key that `useRememberedCleanupChoices` builds for `delete`. An empty
        // object reads as false for all three choices.
        getSettings: async () => [{ key: 'tasks.cleanup.delete', value: JSON.stringify(remembered ?? {}) }],
        setSetting: async () => {},
        getRepos: async () => [],
        // Copied at the time of the call: a later `splice` shows up in the next inspection, but
        // does not alter the data the dialog already has. The guards are listed under `t`,
        // whatever `taskIds` holds.
        inspectTasksWorktrees: async () => ({ t: [...guards] }),
        async deleteTasks(_taskIds, options) {
          // Noted before the wait, so a deletion that is still held back counts as well.
          deletions.push(options)
          await isDeleted?.()
          return { tasks: [], failures: [] }
        },
      },
    },
  })
  return deletions
}

test('a task with one worktree has one box for it, which stays empty for work until somebody ticks it', async () => {
  const deletions = await openDialog([guard], [], { remembered: { deleteWorktrees: true } })
  const box = page.getByRole('checkbox', { name: 'Delete worktree' })
  const stays = page.getByText('The worktree holds work, and stays unless you tick it.')
  await expect.element(stays).toBeVisible()
  await expect.element(box).not.toBeChecked()
  // Deleting worktrees was on from the start, so what this click adds is the decision for `w`.
  await box.click()
  // Its commits are on the remote, so no more is lost without the branch.
  await page.getByRole('checkbox', { name: 'Delete its branch too' }).click()
  await expect.element(box).toBeChecked()
  await expect.element(stays).not.toBeInTheDocument()
  expect(page.getByRole('checkbox', { name: 'cart' }).elements()).toEqual([])
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.poll(() => deletions).toMatchObject([{ deleteWorktrees: true, confirmed: { w: { head: null } } }])
})

test('the person agrees to lose what they were shown, and nothing that came since', async () => {
  const guards = [guard]
  const deletions = await openDialog(guards)
  await page.getByRole('checkbox', { name: 'Delete worktree' }).click()
  // There is still 1 changed file, and `new` holds work and so is not chosen. The risk therefore
  // reads the same and the deletion goes ahead, but the agreement names `a.txt`, from the guard
  // that was on screen.
  guards.splice(0, 1, { ...guard, fileMarks: { 'b.txt': 'mark' } }, { ...guard, worktreeId: 'new', branch: 'new' })
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.poll(() => deletions).toMatchObject([{ confirmed: { w: { head: null, files: guard.fileMarks } } }])
})

test('what would end in terminals is named, and only that may end', async () => {
  const terminal = { terminalId: 'x', label: 'Shell', taskId: 't', worktreeId: 'w' }
  const elsewhere = { terminalId: 'y', label: 'Build', command: null, taskId: null, worktreeId: 'w' }
  // `x` ends because its task goes. `y` has no task and merely runs in `w`, which is not chosen,
  // so it is left alone.
  const deletions = await openDialog([guard], [{ ...terminal, command: 'vim notes.md' }, elsewhere])
  await expect.element(page.getByText('ends too: vim notes.md')).toBeVisible()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.poll(() => deletions).toEqual([{ endedTerminalIds: ['x'] }])
})

test('whoever deletes many tasks sees how far it is, and can keep the rest', async () => {
  const taskIds = Array.from({ length: 40 }, (_, at) => `t${at}`)
  const ends: (() => void)[] = []
  const clean = { ...guard, uncommittedFiles: 0, fileMarks: {} }
  const deletions = await openDialog([clean], [], {
    taskIds,
    isDeleted: () => new Promise<void>((end) => void ends.push(end)),
  })
  await page.getByRole('checkbox', { name: 'Delete worktree' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.element(page.getByText('0 of 40 tasks are done')).toBeVisible()
  ends[0]!()
  await expect.element(page.getByText('16 of 40 tasks are done')).toBeVisible()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // The step under way still finishes after the cancel. With 16 tasks in each of the first two
  // steps, the last 8 are never asked for.
  ends[1]!()
  await expect.element(page.getByText('tasks are done')).not.toBeInTheDocument()
  expect(deletions).toHaveLength(2)
})
