/*
 * Measures two things on real git worktrees: reclaiming 40 of them, and checking 1,000 tasks
 * before they are archived. Each measurement opens a shop, which is a repository of 400 small
 * files with a back end that knows it, adds its worktrees, and times the back end against plain
 * git commands. Making the worktrees and the tasks stays outside the timed parts.
 */
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { runChild } from '#backend/foundation/processes/child-run.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench, BenchRow } from './bench.ts'

const [removed, archived] = [40, 1000]
const filesInEach = 400
const atOnce = 8

async function openShop() {
  // The files spread over 20 folders with 20 files each: number 21 becomes src/1/21.ts and
  // contains 21.
  const files = Array.from({ length: filesInEach }, (_, file) => [`src/${file % 20}/${file}.ts`, `${file}\n`])
  const repository = await createRepository(Object.fromEntries(files) as Record<string, string>)
  const folder = temporaryFolder()
  const root = openScratchBackend(folder.path, createRecordingLogger().logger, { settles: false })
  const { id: repoId } = root.db.addRepo({ path: repository.path, name: 'shop', trusted: true })
  // The first git of a back end waits for the person's shell.
  await root.git.worktreeDiscover(repository.path, repoId)
  return {
    repository,
    root,
    repoId,
    async addWorktrees(name: string, count: number) {
      const places = Array.from({ length: count }, (_, at) => join(folder.path, 'worktrees', `${name}-${at}`))
      for (const place of places) await repository.git('worktree', 'add', '--quiet', place)
      return places
    },
    async [Symbol.asyncDispose]() {
      // The back end has to stop before the folders it works in are deleted.
      await root.shutdown({ endSessions: true })
      for (const each of [folder, repository]) each[Symbol.dispose]()
    },
  }
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

async function measureReclaim(): Promise<BenchRow> {
  await using shop = await openShop()
  const { repository, root, repoId } = shop
  // A worktree can be removed only once, so each side gets 40 of its own, and all 80 exist before
  // either clock starts.
  const [own, bare] = [await shop.addWorktrees('own', removed), await shop.addWorktrees('bare', removed)]
  const yardstick = await time(async () => {
    for (const place of bare)
      await runChild('git', ['worktree', 'remove', place], { cwd: repository.path, timeoutMs: 0 })
  })
  const ours = await time(async () => {
    const targets = own.map((worktreePath) => ({ repoId, worktreePath }))
    const answer = await root.worktreeInventory.reclaimWorktrees(targets)
    // A run that skipped worktrees would look quicker than it is, so it fails with the first
    // reason instead of giving a time.
    if (answer.removed.length < removed) throw new Error(JSON.stringify(answer.skipped[0]))
  })
  const what = `reclaiming ${removed} clean worktrees of one repository, against git worktree remove on each`
  return { what, ours, yardstick, unit: 'ms', wanted: { atMost: 0.5 } }
}

async function measureCheck(): Promise<BenchRow> {
  await using shop = await openShop()
  const { repository, root, repoId } = shop
  const places = await shop.addWorktrees('task', archived)
  // The discovery in openShop ran before these worktrees existed, so this one asks for a fresh
  // answer.
  const entries = await root.git.worktreeDiscover(repository.path, repoId, { fresh: true })
  const taskIds = entries
    .filter(({ isMainWorktree }) => !isMainWorktree)
    .map((entry) => {
      const { id, path, branch, head } = entry
      // The worktree is recorded before the task that refers to it by its id.
      root.db.upsertWorktree({
        id,
        repoId,
        path,
        branch,
        head,
        isMain: false,
        base: 'main',
        createdBy: 'user',
        sessionId: null,
      })
      // The branch is there because git worktree add, given only a path, creates a branch named
      // after the last part of it, such as task-7.
      const worktrees = [{ repoId, worktreeId: id, branch: branch! }]
      return root.db.createTask({ name: branch!, prompt: '', worktrees }).id
    })
  // Eight git processes run at a time, so the yardstick isn't the slow case of 1,000 processes one
  // after another.
  const yardstick = await time(() =>
    mapSettledWithConcurrency(places, atOnce, (place) =>
      runChild('git', ['status', '--porcelain'], { cwd: place, timeoutMs: 0 }),
    ),
  )
  const ours = await time(() => root.tasks.inspectTasksWorktrees(taskIds))
  const what = `the check before archiving ${archived} tasks, against a git status in each worktree`
  return { what, ours, yardstick, unit: 'ms', wanted: { atMost: 1.2 } }
}

/**
 * The second shop opens only after the first is disposed, so the two measurements don't disturb
 * each other.
 */
const bench: Bench = async () => [await measureReclaim(), await measureCheck()]

export default bench
