import { readlinkSync } from 'node:fs'
import { dirname, isAbsolute, resolve } from 'node:path'
import { fileEditOfToolInput, type FileEdit } from '#common/agents/tool-input.ts'
import { overwriteMeta } from '#common/session/overwrite-mark.ts'
import type { ToolCallContent, ToolCallUpdate } from '#common/session/acp.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'

type Diff = Extract<ToolCallContent, { type: 'diff' }>
type OnDisk = { is: 'missing' } | { is: 'text'; text: string } | { is: 'unknown' }

/** The largest text that is compared. A larger one takes longer than anybody would read in the result. */
export const maxComparedBytes = 256 * 1024

interface ReadingOptions {
  maxBytes?: number
  /** The tool doesn't wait for an answer, and may have written its files already. */
  isRunning?: boolean
}

/**
 * What a tool will do to the files as they are now. Many agents tell only the new text of a file that they write, as if there
 * had been none. Ask before the tool runs, or as soon as it is told of.
 */
export function editOnDisk(
  { content, rawInput }: Pick<ToolCallUpdate, 'content' | 'rawInput'>,
  folder: string,
  options: ReadingOptions = {},
): ToolCallContent[] | undefined {
  const edit = fileEditOfToolInput(rawInput)
  const given = content?.some(({ type }) => type === 'diff') ? content : edit && [diffOf(edit)]
  return given?.map((entry) => (entry.type === 'diff' ? compare(entry, edit, folder, options) : entry))
}

const diffOf = (edit: FileEdit): Diff =>
  edit.kind === 'write'
    ? { type: 'diff', path: edit.filePath, oldText: null, newText: edit.content }
    : { type: 'diff', path: edit.filePath, oldText: edit.oldString, newText: edit.newString }

function compare(
  given: Diff,
  edit: FileEdit | null,
  folder: string,
  { maxBytes = maxComparedBytes, isRunning = false }: ReadingOptions,
): Diff {
  const named = resolve(folder, given.path)
  const ownEdit = edit && resolve(folder, edit.filePath) === named ? edit : null
  const path = followLinks(named)
  // A commit can bring a link to any file of the person's.
  const leavesFolder = isAtOrBelow(named, folder) && !isAtOrBelow(path, followLinks(folder))
  const diff = leavesFolder ? { ...given, path } : given
  const isWhole = typeof diff.oldText !== 'string' || ownEdit?.kind === 'write'
  const isEverywhere = ownEdit?.kind === 'replace' && ownEdit.replaceAll
  if (!isWhole && !isEverywhere) return diff

  const now = diff.newText.length > maxBytes ? unread(path) : readNow(path, maxBytes)
  if (isRunning && now.is === 'text' && now.text === diff.newText) return diff
  if (isEverywhere) {
    if (now.is !== 'text' || !now.text.includes(ownEdit.oldString)) return diff
    const newText = now.text.replaceAll(ownEdit.oldString, () => ownEdit.newString)
    return { ...diff, oldText: now.text, newText, _meta: { ...diff._meta, kind: 'update' } }
  }
  switch (now.is) {
    case 'missing':
      return { ...diff, oldText: null, _meta: { ...diff._meta, ...overwriteMeta('nothing') } }
    case 'text':
      return {
        ...diff,
        oldText: now.text,
        _meta: { ...diff._meta, kind: 'update', ...(now.text && overwriteMeta('shown')) },
      }
    case 'unknown':
      return { ...diff, oldText: null, _meta: { ...diff._meta, ...overwriteMeta('unread') } }
  }
}

/** The path that a link leads to, also when no file is there yet. */
function followLinks(path: string, mostLinks = 10): string {
  const real = realPathSoFar(path)
  try {
    return mostLinks > 0 ? followLinks(resolve(dirname(real), readlinkSync(real)), mostLinks - 1) : real
  } catch {
    return real
  }
}

function readNow(path: string, maxBytes: number): OnDisk {
  // Nobody has told in which folder it is.
  if (!isAbsolute(path)) return { is: 'unknown' }
  try {
    const text = readOutsideTextSync(path, maxBytes)
    return text.includes('\0') ? { is: 'unknown' } : { is: 'text', text }
  } catch (err) {
    return isMissing(err) ? { is: 'missing' } : { is: 'unknown' }
  }
}

/** What is known of a file that is not read: only whether it is missing. */
function unread(path: string): OnDisk {
  const now = readNow(path, 0)
  return now.is === 'missing' ? now : { is: 'unknown' }
}
