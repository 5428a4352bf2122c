import { z } from 'zod'
import { isRecord, parseJson } from '#common/json/read.ts'

export const taskStatuses = ['active', 'on-hold', 'archived'] as const
export type TaskStatus = (typeof taskStatuses)[number]

const prEvent = z.enum(['ci', 'review', 'pr-closed'])

const wakeConditionSchema = z.union([
  z.object({ on: prEvent, prUrl: z.string().min(1), anyPr: z.undefined().optional() }),
  z.object({ on: prEvent, anyPr: z.literal(true), prUrl: z.undefined().optional() }),
  z.object({ on: z.literal('task-done'), taskId: z.string().min(1) }),
  z.object({ on: z.literal('time'), at: z.string().min(1) }),
])

/** What brings a task back that was put on hold: one of its pull requests or any of them, another task, or a time. */
export type WakeCondition = z.infer<typeof wakeConditionSchema>

/** Undefined for what is no condition. */
export function readWakeCondition(value: unknown): WakeCondition | undefined {
  return wakeConditionSchema.safeParse(value).data
}

/** The reviews that were there when the hold was set, so that only new ones wake the task. Null: not read yet. */
export interface WakeBaseline {
  /** Of one pull request. */
  reviewsSeen?: string[] | null
  /** Of each pull request, by its address. */
  prsSeen?: Record<string, string[]> | null
}

export interface StoredWake extends WakeBaseline {
  wake: WakeCondition
}

/** Why and how a task was set aside. */
export interface TaskHold {
  source: string
  setAt: string
  /** `later`: the user does not mean to come back to it soon. */
  kind: 'on-hold' | 'later'
  wake?: WakeCondition
}

export interface TaskHoldWithBaseline extends TaskHold, WakeBaseline {
  /** The session that set it. */
  sessionId: string | null
}

const prsSeenSchema = z.record(z.string(), z.array(z.string()))
const reviewsSeenSchema = z.array(z.string())

/** Null for a hold that ends by hand only. A condition that cannot be read is passed over, and `warn` hears of it. */
export function readHoldWake(text: string | null, taskId: string, warn: (message: string) => void): StoredWake | null {
  const stored = text === null ? null : parseJson(text)
  if (!isRecord(stored)) return null
  const wake = readWakeCondition(stored.wake)
  if (!wake) {
    const kind = isRecord(stored.wake) && typeof stored.wake.on === 'string' ? ` of kind "${stored.wake.on}"` : ''
    warn(`Task ${taskId} holds an unreadable wake condition${kind}; keeping it as a plain hold`)
    return null
  }
  if ('anyPr' in wake && wake.anyPr) return { wake, prsSeen: prsSeenSchema.safeParse(stored.prsSeen).data ?? null }
  if (wake.on === 'review') return { wake, reviewsSeen: reviewsSeenSchema.safeParse(stored.reviewsSeen).data ?? null }
  return { wake }
}

export function writeHoldWake({ wake, prsSeen, reviewsSeen }: StoredWake): string {
  return JSON.stringify('anyPr' in wake && wake.anyPr ? { wake, prsSeen } : { wake, reviewsSeen })
}
