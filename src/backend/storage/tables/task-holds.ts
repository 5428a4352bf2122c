import { z } from 'zod'
import { isRecord, parseJson } from '#common/json/read.ts'
import { readWakeCondition, type TaskHold, type WakeCondition } from '#common/tasks/wake.ts'

export const taskStatuses = ['active', 'on-hold', 'archived'] as const
export type TaskStatus = (typeof taskStatuses)[number]

/** The reviews that existed when the hold was set, so that only new ones wake the task. Null: not read yet. */
export interface WakeBaseline {
  /** The reviews of one pull request. */
  reviewsSeen?: string[] | null
  /** The reviews of several pull requests, by their addresses. */
  prsSeen?: Record<string, string[]> | null
}

export interface StoredWake extends WakeBaseline {
  wake: WakeCondition
}

export interface TaskHoldWithBaseline extends TaskHold, WakeBaseline {
  /** The session that set the hold. */
  sessionId: string | null
}

const prsSeenSchema = z.record(z.string(), z.array(z.string()))
const reviewsSeenSchema = z.array(z.string())

/**
 * Reads the condition that ends a hold; null for a hold that ends by hand only. An unreadable condition is ignored and
 * reported to `warn`.
 */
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
