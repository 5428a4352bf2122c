import { readlink } from 'node:fs/promises'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { quotePath } from '#backend/git/parsers/path-quoting.ts'
import { hasBinaryName, looksBinary } from '../files/content-probe.ts'
import { resolveWorktreeFilePath } from '../files/worktree-paths.ts'

/** The diff that git would give once the file is added. For a symbolic link, `text` is its target. */
export function untrackedFileDiff(path: string, text: string, link = false): string | undefined {
  if (text === '') return undefined
  const isTerminated = text.endsWith('\n')
  const lines = (isTerminated ? text.slice(0, -1) : text).split('\n')
  return [
    `diff --git ${quotePath(`a/${path}`)} ${quotePath(`b/${path}`)}`,
    link ? 'new file mode 120000' : 'new file mode 100644',
    '--- /dev/null',
    `+++ ${quotePath(`b/${path}`)}`,
    lines.length === 1 ? '@@ -0,0 +1 @@' : `@@ -0,0 +1,${lines.length} @@`,
    ...lines.map((line) => `+${line}`),
    ...(isTerminated ? [] : ['\\ No newline at end of file']),
    '',
  ].join('\n')
}

/** Nothing for a file that is binary, larger than `limit` bytes, or can't be read. A link is never followed. */
export async function readUntrackedFileText(
  worktreePath: string,
  path: string,
  limit: number,
): Promise<{ text: string; link: boolean } | undefined> {
  try {
    const { target, stats } = await resolveWorktreeFilePath(worktreePath, path, 'read')
    if (stats?.isSymbolicLink()) return { text: await readlink(target), link: true }
    if (!stats?.isFile() || stats.size > limit || hasBinaryName(path)) return undefined
    const bytes = await readOutsideFile(target, { maxBytes: limit })
    return looksBinary(bytes) ? undefined : { text: bytes.toString('utf8'), link: false }
  } catch {
    // An agent may delete or replace the file at any moment.
    return undefined
  }
}
