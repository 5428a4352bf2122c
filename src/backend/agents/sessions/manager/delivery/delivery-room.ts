import type { GroundPart } from '../manager-ground.ts'
import type { Prompts } from '../prompts/prompts.ts'
import type { Reconnecting } from '../reconnect/reconnecting.ts'
import { createKeyedRunQueue } from '../registry/run-queue.ts'
import type { LimitsPort } from '../upward-ports.ts'

export const deliveryGround = [
  'chat',
  'db',
  'inbox',
  'launching',
  'live',
  'logger',
  'operations',
  'placeTrust',
  'terminals',
  'times',
  'track',
] as const

export interface DeliveryNeighbours extends GroundPart<typeof deliveryGround> {
  prompts: Pick<Prompts, 'attachReferenceSnapshots' | 'handToChat' | 'promptContextOf'>
  reconnecting: Pick<Reconnecting, 'replaceOutdatedAgent' | 'requestReconnect'>
  limits: Pick<LimitsPort, 'noteAcceptedSend'>
}

export const createDeliveryMemory = () => ({
  /** Answers to permission requests, by the request's id: those to one request come one after the other. */
  permissionAnswers: createKeyedRunQueue<'answer'>(),
  /** Pastes into terminals, by the session's id: those into one terminal come one after the other. */
  terminalInputs: createKeyedRunQueue<'paste'>(),
})

/** What the functions of this folder work with, and only they. */
export interface DeliveryRoom extends DeliveryNeighbours {
  memory: ReturnType<typeof createDeliveryMemory>
}
