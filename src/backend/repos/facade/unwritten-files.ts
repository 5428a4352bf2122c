import { pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import type { GitExecPort } from './run-git.ts'
import { splitNul } from './untracked-in-the-way.ts'

/** What git says when it fails in the midst of writing files, as on a full disk. Before that it may fail to write objects. */
export const unwrittenFile =
  /unable to (?:write|create|unlink) (?:file|symlink|old|new index)\b(?!.*\.git\/).*|cannot create directory at .*|\S+: smudge filter .*/

interface HalfWritten {
  /** What changed between the two was to be brought into the files. */
  from: string
  to: string
  /** The commit that the index was read from. */
  head: string
}

/** Git had found nothing in the way, and leaves behind what it has written until it failed. The index is as it was. */
export async function takeBackFiles(port: Pick<GitExecPort, 'exec'>, { from, to, head }: HalfWritten): Promise<void> {
  const list = async (...args: string[]) =>
    new Set(splitNul(await port.exec([args[0]!, '--no-renames', '--name-only', '-z', ...args.slice(1)])))
  const added = await list('diff-tree', '-r', '--diff-filter=A', from, to)
  for (const paths of pathspecBatches([...added]))
    await port.exec(['clean', '--force', '--quiet', '-x', '--', ...paths])
  const changed = (await list('diff-files')).intersection(await list('diff-tree', '-r', from, to))
  // Git leaves a file alone whose new version is staged already, and it may have later edits.
  const staged = await list('diff-index', '--cached', head)
  const stdin = [...changed.difference(staged)].join('\0')
  await port.exec(['checkout-index', '--force', '--quiet', '-z', '--stdin'], { stdin })
}
