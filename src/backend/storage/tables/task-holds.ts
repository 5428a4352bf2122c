import { z } from 'zod'
import { isRecord, parseJson } from '#common/json/read.ts'
import { readWakeCondition, type TaskHold, type WakeCondition } from '#common/tasks/wake.ts'

export const taskStatuses = ['active', 'on-hold', 'archived'] as const
export type TaskStatus = (typeof taskStatuses)[number]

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
