import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { promptAttachments } from './prompt-arguments.ts'

/** Requests about the input line of an agent program in a terminal, and about what waits to be typed there. */
export const createTerminalInputHandlers = ({ terminalAgents }: Pick<BackendServices, 'terminalAgents'>) =>
  ({
    getStagedTerminalPrompt: checked([id], (sessionId) => terminalAgents.getStagedPrompt(sessionId)),
    cancelStagedTerminalPrompt: checked(
      [id, optional(id), optional(z.enum(['waiting_for_user', 'uncertain']))],
      (sessionId, deliveryId, status) => terminalAgents.cancelStagedPrompt(sessionId, deliveryId, status),
    ),
    sendHeldTerminalMessages: checked([id], (sessionId) => terminalAgents.sendHeldMessages(sessionId)),
    attachToTerminal: checked([id, promptAttachments], (sessionId, attachments) =>
      terminalAgents.attachToTerminal(sessionId, attachments),
    ),
    dictateToTerminal: checked([id, z.string().min(1)], (sessionId, text) =>
      terminalAgents.prefillTerminalInput(sessionId, text),
    ),
    submitTerminalInput: checked([id], (sessionId) => terminalAgents.submitInput(sessionId)),
  }) satisfies HandlerSet<'agent'>
