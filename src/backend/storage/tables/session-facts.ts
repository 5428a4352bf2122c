/** Members of a session that its row keeps as JSON. Each reader answers undefined for a value that it refuses. */
import { z } from 'zod'
import { parseLaunchFailureRecord, type LaunchFailureRecord } from '#common/records/launch-failure.ts'
import { isSessionOrigin, type SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import {
  launchErrorCodes,
  type AccountMove,
  type LaunchErrorCode,
  type LimitOutcome,
  type ResumeSource,
} from '#common/session/record.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'

/** Why the last launch or stop of a session failed, or with `program_error` how its program ended in a terminal. */
export interface StoredSessionError {
  code: LaunchErrorCode | 'program_error'
  message: string
  /** Details of a failed start of the Orbiter. Only with `orbiter_start_failed`. */
  orbiter?: LaunchFailureRecord
  /** Set when the process runs outside of the sandbox. Only with `previous_process_running`. */
  hostBridged?: true
}

/**
 * How the person allowed something for the rest of the session. `allow_once`: by Orvane's own button; `allow_always`:
 * by the agent's option, which the agent itself forgets.
 */
export type SessionAllowance = 'allow_once' | 'allow_always'

/** What a child session last told the session that started it. */
export interface InboxRelay {
  seen?: { state: string; unread: boolean }
  report?: {
    to: string
    status: ReportStatus
    blockedOn?: { kind: string; ref?: string }
    newest: boolean
    idleHeld?: boolean
  }
  /** The session that was last told that this one idles without a report. */
  bareIdleTo?: string
  /** When the person last wrote to the session, in milliseconds, and whether the turn for that has begun. */
  personTurn?: { at: number; running: boolean }
}

export const reportStatuses = ['progress', 'done', 'blocked', 'failed'] as const
export type ReportStatus = (typeof reportStatuses)[number]

/** A turn that a usage limit cut off. */
export interface LimitCutoff {
  /** Milliseconds. */
  at: number
  accountId: string | null
  producedOutput: boolean
  /** Whether the session has queued the prompt again. */
  requeued: boolean
  promptText: string
  continuation: boolean
  attachments?: PromptAttachment[]
  origin?: SessionOrigin
  resent?: true
  limitResends?: number
  /** Present when the session continues once the account's usage resets. */
  continueAtReset?: QuotaHold
}

export const retryEndReasons = ['exhausted', 'stopped', 'restart', 'limit', 'message'] as const
export type RetryEndReason = (typeof retryEndReasons)[number]

/** The automatic retry of a failed turn. Times are ISO texts; `kind` and `failure` name the kind of failure. */
export type StoredTurnRetry =
  | { phase: 'pending'; attempt: number; maxAttempts: number; nextRetryAt: string; kind?: string }
  | { phase: 'ended'; reason: RetryEndReason; tries: number; at: string; failure?: string }

const maxErrorLength = 4096

const word = z.string().min(1)
const accountId = z.string().nullable()
const time = z.string().refine((value) => !Number.isNaN(Date.parse(value)))
const count = z.int().min(0)

const sessionErrorSchema = z.object({
  message: z.string().transform((message) => message.slice(0, maxErrorLength)),
  code: z.enum([...launchErrorCodes, 'program_error']),
  orbiter: z.unknown().optional(),
  hostBridged: z.unknown().optional(),
})

export function readSessionError(value: unknown): StoredSessionError | undefined {
  const { data } = sessionErrorSchema.safeParse(value)
  if (!data) return undefined
  const { message, code } = data
  const orbiter = code === 'orbiter_start_failed' ? parseLaunchFailureRecord(data.orbiter) : undefined
  const hostBridged = code === 'previous_process_running' && data.hostBridged === true
  return { code, message, ...(orbiter && { orbiter }), ...(hostBridged && { hostBridged }) }
}

const allowancesSchema = z.record(z.string(), z.enum(['allow_once', 'allow_always']))

export function readAllowances(value: unknown): Record<string, SessionAllowance> | undefined {
  return allowancesSchema.safeParse(value).data
}

const resumeSourceSchema = z.discriminatedUnion('version', [
  z.object({ version: z.literal(1), store: z.string(), family: z.string() }),
  z.object({ version: z.literal(2), store: z.string(), family: z.string(), filePath: word.regex(/^[^\0]*$/) }),
])

/**
 * Reads the source from which a conversation resumes. An unreadable one stays a source, but of no known store, because
 * the conversation must not resume from just any copy.
 */
export function readResumeSource(value: unknown): ResumeSource {
  return resumeSourceSchema.safeParse(value).data ?? { version: 1, store: '', family: '' }
}

const inboxRelaySchema = z.object({
  seen: optionalOrDropped(z.object({ state: word, unread: z.boolean() })),
  report: optionalOrDropped(
    z.object({
      to: word,
      status: z.enum(reportStatuses),
      blockedOn: z.object({ kind: word, ref: z.string().optional() }).optional(),
      newest: z.boolean(),
      idleHeld: z.boolean().optional(),
    }),
  ),
  bareIdleTo: optionalOrDropped(word),
  personTurn: optionalOrDropped(z.object({ at: z.number(), running: z.boolean() })),
})

export function readInboxRelay(value: unknown): InboxRelay | undefined {
  const { data } = inboxRelaySchema.safeParse(value)
  return data?.seen || data?.report || data?.personTurn ? withoutUndefined(data) : undefined
}

const quotaHoldSchema = z.object({ releaseAt: z.number().nullable(), fromUsage: z.boolean().optional() })

const limitCutoffSchema = z.object({
  at: z.number(),
  accountId,
  producedOutput: z.boolean(),
  requeued: z.boolean(),
  promptText: z.string(),
  continuation: z.boolean(),
  attachments: z.array(z.object({ name: z.string(), mimeType: z.string(), path: z.string() })).optional(),
  origin: z.unknown().optional(),
  resent: z.boolean().optional(),
  limitResends: count.optional(),
  continueAtReset: quotaHoldSchema.optional(),
})

export function readLimitCutoff(value: unknown): LimitCutoff | undefined {
  const { data } = limitCutoffSchema.safeParse(value)
  if (!data) return undefined
  const { attachments, origin, resent, limitResends } = data
  return withoutUndefined({
    ...data,
    attachments: attachments?.length ? attachments : undefined,
    origin: isSessionOrigin(origin) && origin.kind !== 'subagent' ? origin : undefined,
    resent: resent || undefined,
    limitResends: limitResends || undefined,
  })
}

const accountMoveSchema = z.object({
  fromAccountId: accountId,
  toAccountId: accountId,
  trigger: word,
  at: z.number(),
  limitAt: z.number().optional(),
})

export function readAccountMove(value: unknown): AccountMove | undefined {
  return accountMoveSchema.safeParse(value).data
}

const outcome = { limitAt: z.number(), at: z.number(), fromAccountId: accountId }
const releaseAt = z.number().nullable()

const limitOutcomeSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('deciding'), ...outcome }),
  z.object({ kind: z.literal('waiting'), ...outcome, releaseAt, noOtherAccount: z.literal(true).optional() }),
  z.object({ kind: z.literal('no-room'), ...outcome, releaseAt }),
  z.object({ kind: z.literal('ask'), ...outcome, releaseAt, decidedBy: word.optional() }),
  z.object({ kind: z.literal('moved'), ...outcome, toAccountId: accountId }),
  z.object({
    kind: z.literal('deferred'),
    ...outcome,
    toAccountId: accountId,
    blockedBy: z.literal('background-work'),
  }),
  z.object({ kind: z.literal('failed'), ...outcome, toAccountId: accountId, releaseAt, decidedBy: word.optional() }),
])

export function readLimitOutcome(value: unknown): LimitOutcome | undefined {
  return limitOutcomeSchema.safeParse(value).data
}

const turnRetrySchema = z.discriminatedUnion('phase', [
  z.object({
    phase: z.literal('pending'),
    attempt: z.int().min(1),
    maxAttempts: z.int(),
    nextRetryAt: time,
    kind: word.optional(),
  }),
  z.object({
    phase: z.literal('ended'),
    reason: z.enum(retryEndReasons),
    tries: z.int(),
    at: time,
    failure: word.optional(),
  }),
])

export function readTurnRetry(value: unknown): StoredTurnRetry | undefined {
  return turnRetrySchema.safeParse(value).data
}

/** Makes a schema optional: a value that doesn't fit is dropped, and the rest of the record stays. */
function optionalOrDropped<T extends z.ZodType>(schema: T) {
  return schema.optional().catch(undefined)
}
