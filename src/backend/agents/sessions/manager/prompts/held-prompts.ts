import type { TransferredPrompt } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { heldPromptsOf } from '#backend/agents/sessions/chat/queue/restored-queue.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { promptDraftOf } from '#common/session/prompt-draft.ts'
import type { HeldPrompts, ComposerDraft } from '#common/session/session-requests.ts'
import type { PromptsRoom } from './prompts-room.ts'
import { dropQueuedPrompts, restoreQueuedPrompts } from './queued-prompts.ts'

/** The prompts that are held back because sending them failed, for the user to take back. They stay where they are. */
export function restoreHeldPrompts(room: PromptsRoom, id: string): HeldPrompts | null {
  const { restoreId, prompts } = findHeldPrompts(room, id)
  if (restoreId === undefined) return null
  return {
    restoreId,
    promptIds: prompts.map(({ promptId }) => promptId),
    text: prompts
      .map(({ text }) => text)
      .filter(Boolean)
      .join('\n\n'),
    attachments: prompts.flatMap(({ attachments }) => attachments ?? []),
  }
}

/**
 * Takes the held prompts out of the queue, because they have become this draft. That is stored in the same step, so
 * that the words are never lost and never there twice. Answers the draft, or nothing when somebody else has taken them.
 */
export function confirmHeldPromptRestore(
  room: PromptsRoom,
  id: string,
  restoreId: string,
  promptIds: string[],
  draft: ComposerDraft,
): ComposerDraft | null {
  const { db, live, memory } = room
  const confirmed = memory.confirmedRestores.get(id)
  // A page that got no answer asks once more.
  if (confirmed?.restoreId === restoreId) return isSameDraft(confirmed.draft, draft) ? draft : null
  const held = findHeldPrompts(room, id)
  if (held.restoreId === undefined) return null
  const isSame =
    held.restoreId === restoreId && held.prompts.map(({ promptId }) => promptId).join() === promptIds.join()
  if (!isSame) {
    const message = 'Held prompt batch changed before confirmation'
    throw new CodedError('held_prompts_changed', message, { kind: 'conflict' })
  }

  const storeDraft = () => db.setEditorDraft(...promptDraftOf(id), draft.text)
  const session = live.acp.get(id)
  if (session) {
    session.retireHeldPrompts(restoreId, promptIds, (rows) =>
      db.transaction(() => {
        storeDraft()
        for (const { update, at } of rows) db.appendSessionUpdate(id, update, at)
      }),
    )
  } else {
    db.transaction(() => {
      storeDraft()
      dropQueuedPrompts(room, id, 'removed', promptIds)
    })
  }
  memory.confirmedRestores.set(id, { restoreId, draft })
  reportDraft(room, id)
  return draft
}

/**
 * Returns a message for a sub-agent to the composer: the agent that has started the sub-agent may still want to know.
 */
export function returnSubagentMessage(room: PromptsRoom, id: string, text: string): void {
  const place = promptDraftOf(id)
  const draft = room.db.getEditorDraft(...place)
  room.db.setEditorDraft(...place, draft ? `${draft}\n\n${text}` : text)
  reportDraft(room, id)
}

function reportDraft({ events }: PromptsRoom, id: string): void {
  const [scope, scopeId, field] = promptDraftOf(id)
  events.emit('editor-draft-changed', { scope, scopeId, field })
}

function findHeldPrompts(
  room: PromptsRoom,
  id: string,
): { restoreId: string | undefined; prompts: Pick<TransferredPrompt, 'promptId' | 'text' | 'attachments'>[] } {
  const { db, live } = room
  const session = live.acp.get(id)
  if (session) {
    return {
      restoreId: session.heldRestoreId,
      prompts: session.pendingPrompts.filter(({ status }) => status === 'held'),
    }
  }
  const { hasRows, prompts } = restoreQueuedPrompts(room, id)
  const held = hasRows ? heldPromptsOf(db.getSessionUpdates(id)) : new Map<string, never>()
  const heldPrompts = prompts.filter(({ promptId }) => held.has(promptId))
  return { restoreId: held.get(heldPrompts[0]?.promptId ?? '')?.restoreId, prompts: heldPrompts }
}

const isSameDraft = (one: ComposerDraft, other: ComposerDraft) => JSON.stringify(one) === JSON.stringify(other)
