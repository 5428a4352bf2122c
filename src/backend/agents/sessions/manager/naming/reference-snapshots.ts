/*
 * Turns a linked session or task into a Markdown file that can go along with a prompt.
 * writeReferenceSnapshot finds the folder of the receiving task, has the link's target rendered
 * from stored data, and saves the text under that folder. The taskId names the task that gets the
 * file, while the link's id names what is described.
 */
import { join } from 'node:path'
import type { AppLink } from '#common/prompts/app-links.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import { storeAttachmentUpload } from '#backend/storage/attachments/attachment-files.ts'
import { isPlainFolderName } from '#backend/storage/attachments/attachment-names.ts'
import { ownWordsOf } from '#backend/agents/sessions/context/context-items.ts'
import { sessionSnapshotText } from '#backend/agents/sessions/messages/session-snapshot.ts'
import type { ManagerContext } from '../manager-context.ts'
import { listMessages } from '../start/source-sessions.ts'

const mimeType = 'text/markdown'

/**
 * Writes down what a link leads to, in the folder of the task whose session can't follow it. Undefined when there is
 * nothing to write, or no folder.
 */
export async function writeReferenceSnapshot(
  context: ManagerContext,
  taskId: string,
  { kind, id }: Pick<AppLink, 'kind' | 'id'>,
  folderName?: string,
): Promise<PromptAttachment | undefined> {
  const folderPath = context.db.getTask(taskId)?.folderPath
  // Without a folder nothing is rendered. Every kind other than session is looked up as a task, so
  // callers have to leave out links to notes beforehand.
  const snapshot = folderPath && (kind === 'session' ? describeSession(context, id) : describeTask(context, id))
  if (!snapshot) return undefined
  const name = `${snapshot.name}.md`
  const content = Buffer.from(snapshot.text)
  // A folder name that isn't plain is dropped, not refused, and the file is stored without it.
  const dirName = folderName && isPlainFolderName(folderName) ? folderName : undefined
  const root = join(folderPath, 'references')
  const { path } = await storeAttachmentUpload(root, name, mimeType, content, maxAttachmentBytes, { dirName })
  return { name, mimeType, path }
}

function describeSession(context: ManagerContext, id: string): { name: string; text: string } | undefined {
  const { db, launching } = context
  const row = db.getSessionMetadata(id)
  if (!row) return undefined
  // An empty label counts as none: a customLabel of '' with the label 'Fix tests' gives 'Fix
  // tests', and two empty ones give the id.
  const name = row.customLabel || row.label || id
  const text = sessionSnapshotText({
    label: name,
    sessionId: id,
    adapterName: launching.getAdapterMap().get(row.adapterId)?.name ?? row.adapterId,
    taskName: row.taskId ? db.getTaskName(row.taskId) : undefined,
    takenAt: new Date(),
    messages: listMessages(context, id),
    historyCut: false,
  })
  return { name, text }
}

function describeTask({ db }: ManagerContext, id: string): { name: string; text: string } | undefined {
  const task = db.getTask(id)
  if (!task) return undefined
  const { name, status, prompt, contextItems } = task
  // Items that stem from the prompt are skipped, since the prompt is added separately below and
  // would appear twice.
  const notes = contextItems.flatMap((item) =>
    item.type === 'markdown' && item.origin !== 'prompt'
      ? `## ${item.title || 'Note'}\n\n${ownWordsOf(item.content)}`
      : [],
  )
  const lead = `> Snapshot of an Orvane task (${status}), taken ${new Date().toISOString()}. The task may have changed since.`
  // Empty parts are dropped before joining, so a task without a prompt or notes gives just its
  // heading and the lead, with no stray blank lines.
  return { name, text: [`# ${name}`, lead, ownWordsOf(prompt), ...notes].filter(Boolean).join('\n\n') }
}
