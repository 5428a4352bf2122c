/*
 * Stages and commits a batch of new files while the server may be killed, then checks the history.
 * Each round adds a folder to the same repository, so the rounds build on each other and must
 * leave nothing uncommitted.
 */
import { deepStrictEqual } from 'node:assert'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '#test/kit/folders.ts'
import type { KilledWork } from './world.ts'

const filesPerCommit = 200

/** Every file is in one commit, whenever the back end and its git are killed. */
export const commit: KilledWork = async ({ addRepository, requests: { git } }) => {
  const repository = await addRepository()
  const { path } = repository
  return async (round) => {
    const files = Array.from({ length: filesPerCommit }, (_, file) => [`${round}/${file}.txt`, `${round}.${file}\n`])
    writeFiles(path, Object.fromEntries(files) as Record<string, string>)
    // Unique to the round, so that the latest message tells whether this commit was made before
    // the kill.
    const message = `Commit ${round}`
    const commitAll = async () => {
      await git.stage(path)
      await git.commit(path, message)
    }
    return {
      start: commitAll,
      async finish() {
        // What a killed git leaves behind, as the product tells people to do.
        rmSync(join(path, '.git/index.lock'), { force: true })
        // If the commit is missing, staging starts over too, since the kill may have come halfway
        // through it.
        if ((await repository.git('log', '-1', '--format=%s')) !== message) await commitAll()
        // The count expects one commit from before round 0 and one for each round: 2 after round
        // 0, 5 after round 3. The last file of round 0 reads "0.199".
        deepStrictEqual(
          {
            message: await repository.git('log', '-1', '--format=%s'),
            commits: (await repository.git('log', '--format=%s')).split('\n').length,
            changes: await repository.git('status', '--porcelain'),
            last: await repository.git('show', `HEAD:${round}/${filesPerCommit - 1}.txt`),
            files: (await repository.git('ls-tree', '-r', '--name-only', 'HEAD', `${round}/`)).split('\n').length,
          },
          { message, commits: round + 2, changes: '', last: `${round}.${filesPerCommit - 1}`, files: filesPerCommit },
        )
      },
    }
  }
}
