import { isAbsolute, resolve } from 'node:path'
import { fileEditOfToolInput, type FileEdit } from '#common/agents/tool-input.ts'
import { overwriteMeta } from '#common/session/overwrite-mark.ts'
import type { ToolCallContent, ToolCallUpdate } from '#common/session/acp.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'

type Diff = Extract<ToolCallContent, { type: 'diff' }>
type OnDisk = { is: 'missing' } | { is: 'text'; text: string } | { is: 'unknown' }

/** A larger text takes the log longer to compare than anybody would read in it. */
const maxComparedBytes = 256 * 1024

/**
 * What a tool will do to the files as they are now. Many agents tell only the new text of a file that they write, as if there
 * had been none. Ask before the tool runs.
 */
export function editOnDisk(
  { content, rawInput }: Pick<ToolCallUpdate, 'content' | 'rawInput'>,
  folder: string,
  maxBytes = maxComparedBytes,
): ToolCallContent[] | undefined {
  const edit = fileEditOfToolInput(rawInput)
  const given = content?.some(({ type }) => type === 'diff') ? content : edit && [diffOf(edit)]
  return given?.map((entry) => (entry.type === 'diff' ? compare(entry, edit, folder, maxBytes) : entry))
}

const diffOf = (edit: FileEdit): Diff =>
  edit.kind === 'write'
    ? { type: 'diff', path: edit.filePath, oldText: null, newText: edit.content }
    : { type: 'diff', path: edit.filePath, oldText: edit.oldString, newText: edit.newString }

function compare(diff: Diff, edit: FileEdit | null, folder: string, maxBytes: number): Diff {
  const path = resolve(folder, diff.path)
  const ownEdit = edit && resolve(folder, edit.filePath) === path ? edit : null
  const isWhole = typeof diff.oldText !== 'string' || ownEdit?.kind === 'write'
  const isEverywhere = ownEdit?.kind === 'replace' && ownEdit.replaceAll
  if (!isWhole && !isEverywhere) return diff

  const now = diff.newText.length > maxBytes ? unread(path) : readNow(path, maxBytes)
  if (isEverywhere) {
    if (now.is !== 'text' || !now.text.includes(ownEdit.oldString)) return diff
    const newText = now.text.replaceAll(ownEdit.oldString, () => ownEdit.newString)
    return { ...diff, oldText: now.text, newText, _meta: { ...diff._meta, kind: 'update' } }
  }
  switch (now.is) {
    case 'missing':
      return { ...diff, oldText: null }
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

/** Whether it is there at all. */
function unread(path: string): OnDisk {
  const now = readNow(path, 0)
  return now.is === 'missing' ? now : { is: 'unknown' }
}
