import { deepStrictEqual, ok } from 'node:assert'
import { join } from 'node:path'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { makeRandomHistory } from '#test/kit/random-history.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import type { Soak } from './soak.ts'

/** What plain git makes of an update: a tree, or nothing where that conflicts. */
async function updateWithGit(repository: TestRepository, folder: string, type: SyncOperation) {
  const git = (...args: string[]) => repository.git(...args)
  const worktree = join(folder, type)
  await git('worktree', 'add', '--quiet', '--detach', worktree, 'topic')
  const isDone = await git('-C', worktree, '-c', 'core.editor=true', type, '--quiet', 'main').then(
    () => true,
    () => false,
  )
  const tree = isDone ? await git('-C', worktree, 'rev-parse', 'HEAD^{tree}') : undefined
  await git('worktree', 'remove', '--force', worktree)
  return tree
}

export default {
  what: 'a branch and its target with random histories: what has landed, and what an update brings, is as plain git has it',
  rounds: 200,
  async run(rounds, held) {
    using folder = temporaryFolder()
    const missed: number[] = []
    const root = openScratchBackend(folder.path, createRecordingLogger().logger)
    try {
      for (let seed = 1; seed <= rounds; seed++) {
        using repository = await createRepository()
        const { steps, own, landed, hasReverted } = await makeRandomHistory(repository, seed)
        const { path } = repository
        const git = (...args: string[]) => repository.git(...args)
        const { id } = root.db.addRepo({ path, name: `seed-${seed}`, trusted: true })
        const context = `seed ${seed}:\n${steps.join('\n')}`
        const service = root.branchSyncs.open(path)
        const check = await root.branchInventory.checkBranchLanded(id, 'topic')
        const hasLanded = own.isSubsetOf(landed)
        // Where the target has renamed the files, a landing may be missed, and the branch is kept.
        if (hasLanded && !check?.landed) missed.push(seed)
        else deepStrictEqual(check?.landed, hasLanded, `Landed, ${context}`)

        const counts = (await git('rev-list', '--left-right', '--count', 'main...topic')).split('\t').map(Number)
        for (const type of ['rebase', 'merge'] as const) {
          const { behind, ahead, conflicts } = await service.detect('main', 'topic', type)
          deepStrictEqual([behind, ahead], counts, `Counts, ${context}`)
          const plain = await updateWithGit(repository, folder.path, type)
          const settings = { autoApply: false, ai: false, pushAfterUpdate: false, caller: unattendedCaller }
          const { status, resultSha } = await service.run({ type, onto: 'main', branch: 'topic', ...settings })
          deepStrictEqual(conflicts, status === 'failed', `Prediction of a ${type}, ${context}`)
          // Git also stops at work that its target has squashed.
          if (plain) deepStrictEqual(status === 'failed', false, `Conflicts of a ${type}, ${context}`)
          // Git drops what the target has reverted, and reverts again what the branch got back by a merge, also where that has
          // all of the target.
          if (plain && !hasReverted && behind > 0) {
            const result = resultSha ?? 'topic'
            const listFiles = async (from: string, to: string) =>
              new Set((await git('diff', '--no-renames', '--name-only', from, to)).split('\n').filter(Boolean))
            const unlike = (await listFiles(plain, result)).intersection(await listFiles('main', 'topic'))
            // Git also drops what the branch has done once more after it had landed and was taken back. A merge keeps that.
            const [merged] = (await git('merge-tree', '--write-tree', 'main', 'topic').catch(() => '')).split('\n')
            const lost = merged ? [...unlike.intersection(await listFiles(merged, result))] : [...unlike]
            deepStrictEqual(lost, [], `Files after a ${type}, ${context}`)
          }
          await service.abort('topic')
        }
        held()
      }
      ok(missed.length <= rounds / 10, `Landings were missed with the seeds ${missed.join(', ')}`)
    } finally {
      await root.shutdown({ endSessions: true })
    }
  },
} satisfies Soak
