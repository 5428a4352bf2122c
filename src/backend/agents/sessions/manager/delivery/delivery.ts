/*
 * Gathers the delivery functions of the neighbouring modules in one table and binds them to a
 * shared room, so that callers hold a single service. The room is the neighbours' services plus a
 * delivery memory, and the functions shown here take it as their first argument. State that has to
 * outlive a single call belongs in the room.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { createDeliveryMemory, type DeliveryNeighbours, type DeliveryRoom } from './delivery-room.ts'
import { resumeCutOffPrompts } from './cut-off-prompts.ts'
import { deliverInboxPointer, readInboxNow } from './inbox-delivery.ts'
import { inboxWakeStatus } from './inbox-wake-status.ts'
import { interruptAndSend } from './interrupt-and-send.ts'
import { answerPermission } from './permission-answers.ts'
import { answerQuestion, answerPlanReview } from './question-answers.ts'
import { sendPrompt, cancel } from './send-prompt.ts'
import { submitStagedTerminalPrompt, holdFirstTerminalTurn } from './staged-prompts.ts'
import { sendToSubagent, stopBackgroundTask, stopSubagent } from './subagents.ts'

/**
 * The Delivery type is derived from this table, so a function added here needs no second
 * declaration.
 */
const operations = {
  deliverInboxPointer,
  readInboxNow,
  inboxWakeStatus,
  interruptAndSend,
  answerPermission,
  answerQuestion,
  answerPlanReview,
  sendPrompt,
  resumeCutOffPrompts,
  cancel,
  submitStagedTerminalPrompt,
  holdFirstTerminalTurn,
  sendToSubagent,
  stopSubagent,
  stopBackgroundTask,
}

/** Brings prompts, answers and inbox wakes to the agent of a session, and starts the agent if need be. */
export type Delivery = RoomService<typeof operations>

export function createDelivery(neighbours: DeliveryNeighbours): Delivery {
  // Made once per service, not per operation, so that calls on the same service meet in the same
  // memory.
  const room: DeliveryRoom = { ...neighbours, memory: createDeliveryMemory() }
  return bindRoom(room, operations)
}
