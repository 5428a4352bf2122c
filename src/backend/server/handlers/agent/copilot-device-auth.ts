/*
 * Passes requests to start or cancel a Copilot device sign-in to its service; a start without an
 * account passes null, while a cancel must name its flow.
 */
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText } from '../checked.ts'

export const createCopilotDeviceAuthHandlers = ({ copilotDeviceAuth }: Pick<BackendServices, 'copilotDeviceAuth'>) =>
  ({
    startCopilotDeviceAuth: checked([optionalText], (accountId) => copilotDeviceAuth.start(accountId ?? null)),
    cancelCopilotDeviceAuth: checked([id], (flowId) => copilotDeviceAuth.cancel(flowId)),
  }) satisfies HandlerSet<'agent'>
