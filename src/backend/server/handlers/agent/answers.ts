/*
 * Passes people's answers to the agent and describes a request that is still open. An answer is
 * routed by its `kind`; a description is looked for first in the session's record and then in its
 * history. `requestAnswer` is declared below the factory, so the factory may only be called once
 * the module has loaded.
 */
import { z } from 'zod'
import { findHookRequest, pendingSessionRequests } from '#backend/tools/transcript-reader/pending-requests.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { describeHookRequest, describeLoggedRequest } from './request-detail.ts'

/** Requests about what agents wait for: permissions, questions and plans. */
export const createAnswerHandlers = ({ agent }: Pick<BackendServices, 'agent'>) =>
  ({
    answerRequest: checked([id, id, requestAnswer], (sessionId, requestId, answer) => {
      if (answer.kind === 'question') return agent.answerQuestion(sessionId, requestId, answer.decision)
      if (answer.kind === 'plan') return agent.answerPlanReview(sessionId, requestId, answer.decision)
      // The two returns above leave only `permission`, the one kind with an `optionId`.
      return agent.answerPermission(sessionId, requestId, answer.optionId, answer.cacheForSession)
    }),
    getPendingRequestDetail: checked([id, id], async (sessionId, requestId) => {
      const record = agent.findSessionRecord(sessionId)
      const raised = record && findHookRequest(record)
      // The record holds at most one raised request here, and it may be another one, so the ids
      // are compared. A match saves reading the history.
      if (raised?.requestId === requestId) return describeHookRequest(raised, null)
      const { updates } = await agent.getSessionHistory(sessionId)
      const open = pendingSessionRequests(updates).find((each) => each.requestId === requestId)
      // Null tells the caller that neither the record nor the history has an open request with
      // this id.
      return open ? describeLoggedRequest(open) : null
    }),
  }) satisfies HandlerSet<'agent'>

/**
 * `optionId` must not be empty, while an answer to a question may be one text or a list of texts
 * for each key.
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
