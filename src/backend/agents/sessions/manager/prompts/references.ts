import { findAppLinks, type AppLink } from '#common/prompts/app-links.ts'
import { maxPromptAttachments, type PromptAttachment } from '#common/session/attachments.ts'
import { runsInTerminal } from '../records/resumable.ts'
import type { OutgoingPrompt } from './outgoing-prompt.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { writeReferenceSnapshot } from './reference-snapshots.ts'

const maxSnapshots = 5

/** Whether the session looks up itself what a prompt refers to in Orvane. */
export function readsOrvaneReferences(room: PromptsRoom, id: string): boolean {
  const { db, launching, live, memory } = room
  const chat = live.acp.get(id)
  if (chat && !['spawning', 'disconnected', 'terminated'].includes(chat.state)) {
    memory.readsReferences.set(id, chat.hasWorkspaceMcp())
  }
  const row = db.getSessionMetadata(id)
  const remembered = memory.readsReferences.get(id)
  if (!row) return remembered ?? true
  const adapter = room.chat.workspaceMcp && launching.getAdapterMap().get(row.adapterId)
  if (!chat && (live.terminal.has(id) || runsInTerminal(room, row))) return Boolean(adapter?.terminalWorkspaceMcp)
  return remembered ?? (adapter !== undefined && !adapter.acpIgnoresMcpServers)
}

/**
 * Adds files for what the prompt refers to and the session can't look up. A failure doesn't keep the prompt from being
 * sent.
 */
export async function attachReferenceSnapshots(
  room: PromptsRoom,
  id: string,
  { text, attachments = [], promptId }: OutgoingPrompt,
  options: { readsOrvane?: boolean; taskId?: string } = {},
): Promise<PromptAttachment[]> {
  try {
    const free = Math.min(maxSnapshots, maxPromptAttachments - attachments.length)
    const links = free > 0 ? listSnapshotLinks(text).slice(0, free) : []
    if (links.length === 0 || (options.readsOrvane ?? readsOrvaneReferences(room, id))) return attachments
    const taskId = options.taskId ?? taskOf(room, id)
    if (!taskId) return attachments
    const snapshots: PromptAttachment[] = []
    for (const link of links) {
      const folderName = promptId && `${promptId}-${link.kind}-${link.id}`
      const snapshot = await writeReferenceSnapshot(room, taskId, link, folderName)
      if (snapshot) snapshots.push(snapshot)
    }
    return snapshots.length > 0 ? [...attachments, ...snapshots] : attachments
  } catch (err) {
    room.logger.warn('reference snapshots: unable to attach', { sessionId: id, err })
    return attachments
  }
}

/** The links in a text that need a file, each once. Notes come with the context of their task. */
function listSnapshotLinks(text: string): AppLink[] {
  const links = findAppLinks(text).filter(({ kind }) => kind !== 'note')
  return [...Map.groupBy(links, ({ kind, id }) => `${kind}/${id}`).values()].flatMap(([first]) => first ?? [])
}

const taskOf = ({ db, live }: PromptsRoom, id: string) =>
  live.terminal.get(id)?.taskId ?? db.getSessionMetadata(id)?.taskId ?? undefined

/** Pastes a reference into the session's terminal. False when nothing came into it. */
export async function pasteReference(room: PromptsRoom, id: string, text: string): Promise<boolean> {
  const { live, logger, terminals } = room
  if (!live.terminal.has(id)) return false
  const [link] = findAppLinks(text)
  const isOnlyLink = link !== undefined && link.address === text.trim() && link.kind !== 'note'
  const taskId = taskOf(room, id)
  if (isOnlyLink && taskId && !readsOrvaneReferences(room, id)) {
    try {
      const snapshot = await writeReferenceSnapshot(room, taskId, link)
      if (snapshot && (await terminals.attachToTerminal(id, [snapshot]))) return true
    } catch (err) {
      logger.warn('pasteReference: snapshot failed', { sessionId: id, err })
    }
  }
  return terminals.prefillTerminalInput(id, text)
}
