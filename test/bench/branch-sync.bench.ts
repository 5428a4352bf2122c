/*
 * Measures a rebase through the branch sync service, prepared and applied, against the same rebase
 * by plain git in a worktree of its own. The repository is written by `git fast-import` in one
 * stream: a base, a topic branch upon it, and a target that has moved on. Both sides take turns,
 * and the best round of each counts.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder } from '../kit/folders.ts'
import { createRepository } from '../kit/repositories.ts'
import type { Bench } from './bench.ts'

const files = 20_000
const commits = 200
const rounds = 3

const bench: Bench = async () => {
  using folder = temporaryFolder()
  using repository = await createRepository()
  const { path } = repository
  // fast-import reads exactly as many bytes as announced: `first` becomes `data 5`. `length`
  // counts characters, so the texts must stay ASCII.
  const data = (text: string) => `data ${text.length}\n${text}\n`
  // File 1234 goes to `part-234/file-1234`, which spreads 20,000 files over 500 folders of 40.
  const change = (file: number, text: string) => `M 100644 inline part-${file % 500}/file-${file}\n${data(text)}`
  const commit = (branch: string, at: number, changes: string, from = '') =>
    `commit refs/heads/${branch}\ncommitter Ada <ada@example.com> ${1_600_000_000 + at} +0000\n${data(`Change ${at}`)}${from}${changes}`
  const everything = Array.from({ length: files }, (_, file) => change(file, 'first'))
  // The commits touch files 0, 7, 14 and so on up to 1,393, while the target changes 19,999, so
  // the rebase meets no conflict. Only the first commit names its parent; the others follow on the
  // tip of `topic`.
  const topic = Array.from({ length: commits }, (_, at) =>
    commit('topic', at, change(at * 7, `topic ${at}`), at === 0 ? 'from refs/heads/base\n' : ''),
  )
  const stream = [
    commit('base', 0, everything.join('')),
    ...topic,
    commit('target', 1, change(files - 1, 'moved'), 'from refs/heads/base\n'),
  ]
  execFileSync('git', ['fast-import', '--quiet'], { cwd: path, input: stream.join('') })
  // fast-import writes no files into the working tree, so it is the switch that puts them there.
  await repository.git('switch', '--quiet', 'target')

  const root = openScratchBackend(folder.path, createRecordingLogger().logger)
  root.db.addRepo({ path, name: 'large', trusted: true })
  const service = root.branchSyncs.open(path)
  const best = { ours: Infinity, yardstick: Infinity }
  const time = async (name: keyof typeof best, work: () => Promise<unknown>) => {
    const startedAt = performance.now()
    await work()
    best[name] = Math.min(best[name], performance.now() - startedAt)
  }
  // In turns, so that a busy machine slows both.
  for (let round = 0; round < rounds; round++) {
    const branch = `ours-${round}`
    // Each round needs a branch that isn't rebased yet. Making it isn't part of the time.
    await repository.git('branch', branch, 'topic')
    await time('ours', async () => {
      const settings = { type: 'rebase', onto: 'target', autoApply: false, ai: false, pushAfterUpdate: false } as const
      await service.run({ ...settings, branch, caller: unattendedCaller })
      await service.apply(branch)
    })
    // `--detach` leaves `topic` where it is, so every round rebases the same 200 commits. The
    // worktree is removed at the end, which frees the path for the next round.
    const worktree = join(folder.path, 'bare')
    await time('yardstick', async () => {
      await repository.git('worktree', 'add', '--quiet', '--detach', worktree, 'topic')
      await repository.git('-C', worktree, 'rebase', '--quiet', 'target')
      await repository.git('worktree', 'remove', worktree)
    })
  }
  await root.shutdown({ endSessions: true })
  // Less is better: if git takes 1,000 ms, ours may take 1,300.
  return [
    {
      what: 'a rebase of 200 commits prepared and applied, against git worktree add, rebase and worktree remove',
      ...best,
      unit: 'ms',
      wanted: { atMost: 1.3 },
    },
  ]
}

export default bench
