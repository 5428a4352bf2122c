/*
 * Gathers the folder's functions for queueing prompts, taking held ones back and building their
 * context into one service, bound to a single room. That room joins the neighbours handed in with
 * a memory made from their session states, so what one call notes there, such as a confirmed
 * restore of held prompts, a repeated call can find.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { handFirstPrompt } from './first-prompt.ts'
import { handToChat, noteContextDelivered } from './hand-to-chat.ts'
import { restoreHeldPrompts, confirmHeldPromptRestore, returnSubagentMessage } from './held-prompts.ts'
import { promptContextOf, buildSharedContextBlock, buildTaskResourcesBlock } from './prompt-context.ts'
import { createPromptsMemory, type PromptsNeighbours, type PromptsRoom } from './prompts-room.ts'
import { restoreQueuedPrompts, dropQueuedPrompts } from './queued-prompts.ts'
import { attachReferenceSnapshots, pasteReference } from './references.ts'
import { holdsWords, readSourceSession } from './source-sessions.ts'
import { withWaitingPrompts } from './waiting-for-terminal.ts'

/**
 * `Prompts` is derived from this object, so a function added here enters the service's type and
 * its binding together.
 */
const operations = {
  handFirstPrompt,
  handToChat,
  noteContextDelivered,
  restoreHeldPrompts,
  confirmHeldPromptRestore,
  returnSubagentMessage,
  promptContextOf,
  buildSharedContextBlock,
  buildTaskResourcesBlock,
  restoreQueuedPrompts,
  dropQueuedPrompts,
  attachReferenceSnapshots,
  pasteReference,
  readSourceSession,
  holdsWords,
  withWaitingPrompts,
}

/** What goes to an agent with a prompt, and the queue in which prompts wait, live or stored. Starts no agent. */
export type Prompts = RoomService<typeof operations>

export function createPrompts(neighbours: PromptsNeighbours): Prompts {
  const room: PromptsRoom = { ...neighbours, memory: createPromptsMemory(neighbours.states) }
  return bindRoom(room, operations)
}
