import { ancestorsOf } from '#backend/git/paths.ts'
import { pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { untrackedInTheWay } from '../errors/reason-mappings.ts'
import { indexLocked } from '../errors/to-git-command-error.ts'
import type { ChangeOutcome, CheckoutChange, Draft } from './checkout-change.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { readableName } from './place.ts'
import type { RunGit } from './ref-moves.ts'

/** For `prepare`: brings what changed from one commit to another into index and files, and leaves local changes alone. */
export const bringTree =
  (from: string, to: string): CheckoutChange['prepare'] =>
  async ({ stage, inPlace, spare }: Draft) => {
    await spareStaged(inPlace, from, to, spare)
    await stage(['read-tree', '-m', '-u', from, to])
    return 'follow-index'
  }

/** For `prepare`: lays these files ready as the next index has them, or as `--ours` or `--theirs` of a conflict. */
export async function stageFromIndex({ stage }: Draft, paths: readonly string[], ...side: string[]): Promise<void> {
  // Else git doesn't know a file outside of a sparse checkout.
  const checkOut = ['checkout', '--ignore-skip-worktree-bits', ...side, '--']
  for (const batch of pathspecBatches(paths, checkOut)) await stage([...checkOut, ...batch])
}

/** Git overwrites what is staged where a file takes the place of a folder, or a folder that of a file. */
async function spareStaged(git: RunGit, from: string, to: string, emptyIndex: NodeJS.ProcessEnv): Promise<void> {
  const options = ['-r', '-z', '--no-renames', '--name-status', '--diff-filter=AD']
  // Git would read the index, and makes no use of it.
  const listed = splitNul(await git(['diff-tree', ...options, from, to], { env: emptyIndex }))
  const list = (kind: string) => listed.filter((_, at) => at % 2 === 1 && listed[at - 1] === kind)
  const swapped = findSwapped(list('A'), list('D')).map(readableName)
  const edited = ['diff-index', '--cached', '--name-only', '--diff-filter=d', '-z', from, '--']
  for (const paths of pathspecBatches(swapped)) {
    const [path] = splitNul(await git([...edited, ...paths]))
    if (path !== undefined) throw new GitCommandError('LOCAL_CHANGES', editedText(readableName(path)))
  }
}

/** Files that come where a folder goes, or go where one comes, and the files of that folder. */
function findSwapped(added: readonly string[], deleted: readonly string[]): string[] {
  const find = (files: ReadonlySet<string>, others: readonly string[]) =>
    others.flatMap((path) => {
      const folder = [...ancestorsOf(path)].find((above) => files.has(above))
      return folder === undefined ? [] : [folder, path]
    })
  return [...new Set([...find(new Set(added), deleted), ...find(new Set(deleted), added)])]
}

const editedText = (path: string) => `The local changes of '${path}' would be overwritten`

/** For whoever names the branch to a person, and tells them to commit its changes: what is in the way can't be committed. */
export function throwIfEdited(outcome: ChangeOutcome): void {
  if (outcome.is === 'refused' && outcome.because === 'edited-meanwhile')
    throw new Error(editedText(readableName(outcome.path)))
}

/** As other git operations fail. */
export function throwUnlessDone(outcome: ChangeOutcome): void {
  if (outcome.is === 'done') return
  const { because, path } = outcome
  const name = readableName(path)
  if (because === 'index-locked') throw indexLocked(path)
  if (because === 'in-the-way') throw new GitCommandError('LOCAL_CHANGES', untrackedInTheWay(name))
  throw new GitCommandError('LOCAL_CHANGES', editedText(name))
}
