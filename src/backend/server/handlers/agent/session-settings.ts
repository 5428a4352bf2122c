import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, orNull } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { sessionPreset } from './pick-arguments.ts'

/**
 * Requests that change how a session continues: its mode, options, servers and account, and whether it is a chat or
 * runs in a terminal.
 */
export const createSessionSettingHandlers = ({ agent }: Pick<BackendServices, 'agent'>) =>
  ({
    setSessionMode: checked([id, id], (sessionId, modeId) => agent.setSessionMode(sessionId, modeId)),
    setSessionConfigOption: checked([id, id, z.union([z.string(), z.boolean()])], (sessionId, configId, value) =>
      agent.setSessionConfigOption(sessionId, configId, value),
    ),
    setSessionMcpServer: checked([id, id, z.boolean().nullable()], (sessionId, name, enabled) =>
      agent.setSessionMcpServer(sessionId, name, enabled),
    ),
    applySessionPreset: checked([id, sessionPreset], (sessionId, preset) =>
      agent.applySessionPreset(sessionId, preset),
    ),
    switchSessionStrategy: checked(
      [id, z.enum(['acp', 'terminal']), optional(strategySwitch)],
      (sessionId, strategy, options) => agent.switchSessionStrategy(sessionId, strategy, options ?? {}),
    ),
    continueSessionAs: checked([id, orNull(z.string()), optional(accountMove)], (sessionId, accountId, options) =>
      agent.continueSessionAs(sessionId, accountId, options ?? {}),
    ),
  }) satisfies HandlerSet<'agent'>

const strategySwitch = z.object({ stopLiveWork: z.boolean().optional(), start: z.boolean().optional() })

/** How a page moves a session to another account. Only the back end makes `automatic` moves. */
const accountMove = z.object({
  trigger: z
    .string()
    .refine((trigger) => trigger !== 'automatic')
    .optional(),
  resumeWork: z.boolean().optional(),
  stopLiveWork: z.boolean().optional(),
})
