/*
 * Decides whether a session can follow links into Orvane by itself and, where it can't, supplies
 * files that describe the targets. Prompts pass through attachReferenceSnapshots and text pasted
 * into a terminal through pasteReference; both consult readsOrvaneReferences and write into the
 * folder of the session's task. A snapshot that fails is logged, and the prompt or text goes on
 * without it.
 */
import { findAppLinks, type AppLink } from '#common/prompts/app-links.ts'
import { maxPromptAttachments, type PromptAttachment } from '#common/session/attachments.ts'
import { runsInTerminal } from '../reconnect/resumable.ts'
import type { ManagerContext } from '../manager-context.ts'
import { writeReferenceSnapshot } from './reference-snapshots.ts'

const maxSnapshots = 5

/** Whether the session looks up itself what a prompt refers to in Orvane. */
export function readsOrvaneReferences({ db, launching, live, memory }: ManagerContext, id: string): boolean {
  const chat = live.acp.get(id)
  // Only an agent that is up is asked. Its answer is remembered, so the session can still be
  // judged by it while the agent is away.
  if (chat && !['spawning', 'disconnected', 'terminated'].includes(chat.state)) {
    memory.readsReferences.set(id, chat.hasWorkspaceMcp())
  }
  const row = db.getSessionMetadata(id)
  const remembered = memory.readsReferences.get(id)
  // With neither a row nor a remembered answer the session counts as able to read links, so it
  // gets no files.
  if (!row) return remembered ?? true
  const delivery = (strategy: 'acp' | 'terminal') =>
    launching.capabilities.noteDelivery(row.adapterId, row.accountId, strategy) === 'reference'
  // A terminal is judged by its adapter alone, because a remembered answer comes from a chat.
  if (!chat && (live.terminal.has(id) || runsInTerminal({ launching }, row))) return delivery('terminal')
  return remembered ?? delivery('acp')
}

/** Adds files for what the prompt refers to and the session can't look up. The prompt is sent without them, too. */
export async function attachReferenceSnapshots(
  context: ManagerContext,
  id: string,
  prompt: string,
  attachments: PromptAttachment[],
  promptId?: string,
  options: { readsOrvane?: boolean; taskId?: string } = {},
): Promise<PromptAttachment[]> {
  try {
    const room = Math.min(maxSnapshots, maxPromptAttachments - attachments.length)
    // With two places left, only the first two links get files. The check for room above zero also
    // matters because slice with a negative end would count from the back and keep links.
    const links = room > 0 ? listSnapshotLinks(prompt).slice(0, room) : []
    if (links.length === 0 || (options.readsOrvane ?? readsOrvaneReferences(context, id))) return attachments
    const taskId = options.taskId ?? taskOf(context, id)
    if (!taskId) return attachments
    const snapshots: PromptAttachment[] = []
    for (const link of links) {
      // The same prompt and link give the same folder name: prompt p1 with a link to session s7
      // gives p1-session-s7.
      const folderName = promptId && `${promptId}-${link.kind}-${link.id}`
      const snapshot = await writeReferenceSnapshot(context, taskId, link, folderName)
      if (snapshot) snapshots.push(snapshot)
    }
    return snapshots.length > 0 ? [...attachments, ...snapshots] : attachments
  } catch (err) {
    context.logger.warn('reference snapshots: unable to attach', { sessionId: id, err })
    // Snapshots written before the failure are left out too: if the third link throws, the first
    // two aren't attached.
    return attachments
  }
}

/** One for each thing that the text links to. Notes come with the context of their task. */
function listSnapshotLinks(text: string): AppLink[] {
  const links = findAppLinks(text).filter(({ kind }) => kind !== 'note')
  // Two links to the same session make one group, of which the first is kept. Groups keep the
  // order of first appearance, so a cut to the room left favours the earliest links.
  return [...Map.groupBy(links, ({ kind, id }) => `${kind}/${id}`).values()].flatMap(([first]) => first ?? [])
}

const taskOf = ({ db, live }: ManagerContext, id: string) =>
  live.terminal.get(id)?.taskId ?? db.getSessionMetadata(id)?.taskId ?? undefined

/** False when nothing came into the terminal. */
export async function pasteReference(context: ManagerContext, id: string, text: string): Promise<boolean> {
  const { live, logger, terminals } = context
  if (!live.terminal.has(id)) return false
  const [link] = findAppLinks(text)
  // Text around the link would be lost if a file took its place, so only a paste that is nothing
  // but the link qualifies.
  const isOnlyLink = link !== undefined && link.address === text.trim() && link.kind !== 'note'
  const taskId = taskOf(context, id)
  if (isOnlyLink && taskId && !readsOrvaneReferences(context, id)) {
    try {
      const snapshot = await writeReferenceSnapshot(context, taskId, link)
      if (snapshot && (await terminals.attachToTerminal(id, [snapshot]))) return true
    } catch (err) {
      logger.warn('pasteReference: snapshot failed', { sessionId: id, err })
    }
  }
  return terminals.prefillTerminalInput(id, text)
}
