/*
 * Turns calls about agent sessions into calls of `agent`, checking arguments on the way with
 * `requireText`, `readOptionalText` or a zod schema. Starts, prompts and answers go through
 * readers that either return parsed data or throw `refuse`, so a refused value never reaches
 * `agent`. History options are treated more mildly: what can't be read there is dropped. The
 * archive lists first pick rows from `db` and let `agent` describe them. The schemas stand below
 * the factory, which works because the handlers read them only when called, after the module has
 * loaded.
 */
import { z } from 'zod'
import { isRecord } from '#common/json/read.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'
import { readOptionalText, refuse, requireText } from './request-checks.ts'

/** Starting sessions, talking with them and reading what was said. */
export const createAgentSessionHandlers = ({ agent, db }: Pick<BackendServices, 'agent' | 'db'>) =>
  ({
    startSession: (request) => agent.startSession(readStartRequest(request)),
    listSessions: () => agent.listSessions(),
    listTaskSessions: (taskId) => agent.listTaskSessions(requireText(taskId, 'taskId')),

    // The arguments are checked from left to right before `agent` is called, so the first bad one
    // decides the refusal. `composer: true` is set here and can't be chosen by the caller.
    sendPrompt: (sessionId, prompt, attachments, promptId) =>
      agent.sendPrompt(
        requireText(sessionId, 'sessionId'),
        readPrompt(prompt),
        readAttachments(attachments),
        readOptionalText(promptId),
        { composer: true },
      ),
    cancel: (sessionId) => agent.cancel(requireText(sessionId, 'sessionId')),
    // All three values are checked while the array is built, so a bad answer throws before any of
    // the agent's methods runs. The outer `kind` then picks the method, and only the inner
    // `decision` is passed on for questions and plans.
    answerRequest(id, request, given) {
      const [sessionId, requestId, answer] = [
        requireText(id, 'sessionId'),
        requireText(request, 'requestId'),
        read(requestAnswer, given),
      ]
      if (answer.kind === 'question') return agent.answerQuestion(sessionId, requestId, answer.decision)
      if (answer.kind === 'plan') return agent.answerPlanReview(sessionId, requestId, answer.decision)
      // Only `permission` is left here, which is what gives `answer` its `optionId`. A new kind in
      // the schema needs its own branch above this line.
      return agent.answerPermission(sessionId, requestId, answer.optionId, answer.cacheForSession)
    },

    // Both flags count only as the literal `true`: `{ force: 'true' }` or `{ force: 1 }` stops
    // without force, as do options that are no record.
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
    // The path must match exactly, while a missing `taskId` widens the list to all tasks of that
    // worktree instead of selecting sessions without one.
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

    // Unlike `startSession`, this adds nothing to what was read: `origin` comes from the request
    // itself.
    startPanelSession: (request) => agent.startPanelSession(readPanelRequest(request)),
    setPanelLocation: (sessionId, location) => agent.setPanelLocation(requireText(sessionId, 'sessionId'), location),
    renameSession: (sessionId, name) =>
      agent.renameSession(requireText(sessionId, 'sessionId'), requireText(name, 'name')),
    continueConversation: (input) => agent.continueConversation(input),
    discardImportedSession: (sessionId) => agent.discardImportedSession(requireText(sessionId, 'sessionId')),
    pasteReference: (sessionId, text) =>
      agent.pasteReference(requireText(sessionId, 'sessionId'), requireText(text, 'text')),

    // `since` and `options` go on as they came; only the id is checked here.
    getSessionHistory: (sessionId, since, options) =>
      agent.getSessionHistory(requireText(sessionId, 'sessionId'), since, options),
    getSessionHistoryEarlier: (sessionId, before) =>
      agent.getSessionHistoryEarlier(requireText(sessionId, 'sessionId'), before),
    getSessionHistoryAround: (sessionId, request) =>
      agent.getSessionHistoryAround(requireText(sessionId, 'sessionId'), readHistoryRequest(request)),
    getSubagentHistory: (sessionId, toolCallId, before, options) =>
      agent.getSubagentHistory(
        requireText(sessionId, 'sessionId'),
        requireText(toolCallId, 'toolCallId'),
        before,
        options,
      ),
  }) satisfies HandlerSet<'agent'>

/**
 * This and `options` are used while `startRequest` is being built, so they have to stay above it.
 */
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

