import { editHash, type WriteFileRequest } from '#common/git/file-contents.ts'
import { mergeLines } from '#common/text/merge-lines.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { NewText } from '../checkout/replace-text.ts'
import { commandFailed, GitCommandError } from '../errors/git-command-error.ts'

const maxEditedBytes = 64 * 1024 * 1024
const byteOrderMark = '\uFEFF'

/** An agent may write the file without a pause. */
const mergeAttempts = 5

/** Replaces the text of a file. False when that has changed since it was prepared. */
type ReplaceText = (prepare: () => Promise<NewText>) => Promise<boolean>

/** Replaces a file's text, unless it changed since the edit began. Changes in other lines are merged. Saves of one target must not overlap. */
export async function saveText(target: string, request: WriteFileRequest, replace: ReplaceText): Promise<void> {
  const stale = new GitCommandError('STALE_EDIT', `${request.path} changed on disk since it was read`)
  for (let left = request.base === undefined ? 0 : mergeAttempts; left >= 0; left--) {
    const prepare = async () => {
      const text = await mergeWithDisk(target, request)
      if (!text) throw stale
      return text
    }
    if (await replace(prepare)) return
  }
  throw stale
}

/** Undefined where both have changed the same lines. */
async function mergeWithDisk(
  target: string,
  { path, text, expectedHash, base }: WriteFileRequest,
): Promise<NewText | undefined> {
  const before = await readOutsideFile(target, { maxBytes: maxEditedBytes })
  let stored: string
  try {
    stored = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(before)
  } catch {
    throw commandFailed(`Not UTF-8 text, so it cannot be saved without loss: ${path}`)
  }
  const mark = stored.startsWith(byteOrderMark) ? byteOrderMark : ''
  const oldText = stored.slice(mark.length)
  const isAsRead = editHash(oldText) === expectedHash
  const [ancestor, ours, theirs] = [base ?? '', text, oldText].map((each) => each.replaceAll('\r\n', '\n'))
  const newText = isAsRead ? text : base === undefined ? undefined : mergeLines(ancestor!, ours!, theirs!)
  return newText === undefined ? undefined : { before, after: mark + withLineEndsOf(oldText, newText) }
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
