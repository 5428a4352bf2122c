/*
 * Removes Git worktrees that hold ignored files, makes them again and checks what is back. The
 * first test sends one sequence through two pairs of remove and makeAgain: write the files,
 * remove, wait until the folder is gone, make it again, compare. The second puts other content at
 * the old path between removal and return. Both wait for the folder to vanish before they go on,
 * since what they write or make next must not meet the old one.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { openTaskPage, until } from '../tasks/testing/task-page.ts'

/** Files that git ignores and that exist only here. No list of names would contain all such names. */
const onlyHere = {
  '.streamlit/secrets.toml': 'password = "a"',
  '.kamal/secrets': 'TOKEN=b',
  '.envs/.production/.django': 'KEY=c',
  'secrets/prod.yaml': 'key: d',
  'local/settings_local.py': 'DEBUG = True',
  'scratch/notes.txt': 'An idea',
  'notebooks/try.ipynb': '{}',
}
/**
 * The last entry, node_modules/, has no counterpart in onlyHere: the first test expects that
 * folder to stay away although it is ignored like the others.
 */
const ignores = '.streamlit/\n.kamal/\n.envs/\nsecrets/\nlocal/\nscratch/\nnotebooks/\nnode_modules/\n'

type Page = Awaited<ReturnType<typeof openTaskPage>>
type Prepared = Awaited<ReturnType<Page['prepare']>>

const archive = ({ app }: Page, { taskId }: Prepared) => app.archiveTask(taskId, { deleteWorktrees: true })
const recreate = ({ git, at }: Page, { place }: Prepared) =>
  git.recreateWorktree(at.repoPath, at.repoId, place.worktreeId)

test.each<{ road: string; remove: typeof archive; makeAgain: typeof recreate }>([
  {
    road: 'archiving and unarchiving its task',
    remove: archive,
    async makeAgain(page, task) {
      await page.app.unarchiveTask(task.taskId)
      return recreate(page, task)
    },
  },
  {
    road: 'its deletion and a new worktree of its branch',
    remove: ({ git, at }, { place }) =>
      git.deleteWorktree(at.repoPath, at.repoId, place.worktreePath, { unlock: true }) as never,
    // The new worktree gets another path, so the files have to be found by their branch and not by
    // their old place.
    makeAgain: ({ root, at }, { place }) =>
      root.git.worktreeCreateFromBranch(at.repoPath, at.repoId, {
        path: `${place.worktreePath}-again`,
        branch: place.branch!,
      }) as never,
  },
])('what lay only in a worktree survives $road', async ({ remove, makeAgain }) => {
  const page = await openTaskPage()
  await page.repository.commit({ '.gitignore': ignores })
  const task = await page.prepare('topic')
  const at = task.place.worktreePath
  writeFiles(at, { ...onlyHere, 'node_modules/library/index.js': '' })
  await remove(page, task)
  await until(() => !existsSync(at))
  const { worktrees } = await makeAgain(page, task)
  const { path } = worktrees.find(({ branch }) => branch === task.place.branch)!
  // A lost file gives undefined instead of throwing, so one failed comparison shows all losses
  // together.
  const contentOf = (name: string) =>
    existsSync(join(path, name)) ? readFileSync(join(path, name), 'utf8') : undefined
  expect(Object.fromEntries(Object.keys(onlyHere).map((name) => [name, contentOf(name)]))).toEqual(onlyHere)
  expect(existsSync(join(path, 'node_modules'))).toBe(false)
})

test('a worktree comes back where another program has written since, unless somebody works there by now', async () => {
  const page = await openTaskPage()
  await page.repository.commit({ '.gitignore': ignores })
  const task = await page.prepare('topic')
  const at = task.place.worktreePath
  writeFiles(at, { 'secrets/key': 'a' })
  await archive(page, task)
  await until(() => !existsSync(at))
  writeFiles(at, { 'dist/out.js': 'built' })
  const inner = join(at, 'cart')
  // Git registers a worktree inside the old folder, which stands for somebody at work there. The
  // stray dist/out.js alone does not block the return, as the second half shows.
  await page.repository.git('worktree', 'add', '--quiet', inner)
  await page.app.unarchiveTask(task.taskId)
  await expect(recreate(page, task)).rejects.toMatchObject({ code: 'WORKTREE_PATH_EXISTS' })
  expect(existsSync(join(inner, '.git'))).toBe(true)

  // With the inner worktree gone, dist/out.js still occupies the path. The same call now succeeds:
  // the secret returns to its place and the stray file moves to the folder named by earlierFiles.
  await page.repository.git('worktree', 'remove', inner)
  const { earlierFiles } = await recreate(page, task)
  expect(readFileSync(join(at, 'secrets/key'), 'utf8')).toBe('a')
  expect(readFileSync(join(earlierFiles!, 'dist/out.js'), 'utf8')).toBe('built')
})
