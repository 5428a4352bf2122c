import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, orNull } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { sessionPreset } from './pick-arguments.ts'

/** How a session goes on: with which mode, options, servers, account, and as a chat or in a terminal. */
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

/** What moves sessions by itself is never a page. */
const accountMove = z.object({
  trigger: z
    .string()
    .refine((trigger) => trigger !== 'automatic')
    .optional(),
  resumeWork: z.boolean().optional(),
  stopLiveWork: z.boolean().optional(),
})
