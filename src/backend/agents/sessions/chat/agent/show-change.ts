import { editOnDisk, maxComparedBytes } from '#backend/agents/sessions/content/edit-on-disk.ts'
import { overwriteMeta, readOverwriteMark } from '#common/session/overwrite-mark.ts'
import type { ToolCallContent, ToolCallUpdate } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'
import { emitUpdate } from '../stream.ts'
import { findToolCall, noteToolCall } from './told-calls.ts'

type Diff = Extract<ToolCallContent, { type: 'diff' }>

/**
 * Shows what a tool that asks nobody does to files, compared with their content when we are told of it. The call's row
 * keeps that, since what comes later tells less.
 */
export function showChange(session: ChatSession, update: Partial<ToolCallUpdate>): void {
  const { toolCallId = '', content, kind, rawInput, status } = update
  if (status === 'failed' || !(content || (kind === 'edit' && rawInput))) return
  const known = findToolCall(session, toolCallId)?.content?.filter(isDiff) ?? []
  const asked = { content, rawInput: kind === 'edit' ? rawInput : undefined }
  const now = editOnDisk(asked, session.worktreePath, { isRunning: true })
  if (!now) {
    if (content) update.content = [...known, ...content]
    return
  }
  update.content = now.map((entry) => (isDiff(entry) && known.find((earlier) => isSame(earlier, entry))) || entry)
  if (update.content.some(isUnknown)) void compareWithCommit(session, toolCallId, update.content)
}

/**
 * Compares an edit with the last commit, when it was done before anybody could look at the files: that is the nearest
 * that is left.
 */
async function compareWithCommit(
  session: ChatSession,
  toolCallId: string,
  content: readonly ToolCallContent[],
): Promise<void> {
  const compared = await Promise.all(
    content.map(async (entry) => {
      if (!isUnknown(entry)) return entry
      const oldText = await session.services.readCommitted(session.worktreePath, entry.path)
      const isKnown = oldText !== undefined && oldText !== entry.newText && oldText.length <= maxComparedBytes
      return isKnown
        ? { ...entry, oldText, _meta: { ...entry._meta, kind: 'update', ...overwriteMeta('committed') } }
        : entry
    }),
  )
  // Work that is told of after a turn's end would begin another one.
  if (!session.streamTurnOpen || compared.every((entry, index) => entry === content[index])) return
  emitChange(session, toolCallId, compared)
}

/** Adds a change to the call's row, beside what the agent itself tells. */
export function emitChange(session: ChatSession, toolCallId: string, content: ToolCallContent[]): void {
  noteToolCall(session, { toolCallId, content })
  emitUpdate(session, {
    type: 'session_update',
    update: { sessionUpdate: 'tool_call_update', toolCallId, content },
  })
}

const isDiff = (entry: ToolCallContent): entry is Diff => entry.type === 'diff'
const isSame = (one: Diff, other: Diff) => one.path === other.path && one.newText === other.newText
const isUnknown = (entry: ToolCallContent): entry is Diff =>
  isDiff(entry) && typeof entry.oldText !== 'string' && readOverwriteMark(entry._meta) === undefined
