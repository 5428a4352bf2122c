import { recordOf, textOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ExternalTranscripts } from '../members/transcripts.ts'

/** Takes an update with its time: an ISO time, or null when the transcript doesn't tell. */
export type EmitTimed = (update: SessionUpdate, at: string | null) => void

export type RecordFacts = Pick<ExternalTranscripts, 'timeOf' | 'stopReasonOf'>

export const timeOfRecord = ({ timeOf }: RecordFacts, record: unknown) =>
  (timeOf ? timeOf(record) : textOf(recordOf(record)?.timestamp)) ?? null

/** Updates that programs also write between turns, so that they begin none. */
const settingKinds = new Set([
  'current_mode_update',
  'config_option_update',
  'available_commands_update',
  'session_info_update',
  'usage_update',
])

export const kindOf = (update: SessionUpdate) =>
  update.type === 'session_update' ? update.update.sessionUpdate : update.type

export const isPrompt = (update: SessionUpdate) => ['user_prompt', 'user_message_chunk'].includes(kindOf(update))

/** Finds where turns end. Few transcripts say so: a turn has ended where the person speaks after the agent. */
export class TurnBoundaries {
  emittedAny = false
  assistantSinceBoundary = false
  stopReason: string | undefined
  lastAt: string | null = null
  emit: EmitTimed
  #hasPrompt = false

  constructor(emit: EmitTimed) {
    this.emit = emit
  }

  /** Takes the updates of one record. */
  pass(updates: readonly SessionUpdate[], at: string | null, stopReason?: string): void {
    for (const update of updates) {
      if (update.type === 'user_prompt' && update.steered) this.assistantSinceBoundary = true
      else if (isPrompt(update)) this.endTurn()
      else if (update.type === 'turn_complete' || update.type === 'turn_closed') this.#noteBoundary()
      else if (update.type === 'session_update' && !settingKinds.has(kindOf(update))) this.assistantSinceBoundary = true
      this.#hasPrompt ||= isPrompt(update)
      this.emittedAny = true
      this.lastAt = at ?? this.lastAt
      this.emit(update, at)
    }
    this.stopReason = stopReason ?? this.stopReason
  }

  /**
   * Ends the turn, if there is one: the agent has said something since the last end, or was cut off before it could.
   */
  endTurn(): void {
    if (this.assistantSinceBoundary || (this.#hasPrompt && this.stopReason))
      this.emit({ type: 'turn_complete', stopReason: this.stopReason ?? 'end_turn' }, this.lastAt)
    this.#noteBoundary()
  }

  #noteBoundary(): void {
    this.assistantSinceBoundary = false
    this.#hasPrompt = false
    this.stopReason = undefined
  }
}
