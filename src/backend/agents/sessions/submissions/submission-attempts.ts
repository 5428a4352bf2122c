import { isRecord } from '#common/json/read.ts'
import { isSessionId } from '#common/records/session-id.ts'
import {
  isInlineAttachment,
  isPromptAttachment,
  maxPromptAttachments,
  type PromptAttachment,
} from '#common/session/attachments.ts'
import { materializeInlineAttachment } from '#backend/storage/attachments/attachment-files.ts'
import { presentAttachments, validateAttachments } from '#backend/storage/attachments/attachment-records.ts'

/** `sending`: being typed now. `uncertain`: it may have arrived. `rejected`: it certainly has not. */
export const submissionStates = ['sending', 'uncertain', 'rejected'] as const
export type SubmissionState = (typeof submissionStates)[number]

/** A prompt that was typed into an agent's terminal, kept until its fate is known, so that it can be offered again. */
export interface SubmissionAttempt {
  sessionId: string
  attemptId: string
  state: SubmissionState
  payload: SubmissionPayload
  rejectionReason?: string
  /** `staged_prompt`: the prompt had been staged, and was taken back. */
  origin?: 'staged_prompt'
  /** The user has it in the composer again. */
  restored?: true
}

export interface SubmissionPayload {
  prompt: string
  attachments?: PromptAttachment[]
  reviewItemIds?: string[]
}

export const isAttemptId = isSessionId

/**
 * Checks an attempt, and fails with the first thing that is wrong. Pages send attempts, and files of them may be of any
 * age.
 */
export function validateSubmissionAttempt(attempt: unknown): asserts attempt is SubmissionAttempt {
  if (!isRecord(attempt) || !isSessionId(attempt.sessionId)) throw new TypeError('Invalid session id')
  if (!isAttemptId(attempt.attemptId)) throw new TypeError('Invalid attempt id')
  if (!isSubmissionState(attempt.state)) throw new TypeError('Invalid recovery state')
  const { payload, rejectionReason, origin, restored } = attempt
  if (!isRecord(payload) || typeof payload.prompt !== 'string') {
    throw new TypeError('A recovery attempt must have a prompt')
  }
  const { attachments, reviewItemIds } = payload
  if (attachments !== undefined) {
    if (!Array.isArray(attachments)) throw new TypeError('Attachments must be an array')
    if (attachments.length > maxPromptAttachments) {
      throw new RangeError(`A submission attempt may retain at most ${maxPromptAttachments} attachments`)
    }
    if (!attachments.every(isPromptAttachment)) throw new TypeError('Invalid attachment payload')
    validateAttachments(attachments)
  }
  if (reviewItemIds !== undefined && !isIdList(reviewItemIds)) {
    throw new TypeError('The review item ids must be a list of ids')
  }
  if (rejectionReason !== undefined && typeof rejectionReason !== 'string') {
    throw new TypeError('A rejection reason must be a string')
  }
  if (origin !== undefined && origin !== 'staged_prompt') throw new TypeError('Invalid recovery origin')
  if (restored !== undefined && typeof restored !== 'boolean') {
    throw new TypeError('The restored flag must be a boolean')
  }
}

/** Reads a stored attempt as far as it can be used: rather without its attachments than not at all. */
export function readSubmissionAttempt(
  stored: unknown,
  sessionId: string,
  attachmentRoot: string,
): SubmissionAttempt | undefined {
  if (!isRecord(stored) || stored.sessionId !== sessionId || typeof stored.attemptId !== 'string') return undefined
  const { attemptId, state, payload, rejectionReason, origin, restored } = stored
  if (!isSubmissionState(state) || !isRecord(payload) || typeof payload.prompt !== 'string') return undefined
  if (rejectionReason !== undefined && typeof rejectionReason !== 'string') return undefined
  const attachments = readAttachments(payload.attachments, sessionId, attachmentRoot)
  if (!attachments) return undefined

  const { prompt, reviewItemIds } = payload
  const withoutAttachments: SubmissionAttempt = {
    sessionId,
    attemptId,
    state,
    payload: { prompt, ...(isIdList(reviewItemIds) && { reviewItemIds }) },
    ...(rejectionReason !== undefined && { rejectionReason }),
    ...(origin === 'staged_prompt' && { origin }),
    ...(restored === true && { restored }),
  }
  const whole = { ...withoutAttachments, payload: { ...withoutAttachments.payload, attachments } }
  return [...(attachments.length > 0 ? [whole] : []), withoutAttachments].find(isValid)
}

/**
 * Reads the attachments of an attempt; undefined for a value that never was any. Older records become files; if one
 * cannot, none is kept.
 */
function readAttachments(stored: unknown, sessionId: string, root: string): PromptAttachment[] | undefined {
  if (stored === undefined) return []
  if (!Array.isArray(stored)) return undefined
  if (!stored.every((attachment) => isPromptAttachment(attachment) || isInlineAttachment(attachment))) return undefined
  try {
    const attachments = stored.map((attachment) =>
      isPromptAttachment(attachment) ? attachment : materializeInlineAttachment(root, sessionId, attachment),
    )
    return presentAttachments(attachments)
  } catch {
    return []
  }
}

function isValid(attempt: SubmissionAttempt): boolean {
  try {
    validateSubmissionAttempt(attempt)
    return true
  } catch {
    return false
  }
}

function isSubmissionState(value: unknown): value is SubmissionState {
  return submissionStates.includes(value as SubmissionState)
}

function isIdList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isSessionId)
}
