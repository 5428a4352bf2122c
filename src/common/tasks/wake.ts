import { z } from 'zod'

const prEvent = z.enum(['ci', 'review', 'pr-closed'])

export const wakeConditionSchema = z.union([
  z.object({ on: prEvent, prUrl: z.string().min(1), anyPr: z.undefined().optional() }),
  z.object({ on: prEvent, anyPr: z.literal(true), prUrl: z.undefined().optional() }),
  z.object({ on: z.literal('task-done'), taskId: z.string().min(1) }),
  z.object({ on: z.literal('time'), at: z.string().min(1) }),
])

/** What brings a task back that was put on hold: one of its pull requests or any of them, another task, or a time. */
export type WakeCondition = z.infer<typeof wakeConditionSchema>

export type PullRequestWakeCondition = Extract<WakeCondition, { on: z.infer<typeof prEvent> }>

/** Undefined for what is no condition. */
export function readWakeCondition(value: unknown): WakeCondition | undefined {
  return wakeConditionSchema.safeParse(value).data
}

export const waitsForPullRequest = (wake: WakeCondition): wake is PullRequestWakeCondition =>
  wake.on !== 'time' && wake.on !== 'task-done'

/** Why and how a task was set aside. */
export interface TaskHold {
  source: string
  setAt: string
  /** `later`: the user does not mean to come back to it soon. */
  kind: 'on-hold' | 'later'
  wake?: WakeCondition
}

export type ReviewWakeReason = 'changes-requested' | 'approved' | 'reviewed'

/** `gone`: what the condition names is no longer there, so it could never have fired. */
export type WakeReason =
  | 'merged'
  | 'closed'
  | 'gone'
  | 'ci-passed'
  | 'ci-failed'
  | ReviewWakeReason
  | 'task-done'
  | 'time'

/** The kind of notice that a task carries after it woke: its `detail` is the reason, its `linkUrl` the pull request or empty. */
export const wokeNoticeKind = 'woke'
