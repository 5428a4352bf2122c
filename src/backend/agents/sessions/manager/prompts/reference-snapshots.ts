/*
 * Turns a linked session or task into a Markdown file inside the folder of the task that holds the
 * link, and hands it back as an attachment. The link's kind picks the function that builds a name
 * and a text; both answer undefined when the row is gone, which ends the work before a file is
 * stored. Errors from reading a conversation or storing the file are not caught here, so callers
 * have to handle them.
 */
import { join } from 'node:path'
import { ownWordsOf } from '#backend/agents/sessions/context/context-items.ts'
import { sessionSnapshotText } from '#backend/agents/sessions/messages/session-snapshot.ts'
import { storeAttachmentUpload } from '#backend/storage/attachments/attachment-files.ts'
import { isPlainFolderName } from '#backend/storage/attachments/attachment-names.ts'
import type { AppLink } from '#common/prompts/app-links.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { readConversation } from './source-sessions.ts'

const mimeType = 'text/markdown'

/**
 * Writes what a link leads to into a file, in the folder of the task whose session can't follow it. Undefined when
 * there is nothing to write, or no folder.
 */
export async function writeReferenceSnapshot(
  room: PromptsRoom,
  taskId: string,
  { kind, id }: Pick<AppLink, 'kind' | 'id'>,
  folderName?: string,
): Promise<PromptAttachment | undefined> {
  const folderPath = room.db.getTask(taskId)?.folderPath
  // Without a folder path the chain stops here, so no conversation is read for nothing. Every kind
  // but 'session' is looked up as a task.
  const snapshot = folderPath && (kind === 'session' ? await describeSession(room, id) : describeTask(room, id))
  if (!snapshot) return undefined
  const name = `${snapshot.name}.md`
  const content = Buffer.from(snapshot.text)
  // A name that is not a plain folder name is dropped instead of failing the snapshot; the upload
  // then gets no dirName.
  const dirName = folderName && isPlainFolderName(folderName) ? folderName : undefined
  const root = join(folderPath, 'references')
  const { path } = await storeAttachmentUpload(root, name, mimeType, content, maxAttachmentBytes, { dirName })
  return { name, mimeType, path }
}

async function describeSession(room: PromptsRoom, id: string): Promise<{ name: string; text: string } | undefined> {
  const { db, launching } = room
  const row = db.getSessionMetadata(id)
  if (!row) return undefined
  // An empty label counts as missing here, so the name falls back as far as the id and is not
  // blank.
  const name = row.customLabel || row.label || id
  const text = sessionSnapshotText({
    label: name,
    sessionId: id,
    adapterName: launching.getAdapterMap().get(row.adapterId)?.name ?? row.adapterId,
    taskName: row.taskId ? db.getTaskName(row.taskId) : undefined,
    takenAt: new Date(),
    ...(await readConversation(room, id)),
  })
  return { name, text }
}

function describeTask({ db }: PromptsRoom, id: string): { name: string; text: string } | undefined {
  const task = db.getTask(id)
  if (!task) return undefined
  const { name, status, prompt, contextItems } = task
  const notes = contextItems.flatMap((item) =>
    item.type === 'markdown' && item.origin !== 'prompt'
      ? `## ${item.title || 'Note'}\n\n${ownWordsOf(item.content)}`
      : [],
  )
  const lead = `> Snapshot of an Orvane task (${status}), taken ${new Date().toISOString()}. The task may have changed since.`
  // Empty parts are filtered out first, so a task without a prompt has no gap between the lead and
  // its notes.
  return { name, text: [`# ${name}`, lead, ownWordsOf(prompt), ...notes].filter(Boolean).join('\n\n') }
}
