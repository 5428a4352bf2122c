import { randomBytes } from 'node:crypto'
import type { Stats } from 'node:fs'
// oxlint-disable-next-line no-restricted-imports -- only files that it creates are opened
import { open, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { editHash, type WriteFileRequest } from '#common/git/file-contents.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { commandFailed, GitCommandError } from '../errors/git-command-error.ts'

const maxEditedBytes = 64 * 1024 * 1024
const byteOrderMark = '\uFEFF'

/** Replaces a file's text, unless it changed since the edit began. Saves of one target must not overlap. */
export async function saveText(target: string, { path, text, expectedHash }: WriteFileRequest): Promise<void> {
  const [bytes, before] = await Promise.all([readOutsideFile(target, { maxBytes: maxEditedBytes }), stat(target)])
  let stored: string
  try {
    stored = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw commandFailed(`Not UTF-8 text, so it cannot be saved without loss: ${path}`)
  }
  const mark = stored.startsWith(byteOrderMark) ? byteOrderMark : ''
  const oldText = stored.slice(mark.length)
  const stale = () => new GitCommandError('STALE_EDIT', `${path} changed on disk since it was read`)
  if (editHash(oldText) !== expectedHash) throw stale()
  // Flushing the new text can take long, and an agent may write the file meanwhile.
  await replaceFile(target, mark + withLineEndsOf(oldText, text), before, async () => {
    if (!bytes.equals(await readOutsideFile(target, { maxBytes: maxEditedBytes }))) throw stale()
  })
}

/** An editor ends every line alike. A line that the file holds keeps its own end; a new one gets the usual one. */
export function withLineEndsOf(oldText: string, text: string): string {
  if (!oldText.includes('\r\n')) return text
  const oldLines = oldText.split('\n').slice(0, -1)
  const usesCarriageReturns = oldLines.filter((line) => line.endsWith('\r')).length * 2 >= oldLines.length
  const byContent = Map.groupBy(oldLines.toReversed(), (line) => line.replace(/\r$/, ''))
  const lines = text.split('\n')
  const last = lines.pop()
  const adapt = (line: string) =>
    byContent.get(line.replace(/\r$/, ''))?.pop() ?? (usesCarriageReturns && !line.endsWith('\r') ? `${line}\r` : line)
  return [...lines.map(adapt), last].join('\n')
}

async function replaceFile(
  target: string,
  content: string,
  { mode, uid, gid }: Stats,
  lastCheck: () => Promise<void>,
): Promise<void> {
  // Exclusively: what has that name already, a link perhaps, is neither written through nor removed.
  const create = async (name: string) => {
    const path = join(dirname(target), `.${name}.orvane-${process.pid}.tmp`)
    return { path, file: await open(path, 'wx', 0o600) }
  }
  const temporary = await create(basename(target)).catch((err: unknown) => {
    if (codeOf(err) !== 'EEXIST' && codeOf(err) !== 'ENAMETOOLONG') throw err
    return create(randomBytes(8).toString('hex'))
  })
  try {
    {
      await using file = temporary.file
      await file.writeFile(content)
      // Where a server works as root, the person's own programs must still be able to write the file. Others may only keep
      // its group, if that.
      await file.chown(uid, gid).catch(() => file.chown(-1, gid).catch(() => {}))
      await file.chmod(mode & 0o7777)
      await file.sync()
    }
    const checkAndRename = async (from: string, to: string) => {
      await lastCheck()
      await rename(from, to)
    }
    await renameWhenFree(temporary.path, target, { rename: checkAndRename })
  } catch (err) {
    await rm(temporary.path, { force: true }).catch(() => {})
    throw err
  }
}
