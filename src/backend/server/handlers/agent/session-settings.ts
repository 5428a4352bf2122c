import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { readArgument, requireText } from '#backend/server/handlers/request-checks.ts'

/** How a session goes on: with which mode, options, servers, account, and as a chat or in a terminal. */
export const createSessionSettingHandlers = ({ agent }: Pick<BackendServices, 'agent'>) =>
  ({
    setSessionMode: (sessionId, modeId) =>
      agent.setSessionMode(requireText(sessionId, 'sessionId'), requireText(modeId, 'modeId')),
    setSessionConfigOption: (sessionId, configId, value) =>
      agent.setSessionConfigOption(
        requireText(sessionId, 'sessionId'),
        requireText(configId, 'configId'),
        readArgument(z.union([z.string(), z.boolean()]), value),
      ),
    setSessionMcpServer: (sessionId, name, enabled) =>
      agent.setSessionMcpServer(
        requireText(sessionId, 'sessionId'),
        requireText(name, 'name'),
        readArgument(z.boolean().nullable(), enabled),
      ),
    switchSessionStrategy: (sessionId, strategy, options) =>
      agent.switchSessionStrategy(
        requireText(sessionId, 'sessionId'),
        readArgument(z.enum(['acp', 'terminal']), strategy),
        readArgument(strategySwitch, options ?? {}),
      ),
    continueSessionAs: (sessionId, accountId, options) =>
      agent.continueSessionAs(
        requireText(sessionId, 'sessionId'),
        readArgument(z.string().nullable(), accountId ?? null),
        readArgument(accountMove, options ?? {}),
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
