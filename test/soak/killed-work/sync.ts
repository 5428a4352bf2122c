import { deepStrictEqual } from 'node:assert'
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '#test/kit/folders.ts'
import type { KilledWork } from './world.ts'

/** An update, its application and its undo move a branch from one whole state to another, and leave begun work alone. */
export const sync: KilledWork = async ({ addRepository, requests: { sync: updates } }) => {
  const { path, git: run, commit: add } = await addRepository({ base: '0\n', draft: '' })
  await run('switch', '--quiet', '--create', 'topic')
  const tip = () => run('rev-parse', 'topic')
  const prepare = async () => {
    const { resultSha } = await updates.run(path, { target: 'main' })
    return resultSha!
  }
  return async (round) => {
    await run('restore', '.')
    await run('clean', '--quiet', '--force')
    const own = await add({ [`own-${round}`]: '' }, `Own ${round}`)
    await run('switch', '--quiet', 'main')
    await add({ base: `${round + 1}\n` }, `Main ${round}`)
    await run('switch', '--quiet', 'topic')
    writeFiles(path, { draft: `Draft ${round}`, 'untracked.txt': `${round}` })
    const results: string[] = [own]
    return {
      async start() {
        const result = await prepare()
        results.push(result)
        await updates.apply(path, null, result)
        await updates.undoApply(path, null, result)
      },
      async finish() {
        rmSync(join(path, '.git/index.lock'), { force: true })
        const before = await tip()
        const isKnown = results.includes(before) || (await run('log', '-1', '--format=%s')) === `Own ${round}`
        const isUpdated = async () => readFileSync(join(path, 'base'), 'utf8') === `${round + 1}\n`
        const status = await updates.status(path)
        if (!(await isUpdated())) {
          if (status.state !== 'idle') await updates.abort(path)
          await updates.apply(path, null, await prepare())
        }
        deepStrictEqual(
          {
            isKnown,
            isUpdated: await isUpdated(),
            subjects: (await run('log', '--format=%s', 'main..')).split('\n'),
            changes: (await run('status', '--porcelain')).split('\n'),
            draft: readFileSync(join(path, 'draft'), 'utf8'),
            branch: await run('symbolic-ref', '--short', 'HEAD'),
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
