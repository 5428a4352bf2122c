/*
 * Follows the user's prompts from the queue to the transcript and shows user messages that the
 * agent itself sends. A prompt enters `queuedPrompts`, may be held or dropped, and leaves the
 * queue when it becomes a row or is dropped. Its id is then kept among the delivered or dropped
 * ones. Messages from the agent take another path: they are ignored as an echo right after a
 * prompt, and otherwise gathered piece by piece into one row.
 */
import { sessionOriginFromPromptHead } from '#common/prompts/prompt-origin.ts'
import { textOf } from '#common/json/read.ts'
import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import type { ContentBlock } from '#common/session/acp.ts'
import type {
  PromptDroppedUpdate,
  PromptQueuedUpdate,
  PromptsHeldUpdate,
  UserPromptUpdate,
} from '#common/session/updates.ts'
import { baseName } from '#common/text/base-name.ts'
import type { MessageAttachment, UserEntry } from '../entries.ts'
import type { QueuedPrompt } from '../stream-state.ts'
import { commitAssistantDraft } from './assistant-text.ts'
import { withMember, withoutKey, type StreamEdit } from './stream-edit.ts'

/** Adds a prompt that has reached the agent. */
export function applyUserPrompt(edit: StreamEdit, update: UserPromptUpdate): void {
  const { promptId, text, attachments, origin, steered, approvesPlan } = update
  // The reply so far has to become a row before the prompt does, or it would end up below it.
  commitAssistantDraft(edit)
  edit.addRow({
    type: 'user',
    ...edit.startRow('user'),
    content: text,
    ...(attachments?.length && { attachments }),
    ...(promptId && { promptId }),
    ...(origin && { origin }),
    ...(steered && { steered }),
  })
  // From here on `applyUserContent` takes user text from the agent for an echo, until a different
  // update clears the flag.
  edit.set({ lastUserFromPrompt: true, lastTurnError: undefined })
  const plan = edit.state.plans.at(-1)
  // The approval goes to the newest version of the plan, and its review no longer waits.
  if (approvesPlan && plan) edit.set({ approvedPlanSourceId: plan.sourceId, pendingPlanReview: null })
  if (promptId) {
    leaveQueue(edit, promptId)
    markDelivered(edit, promptId)
  }
}

export function applyPromptQueued(edit: StreamEdit, { type: _type, ...prompt }: PromptQueuedUpdate): void {
  const { queuedPrompts, droppedPromptIds } = edit.state
  const place = queuedPrompts.findIndex(({ promptId }) => promptId === prompt.promptId)
  // A prompt queued again under the same id keeps its place and replaces the old one. It also no
  // longer counts as dropped.
  edit.set({
    queuedPrompts: place === -1 ? [...queuedPrompts, prompt] : queuedPrompts.with(place, prompt),
    droppedPromptIds: withoutKey(droppedPromptIds, prompt.promptId),
  })
}

/** Marks prompts that couldn't be sent. They are moved to the front of the queue. */
export function applyPromptsHeld(edit: StreamEdit, { promptIds, detail }: PromptsHeldUpdate): void {
  const { queuedPrompts } = edit.state
  const isHeld = ({ promptId }: QueuedPrompt) => promptIds.includes(promptId)
  const held = queuedPrompts.filter(isHeld).map((prompt) => ({ ...prompt, held: detail }))
  // Held prompts keep their order in the queue, whatever the order of `promptIds`. With a, b, c
  // queued and c, b held, the result is b, c, a. Ids that aren't queued are ignored.
  if (held.length > 0) edit.set({ queuedPrompts: [...held, ...queuedPrompts.filter((prompt) => !isHeld(prompt))] })
}

export function applyPromptDropped(edit: StreamEdit, { promptId, reason }: PromptDroppedUpdate): void {
  leaveQueue(edit, promptId)
  edit.set({ droppedPromptIds: new Map(edit.state.droppedPromptIds).set(promptId, reason) })
  // A prompt can leave the queue as dropped because it was delivered after all, so it counts as
  // both.
  if (reason === 'delivered') markDelivered(edit, promptId)
}

function leaveQueue(edit: StreamEdit, promptId: string): void {
  const { queuedPrompts } = edit.state
  const rest = queuedPrompts.filter((prompt) => prompt.promptId !== promptId)
  // The queue is set only if a prompt was removed, so its array otherwise stays the same object.
  if (rest.length < queuedPrompts.length) edit.set({ queuedPrompts: rest })
}

function markDelivered(edit: StreamEdit, promptId: string): void {
  const { deliveredPromptIds, openTurnPromptIds } = edit.state
  edit.set({
    deliveredPromptIds: withMember(deliveredPromptIds, promptId),
    openTurnPromptIds: withMember(openTurnPromptIds, promptId),
  })
}

/** Handles a message of the user that the agent sends: it repeats its prompt, or replays an older conversation. */
export function applyUserContent(edit: StreamEdit, part: ContentBlock, messageId: string | undefined): void {
  const { lastUserFromPrompt, replayedUserMessage } = edit.state
  if (lastUserFromPrompt) return
  commitAssistantDraft(edit)
  const isSame = replayedUserMessage?.messageId === messageId
  // Without a replayed message and without an id, both sides above are undefined and `isSame` is
  // true. The second check then makes this start from an empty message.
  const before = (isSame && replayedUserMessage) || { text: '', attachments: [], place: null }
  const attachment = attachmentOf(part)
  const text = part.type === 'text' ? before.text + part.text : before.text
  const attachments = attachment ? [...before.attachments, attachment] : before.attachments
  // Injected context may be spread over several chunks, so the whole raw text is stripped again
  // each time, and not just the new piece.
  const content = stripInjectedContext(text).trim()

  let { place } = before
  // `place` stays null while a message has nothing to show, for example when it has held nothing
  // but injected context so far. The row is added with the first visible piece and rewritten by
  // later ones.
  const row = place === null ? undefined : edit.rows[place]
  const told: Pick<UserEntry, 'content' | 'attachments' | 'origin'> = {
    content,
    ...(attachments.length > 0 && { attachments: [...attachments] }),
    origin: sessionOriginFromPromptHead(text, content),
  }
  if (row?.type === 'user') edit.setRow(place!, { ...row, ...told })
  else if (content !== '' || attachments.length > 0) {
    place = edit.rows.length
    edit.addRow({ type: 'user', ...edit.startRow('user'), ...told })
  }
  // The raw text is stored, not the stripped one, because the next chunk continues it.
  edit.set({ replayedUserMessage: { messageId, text, attachments, place } })
}

function attachmentOf(part: ContentBlock): MessageAttachment | undefined {
  switch (part.type) {
    case 'image':
      return { name: part.uri ? baseName(part.uri) : 'image', ...typeOf(part), data: part.data }
    case 'resource_link':
      return { name: textOf(part.name) ?? baseName(part.uri), ...typeOf(part) }
    case 'resource':
      return { name: baseName(part.resource.uri), ...typeOf(part.resource) }
    default:
      return undefined
  }
}

function typeOf(part: { mimeType?: unknown }): Pick<MessageAttachment, 'mimeType'> {
  const mimeType = textOf(part.mimeType)
  return mimeType === undefined ? {} : { mimeType }
}
