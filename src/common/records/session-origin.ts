import { z } from 'zod'
import { isWorkspaceTarget, type WorkspaceTarget } from './workspace-target.ts'

/** What a session is to the session that started it. */
export const startRoles = ['delegate', 'reviewer', 'handoff'] as const
export type StartRole = (typeof startRoles)[number]

export function isStartRole(value: unknown): value is StartRole {
  return startRoles.includes(value as StartRole)
}

/** Why Orvane itself prompts a session: a usage limit has reset, a failed turn is tried again, a person ran a command. */
export const systemPromptReasons = ['limit_continue', 'turn_retry', 'command_run'] as const
export type SystemPromptReason = (typeof systemPromptReasons)[number]

const nonEmpty = z.string().min(1)

const sessionOriginSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('session'),
    sessionId: z.string(),
    taskId: z.string().optional(),
    via: z.enum(['session_send', 'session_start', 'create_session']),
    role: z.enum(startRoles).optional(),
  }),
  z.object({ kind: z.literal('orvane'), reason: z.enum(systemPromptReasons) }),
  z.object({
    kind: z.literal('subagent'),
    action: z.enum(['message', 'stop']),
    toolCallId: nonEmpty,
    name: z.string(),
  }),
  z.object({
    kind: z.literal('automation'),
    runId: nonEmpty,
    phase: z.enum(['first', 'follow_up']),
    sourceKind: z.enum(['issue', 'pr', 'schedule']),
    item: nonEmpty.max(2048),
    workspace: z.custom<WorkspaceTarget>(isWorkspaceTarget).optional(),
  }),
])

/** Why a prompt or a session exists, when it wasn't a person who wrote it. */
export type SessionOrigin = z.infer<typeof sessionOriginSchema>

export function isSessionOrigin(value: unknown): value is SessionOrigin {
  return sessionOriginSchema.safeParse(value).success
}
