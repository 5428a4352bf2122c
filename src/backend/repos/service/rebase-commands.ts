import { readDotGitFile } from '#backend/git/providers/paused-operations/markers.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { workInReplica } from '../checkout/replica.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

const isCommand = (step: string) => /^\s*(?:x|exec)\s/.test(step)
/** Git passes over the others. */
const isStep = (line: string) => /^\s*[a-z]/.test(line)
const isOther = (line: string) => isStep(line) && !isCommand(line)

/** Goes on with the paused rebase of a checkout, or of a replica. Answers whether it has stopped at a conflict. */
export type GoOn = (where: RepositoryHandle) => Promise<boolean>

/**
 * Goes on with a rebase that has commands of the person's to run. They may need what lies in the checkout beside its files, so
 * they run there. All commits between them are made in a replica, into which nobody else stages.
 */
export async function continueWithCommands(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { first, next }: { first: GoOn; next: GoOn },
): Promise<boolean> {
  const inReplica = (goOn: GoOn) =>
    workInReplica(lib, repo, 'post-checkout', (there) => goOnUntil(lib, there, isCommand, goOn))
  let stop = await inReplica(first)
  while (stop === 'reached') {
    stop = await goOnUntil(lib, repo, isOther, next)
    if (stop === 'reached') stop = await inReplica(next)
  }
  return stop === 'conflict'
}

/** `reached`: the next step is the first one that `isEnd` is true of. */
async function goOnUntil(
  lib: GitLibrary,
  where: RepositoryHandle,
  isEnd: (step: string) => boolean,
  goOn: GoOn,
): Promise<'reached' | 'conflict' | 'over'> {
  const gitDir = (await lib.provider.config.getGitDir(where.path)).uri
  const read = async (name: string) => (await readDotGitFile(gitDir, ['rebase-merge', name], { trim: false })) ?? ''
  const write = (name: string, text: string) => replaceFile(`${gitDir}/rebase-merge/${name}`, text)
  const todo = 'git-rebase-todo'

  const steps = (await read(todo)).split('\n')
  const end = steps.findIndex(isEnd)
  if (end === -1) return (await goOn(where)) ? 'conflict' : 'over'
  const rest = steps.slice(end).join('\n')
  const stop = 'break\n'
  await write(todo, [...steps.slice(0, end), `${stop}${rest}`].join('\n'))
  let isConflict = false
  let left = ''
  try {
    isConflict = await goOn(where)
  } finally {
    left = await read(todo)
    // The step is ours, and nobody is to meet it later.
    if (left.endsWith(stop + rest)) await write(todo, left.slice(0, -(stop + rest).length) + rest)
  }
  if (isConflict) return 'conflict'
  // It may have stopped where the person wants it to.
  if (left !== rest) return 'over'
  const done = await read('done')
  if (done.endsWith(stop)) await write('done', done.slice(0, -stop.length))
  return 'reached'
}
