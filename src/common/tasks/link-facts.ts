/** The facts of a linked item that its row keeps as JSON. Every reader gives undefined for what it refuses. */
import { z } from 'zod'

export const checksStates = ['success', 'failure', 'pending', 'none'] as const
export type ChecksState = (typeof checksStates)[number]

export const mergeabilities = ['mergeable', 'conflicts', 'blocked-by-policy', 'unknown'] as const
export type Mergeability = (typeof mergeabilities)[number]

export const checkConclusions = [
  'success',
  'failure',
  'neutral',
  'skipped',
  'cancelled',
  'timed-out',
  'action-required',
  'startup-failure',
  'stale',
] as const
export type CheckConclusion = (typeof checkConclusions)[number]

export const queueRemovalReasons = [
  'manual',
  'merge',
  'merge-conflict',
  'ci-failure',
  'ci-timeout',
  'already-merged',
  'queue-cleared',
  'roll-back',
  'branch-protections',
  'git-tree-invalid',
  'invalid-merge-commit',
  'unknown',
] as const
export type QueueRemovalReason = (typeof queueRemovalReasons)[number]

/** Where a pull request stands in its host's merge queue. `required`: it can be merged through the queue only. */
export type MergeQueueState =
  | { status: 'queued'; position?: number; enqueuedAt?: string; required?: boolean }
  | { status: 'removed'; reason: QueueRemovalReason; removedAt?: string; required?: boolean }
  | { status: 'none'; required?: boolean }

export interface FailedCheck {
  id: string
  name: string
  workflowName?: string
  url?: string
  required?: boolean
  conclusion: CheckConclusion
  hasLog: boolean
}

/** An issue on GitHub that a Linear issue is kept in step with. */
export interface SyncReference {
  service: string
  id: string
  /** Null, like the two below, when the tracker does not say which issue it is. */
  owner: string | null
  repo: string | null
  number: number | null
}

export interface MovedTo {
  url: string
  identifier: string | null
}

/** What a session was last told of a pull request that it watches. */
export interface PrWatchBaseline {
  headSha: string | null
  checks: ChecksState | null
  reviewsBy: string[] | null
  /** The ids of the checks that have failed on `headSha`; null when they are not known. */
  failedCheckIds: string[] | null
  mergeQueue: MergeQueueState['status'] | null
  mergeability: string | null
  checksSeen: boolean
  headSeen: { sha: string; seenAt: string; noChecksReported: boolean } | null
  /** How many reports in a row told of reviews only. */
  reviewOnlyReports: number
}

const time = z.string().refine((value) => !Number.isNaN(Date.parse(value)))

/** A member that is not well formed is left out. */
const when = <T extends z.ZodType>(schema: T) => schema.optional().catch(undefined)

const mergeQueueSchema = z.discriminatedUnion('status', [
  z.object({
    status: z.literal('queued'),
    position: when(z.number()),
    enqueuedAt: when(time),
    required: when(z.boolean()),
  }),
  z.object({
    status: z.literal('removed'),
    reason: z.enum(queueRemovalReasons),
    removedAt: when(time),
    required: when(z.boolean()),
  }),
  z.object({ status: z.literal('none'), required: when(z.boolean()) }),
])

export function readMergeQueue(value: unknown): MergeQueueState | undefined {
  return mergeQueueSchema.safeParse(value).data
}

const failedCheckSchema = z.object({
  id: z.string(),
  name: z.string(),
  workflowName: when(z.string()),
  url: when(z.string()),
  required: when(z.boolean()),
  conclusion: z.enum(checkConclusions),
  hasLog: z.boolean(),
})

export function readFailedChecks(value: unknown): FailedCheck[] | undefined {
  return Array.isArray(value) ? value.flatMap((item) => failedCheckSchema.safeParse(item).data ?? []) : undefined
}

const syncReferenceSchema = z.object({
  service: z.string(),
  id: z.string(),
  owner: z.string().nullable(),
  repo: z.string().nullable(),
  number: z.number().nullable(),
})

export function readSyncReferences(value: unknown): SyncReference[] | undefined {
  return z.array(syncReferenceSchema).safeParse(value).data
}

const baselineSchema = z.object({
  headSha: z.string().nullable(),
  checks: z.enum(checksStates).nullable(),
  reviewsBy: z.array(z.string()).nullable(),
  failedCheckIds: z.array(z.string()).nullable().default(null),
  mergeQueue: z.enum(['queued', 'removed', 'none']).nullable(),
  mergeability: z.string().nullable(),
  checksSeen: z.boolean(),
  headSeen: z.object({ sha: z.string(), seenAt: z.string(), noChecksReported: z.boolean() }).nullable(),
  reviewOnlyReports: z.int().min(0),
}) satisfies z.ZodType<PrWatchBaseline>

export function readPrWatchBaseline(value: unknown): PrWatchBaseline | undefined {
  return baselineSchema.safeParse(value).data
}
