import { randomBytes } from 'node:crypto'
import type { Stats } from 'node:fs'
// oxlint-disable-next-line no-restricted-imports -- only files that it creates are opened
import { link, open, readdir, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { editHash, type WriteFileRequest } from '#common/git/file-contents.ts'
import { mergeLines } from '#common/text/merge-lines.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { commandFailed, GitCommandError } from '../errors/git-command-error.ts'

const maxEditedBytes = 64 * 1024 * 1024
const byteOrderMark = '\uFEFF'

/** An agent may write the file without a pause. */
const mergeAttempts = 5

/**
 * Replaces a file's text, unless it changed since the edit began. Changes in other lines are merged. Saves of one target must not overlap. What a kill leaves of
 * a save lies in the worktree's git directory, if that is on the same disk: beside the file, the next commit would take it.
 */
export async function saveText(target: string, request: WriteFileRequest, gitDir: string): Promise<void> {
  for (let left = request.base === undefined ? 0 : mergeAttempts; ; left--) {
    if (await trySaving(target, request, gitDir)) return
    if (left === 0) throw new GitCommandError('STALE_EDIT', `${request.path} changed on disk since it was read`)
  }
}

/** False when the file changed while it was saved. */
async function trySaving(
  target: string,
  { path, text, expectedHash, base }: WriteFileRequest,
  gitDir: string,
): Promise<boolean> {
  const [bytes, before] = await Promise.all([readOutsideFile(target, { maxBytes: maxEditedBytes }), stat(target)])
  let stored: string
  try {
    stored = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw commandFailed(`Not UTF-8 text, so it cannot be saved without loss: ${path}`)
  }
  const mark = stored.startsWith(byteOrderMark) ? byteOrderMark : ''
  const oldText = stored.slice(mark.length)
  const stale = new GitCommandError('STALE_EDIT', `${path} changed on disk since it was read`)
  const isAsRead = editHash(oldText) === expectedHash
  const [ancestor, ours, theirs] = [base ?? '', text, oldText].map((each) => each.replaceAll('\r\n', '\n'))
  const newText = isAsRead ? text : base === undefined ? undefined : mergeLines(ancestor!, ours!, theirs!)
  if (newText === undefined) throw stale
  // Flushing the new text can take long, and an agent may write the file meanwhile.
  const replaced = replaceFile(target, mark + withLineEndsOf(oldText, newText), before, gitDir, async (file) => {
    if (!bytes.equals(await readOutsideFile(file, { maxBytes: maxEditedBytes }))) throw stale
  })
  return replaced.then(
    () => true,
    (err: unknown) => {
      if (err !== stale) throw err
      return false
    },
  )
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

const leftoverPrefix = 'orvane-save-'

/** Of saves whose back end was killed. */
async function removeLeftovers(gitDir: string): Promise<void> {
  for (const name of await readdir(gitDir)) {
    const pid = name.startsWith(leftoverPrefix) && Number.parseInt(name.slice(leftoverPrefix.length), 10)
    if (pid && pid !== process.pid && !isPidTaken(pid)) await rm(join(gitDir, name), { force: true })
  }
}

async function replaceFile(
  target: string,
  content: string,
  { mode, uid, gid, dev }: Stats,
  gitDir: string,
  /** Fails where the file has changed. */
  check: (file: string) => Promise<void>,
): Promise<void> {
  const isOnSameDisk = (await stat(gitDir).catch(() => undefined))?.dev === dev
  if (isOnSameDisk) await removeLeftovers(gitDir)
  // Exclusively: what has that name already, a link perhaps, is neither written through nor removed.
  const create = async (name: string) => {
    const path = isOnSameDisk
      ? join(gitDir, `${leftoverPrefix}${process.pid}-${randomBytes(8).toString('hex')}`)
      : join(dirname(target), `.${name}.orvane-${process.pid}.tmp`)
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
      await check(to)
      const old = `${from}-old`
      // Not every disk has second names.
      const isKept = await link(to, old).then(
        () => true,
        () => false,
      )
      try {
        await rename(from, to)
        if (!isKept) return
        // Somebody may have added to the file since the last look.
        await check(old).catch(async (err: unknown) => {
          await rename(old, to)
          throw err
        })
      } finally {
        await rm(old, { force: true })
      }
    }
    await renameWhenFree(temporary.path, target, { rename: checkAndRename })
  } catch (err) {
    await rm(temporary.path, { force: true }).catch(() => {})
    throw err
  }
}