/** The same of a chat of the docked assistant. */
const panelRequest = startRequest
  .pick({
    adapterId: true,
    accountId: true,
    overrides: true,
    preset: true,
    sessionId: true,
    initialPrompt: true,
    initialPromptId: true,
    attachments: true,
    sourceSessionId: true,
    sourceLastSeq: true,
    sourceEpoch: true,
  })
  .extend({
    origin: z.string().optional(),
    location: z.unknown(),
    asker: z.unknown(),
    callerId: z.string().optional(),
  })

/**
 * Returns only the keys that `panelRequest` names. A `taskId` or `worktreePath` in the request is
 * dropped without a refusal, because a zod object strips unknown keys.
 */
function readPanelRequest(request: unknown) {
  const { data, error } = panelRequest.safeParse(request)
  // A successful parse gives an object, which is never falsy, so testing `data` is enough and also
  // narrows `error`.
  if (!data) throw refuse(z.prettifyError(error))
  return data
}

/**
 * Spread into both places below, so that each can carry a budget of its own beside the one of the
 * whole request.
 */
const place = { budgetBytes: z.number().optional() }
/**
 * Each field catches its own failure, so one bad field doesn't cost the others: `{ around: {
 * rowId: 1.5, logId: null }, budgetBytes: 100 }` keeps the budget and loses only `around`. The
 * parse as a whole fails just for a value that is no object, and `readHistoryRequest` turns that
 * into `{}`.
 */
const historyRequest = z.object({
  around: z
    .object({ rowId: z.int(), logId: z.string().nullable(), ...place })
    .optional()
    .catch(undefined),
  later: z
    .object({ epoch: z.string(), afterSeq: z.number(), ...place })
    .optional()
    .catch(undefined),
  budgetBytes: z.number().optional().catch(undefined),
})

/** What can't be read asks for nothing in particular. */
const readHistoryRequest = (request: unknown) => historyRequest.safeParse(request).data ?? {}

/**
 * Two levels of `kind`: the outer one says what was asked, the inner one what was decided. `{
 * kind: 'plan', decision: { kind: 'reject', feedback: 'Shorter' } }` thus reaches
 * `answerPlanReview` as `{ kind: 'reject', feedback: 'Shorter' }`. An unknown kind on either level
 * is refused.
 */
const requestAnswer = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('permission'), optionId: z.string().min(1), cacheForSession: z.boolean().optional() }),
  z.object({
    kind: z.literal('question'),
    decision: z.discriminatedUnion('kind', [
      z.object({
        kind: z.literal('answer'),
        answers: z.record(z.string(), z.union([z.string(), z.array(z.string())])),
      }),
      z.object({ kind: z.literal('decline') }),
    ]),
  }),
  z.object({
    kind: z.literal('plan'),
    decision: z.discriminatedUnion('kind', [
      z.object({ kind: z.literal('accept') }),
      z.object({ kind: z.literal('reject'), feedback: z.string().optional() }),
    ]),
  }),
])

/**
 * A list with one wrong entry, such as `['a', 1]`, becomes `undefined` as a whole, and the start
 * goes on without it.
 */
const reviewItemIds = z.array(z.string()).optional().catch(undefined)

function readStartRequest(request: unknown): StartSessionRequest {
  const data = read(startRequest, request)
  // Read from the raw request, because `startRequest` doesn't name this key and `data` has lost
  // it.
  const firstTurnReviewItemIds = isRecord(request) ? reviewItemIds.parse(request.reviewItemIds) : undefined
  // The added keys come after the spread, and `origin` and `composerFirstTurn` aren't in the
  // schema either, so a request can't set them. With a missing or empty list the `&&` yields
  // `undefined` or `0`, and spreading either adds no key.
  return {
    ...data,
    origin: data.sourceSessionId ? 'from-session' : 'manual-sibling',
    composerFirstTurn: true,
    ...(firstTurnReviewItemIds?.length && { firstTurnReviewItemIds }),
  }
}

/**
 * Gives back the parsed copy and not `value` itself, so callers see only keys that the schema
 * names. A failure becomes a refusal with zod's readable text.
 */
function read<Schema extends z.ZodType>(schema: Schema, value: unknown): z.infer<Schema> {
  const { data, error } = schema.safeParse(value)
  if (error) throw refuse(z.prettifyError(error))
  return data
}

/**
 * Null and undefined mean no attachments; anything else has to be a well-formed list.
 */
const readAttachments = (value: unknown): PromptAttachment[] => read(attachments, value ?? [])

function readPrompt(prompt: unknown): string {
  if (typeof prompt !== 'string') throw refuse('prompt must be a text')
  return prompt
}
