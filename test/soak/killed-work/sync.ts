/*
 * Updates a branch from main, undoes that and may be killed on the way, then brings the update to
 * its end and compares history, files and branch. The rounds build on each other in one
 * repository: each adds a commit to topic and one to main, and leaves topic updated for the next.
 * Uncommitted changes lie in the folder all the while and must come through untouched.
 */
import { deepStrictEqual } from 'node:assert'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '#test/kit/folders.ts'
import type { KilledWork } from './world.ts'

/** An update, its application and its undo move a branch from one whole state to another, and leave begun work alone. */
export const sync: KilledWork = async ({ addRepository, requests: { sync: updates } }) => {
  const repository = await addRepository({ base: '0\n', draft: '' })
  const { path } = repository
  await repository.git('switch', '--quiet', '--create', 'topic')
  const tip = () => repository.git('rev-parse', 'topic')
  const prepare = async () => {
    const { resultSha } = await updates.run(path, { target: 'main' })
    return resultSha!
  }
  return async (round) => {
    // The draft and the untracked file of the round before have to go first, or they would mix
    // with this round's commits and the switch of branches.
    await repository.git('restore', '.')
    await repository.git('clean', '--quiet', '--force')
    const own = await repository.commit({ [`own-${round}`]: '' }, `Own ${round}`)
    await repository.git('switch', '--quiet', 'main')
    await repository.commit({ base: `${round + 1}\n` }, `Main ${round}`)
    await repository.git('switch', '--quiet', 'topic')
    writeFiles(path, { draft: `Draft ${round}`, 'untracked.txt': `${round}` })
    // These are the tips that topic may have after a kill: its own commit, or a prepared result.
    // The result is noted before it is applied, so it is known even if the kill comes during that
    // step.
    const results: string[] = [own]
    return {
      async start() {
        const result = await prepare()
        results.push(result)
        await updates.apply(path, null, result)
        await updates.undoApply(path, null, result)
      },
      async finish() {
        // A git that was killed leaves its lock behind, and later commands that write the index
        // would refuse to run.
        rmSync(join(path, '.git/index.lock'), { force: true })
        const before = await tip()
        const isKnown =
          results.includes(before) || (await repository.git('log', '-1', '--format=%s')) === `Own ${round}`
        const isUpdated = async () => readFileSync(join(path, 'base'), 'utf8') === `${round + 1}\n`
        const status = await updates.status(path)
        // This is also the way after a start that ran to its end, since that one closes with an
        // undo. An update that is still under way is aborted before a new one is prepared.
        if (!(await isUpdated())) {
          if (status.state !== 'idle') await updates.abort(path)
          await updates.apply(path, null, await prepare())
        }
        // Git lists the newest commit first, so round 2 expects Own 2, Own 1 and Own 0 on top of
        // main.
        deepStrictEqual(
          {
            isKnown,
            isUpdated: await isUpdated(),
            subjects: (await repository.git('log', '--format=%s', 'main..')).split('\n'),
            changes: (await repository.git('status', '--porcelain')).split('\n'),
            draft: readFileSync(join(path, 'draft'), 'utf8'),
            branch: await repository.git('symbolic-ref', '--short', 'HEAD'),
          },
          {
            isKnown: true,
            isUpdated: true,
            subjects: Array.from({ length: round + 1 }, (_, at) => `Own ${round - at}`),
            changes: [' M draft', '?? untracked.txt'],
            draft: `Draft ${round}`,
            branch: 'topic',
          },
        )
      },
    }
  }
}
