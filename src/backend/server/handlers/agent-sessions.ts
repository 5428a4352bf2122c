import { z } from 'zod'
import { isRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Starting sessions, talking with them and reading what was said. */
export const createAgentSessionHandlers = ({ agent, db }: Pick<BackendServices, 'agent' | 'db'>) =>
  ({
    startSession: (request) => agent.startSession(readStartRequest(request)),
    listSessions: () => agent.listSessions(),
    listTaskSessions: (taskId) => agent.listTaskSessions(requireText(taskId, 'taskId')),

    sendPrompt: (sessionId, prompt, attachments, promptId) =>
      agent.sendPrompt(
        requireText(sessionId, 'sessionId'),
        readPrompt(prompt),
        readAttachments(attachments),
        readOptionalText(promptId),
        { composer: true },
      ),
    cancel: (sessionId) => agent.cancel(requireText(sessionId, 'sessionId')),
    answerRequest(sessionId, requestId, answer) {
      if (!isRecord(answer) || answer.kind !== 'permission') throw refuse('This kind of answer is not taken yet')
      return agent.answerPermission(
        requireText(sessionId, 'sessionId'),
        requireText(requestId, 'requestId'),
        requireText(answer.optionId, 'answer.optionId'),
        answer.cacheForSession === true,
      )
    },

    stopSession: (sessionId, options) =>
      agent.stopSession(requireText(sessionId, 'sessionId'), {
        force: isRecord(options) && options.force === true,
        confirmHostAgentEnded: isRecord(options) && options.confirmHostAgentEnded === true,
      }),
    reconnectSession: (sessionId) => agent.reconnectSession(requireText(sessionId, 'sessionId')),
    resumeAnyway: (sessionId) => agent.resumeAnyway(requireText(sessionId, 'sessionId')),
    terminate: (sessionId) => agent.terminate(requireText(sessionId, 'sessionId')),
    closeSession: (sessionId) => agent.closeSession(requireText(sessionId, 'sessionId')),
    deleteSession: (sessionId) => agent.deleteSession(requireText(sessionId, 'sessionId')),
    listArchived: (worktreePath, taskId) =>
      agent.listArchivedSessions(
        db
          .getAllSessionMetadata()
          .filter((row) => row.worktreePath === worktreePath && (!taskId || row.taskId === taskId)),
      ),
    listArchivedForTask: (taskId) => agent.listArchivedSessions(db.getSessionsForTask(requireText(taskId, 'taskId'))),
    listArchivedPanelChats: () =>
      agent.listArchivedSessions(db.getAllSessionMetadata().filter(({ scope }) => scope === 'panel')),
    getClaudeAccountRemovalImpact: (accountId) => agent.accountRemovalImpact(requireText(accountId, 'id')),

    getSessionHistory: (sessionId, since, options) =>
      agent.getSessionHistory(requireText(sessionId, 'sessionId'), since, options),
  }) satisfies HandlerSet<'agent'>

const attachments = z.array(z.object({ name: z.string(), mimeType: z.string(), path: z.string() }))
const options = z.record(z.string(), z.union([z.string(), z.boolean()]))

/** What a page may ask of a start. Everything else that a request can hold is for the back end alone to say. */
const startRequest = z.object({
  adapterId: z.string().min(1),
  accountId: z.string().nullish(),
  strategy: z.enum(['acp', 'terminal']).optional(),
  overrides: z
    .object({
      modelId: z.string().optional(),
      modeId: z.string().optional(),
      configOverrides: options.optional(),
      launchConfigOverrides: options.optional(),
      mcpServers: z.record(z.string(), z.boolean()).optional(),
    })
    .optional(),
  preset: z.string().optional(),
  sessionId: z.string().optional(),
  initialPrompt: z.string().optional(),
  initialPromptId: z.string().optional(),
  attachments: attachments.optional(),
  taskId: z.string().nullish(),
  repoId: z.string().optional(),
  worktreeId: z.string().optional(),
  worktreePath: z.string().optional(),
  taskContext: z.boolean().optional(),
  sourceSessionId: z.string().optional(),
  sourceLastSeq: z.int().min(0).optional(),
  sourceEpoch: z.string().optional(),
  startedFrom: z.object({ surface: z.string() }).optional(),
  launchKey: z.string().optional(),
  forkedFromSessionId: z.string().optional(),
  forkAddedBy: z.string().optional(),
})

const reviewItemIds = z.array(z.string()).optional().catch(undefined)

function readStartRequest(request: unknown): StartSessionRequest {
  const { data, error } = startRequest.safeParse(request)
  if (!data) throw refuse(z.prettifyError(error))
  const firstTurnReviewItemIds = isRecord(request) ? reviewItemIds.parse(request.reviewItemIds) : undefined
  return {
    ...data,
    origin: data.sourceSessionId ? 'from-session' : 'manual-sibling',
    composerFirstTurn: true,
    ...(firstTurnReviewItemIds?.length && { firstTurnReviewItemIds }),
  }
}

function readAttachments(value: unknown): PromptAttachment[] {
  const { data, error } = attachments.safeParse(value ?? [])
  if (!data) throw refuse(z.prettifyError(error))
  return data
}

function readPrompt(prompt: unknown): string {
  if (typeof prompt !== 'string') throw refuse('prompt must be a text')
  return prompt
}

function requireText(value: unknown, name: string): string {
  if (typeof value !== 'string' || value === '') throw refuse(`${name} is required`)
  return value
}

const readOptionalText = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)

const refuse = (message: string) => new CodedError('invalid_request', message, { kind: 'invalid' })
