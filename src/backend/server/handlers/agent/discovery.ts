/*
 * Checks requests for finding, previewing and taking over conversations, and one for repairing
 * hooks, before the services under `observing` see them. Finding and previewing go to `discovery`,
 * while resuming and adopting go to `takeOver`. The hook repair belongs to the `app` handlers, so
 * it has a factory of its own.
 */
import { z } from 'zod'
import {
  conversationIdentitySchema,
  discoveredResumeSchema,
} from '#backend/agents/terminal/transcripts/discovery/conversation-schemas.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText, orNull } from '../checked.ts'

const move = z.object({
  sessionId: id,
  taskId: id,
  worktreeId: id,
  repoId: id,
  mode: z.enum(['continue-here', 'fork']),
  whileActive: z.boolean(),
  accountId: z.string().nullish(),
})

/**
 * Without options both bounds are left to the service. A limit must be a whole number from 1 to
 * 500, so 0 and 501 are refused rather than clamped.
 */
const resumableOptions = z.object({ sinceMs: z.number().min(0).optional(), limit: z.int().min(1).max(500).optional() })

/** Requests about conversations that were begun outside of Orvane. */
export function createDiscoveryHandlers({ observing: { discovery, takeOver } }: Pick<BackendServices, 'observing'>) {
  // Two request names share this one handler, so a change to it reaches both.
  const preview = checked([conversationIdentitySchema], (identity) => discovery.getDiscoveredSessionHistory(identity))
  return {
    listDiscoveredSessions: checked([orNull(z.string()), optional(z.boolean()), optionalText], async (...asked) => ({
      sessions: await discovery.listDiscoveredSessions(...asked),
    })),
    listResumableSessions: checked([optional(resumableOptions)], (options) => discovery.listResumableSessions(options)),
    getDiscoveredSessionHistory: preview,
    getQualifiedDiscoveredSessionHistory: preview,
    resumeDiscoveredSession: checked([discoveredResumeSchema], (input) => takeOver.resumeDiscoveredSession(input)),
    adoptExternalSession: checked([move], (input) => takeOver.adoptExternalSession(input)),
  } satisfies HandlerSet<'agent'>
}

export const createHookRepairHandlers = ({ observing }: Pick<BackendServices, 'observing'>) =>
  ({
    repairHooks: checked([optionalText], (adapterId) => observing.hooks.repair(adapterId)),
  }) satisfies HandlerSet<'app'>
