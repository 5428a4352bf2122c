/*
 * Puts the agent's forms before the user and carries one answer back for each. An open form is
 * kept twice under one request id: `session.elicitations` gives the promise that the asker waits
 * on, and `session.elicitationRequests` keeps what is needed to check and phrase the answer.
 * Asking fills both before the question is shown. The user's decision and a cancellation both pass
 * through `answerElicitation`, so the stored answer, the promise and the transcript change
 * together or not at all.
 */
import { randomUUID } from 'node:crypto'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import {
  elicitationAnswerContent,
  elicitationQuestions,
  type ElicitationAnswers,
  type ElicitationResponse,
} from '#backend/agents/sessions/content/elicitation.ts'
import type { ElicitationResolvedUpdate } from '#common/session/updates.ts'
import { emitUpdate } from '../stream.ts'
import type { ChatSession } from '../state.ts'
import { commitAnswer, openQuestion, settleAfterAnswer, type OpenElicitation } from './open-requests.ts'

/** Forms that the agent asks the user to fill in. */

export type ElicitationDecision =
  | { kind: 'cancel' }
  | { kind: 'decline' }
  | { kind: 'answer'; answers: ElicitationAnswers }

/** Asks the user, and answers the agent in its own form if it asked through a method of its own. */
export function askElicitation(
  session: ChatSession,
  params: JsonRecord,
  wireResponse?: OpenElicitation['wireResponse'],
): Promise<unknown> {
  const message = textOf(params.message) ?? ''
  const schema = recordOf(params.requestedSchema) ?? {}
  const toolCallId = textOf(params.toolCallId)
  // An id that the session already carries is used again, so a question put anew after a restart
  // keeps the id that the user's page knows.
  const { requestId, answer } = session.elicitations.request(session.orbiterRequestId ?? randomUUID())
  session.elicitationRequests.set(requestId, { schema, message, ...(wireResponse && { wireResponse }) })
  const questions = elicitationQuestions(schema, message)
  // Without a message the first question stands in for it, and a form with neither gets an empty
  // summary.
  const summary = message || (questions[0]?.question ?? '')
  if (toolCallId) session.questionTracer.noteElicitation(toolCallId)
  openQuestion(session, { kind: 'question', requestId, summary }, () =>
    emitUpdate(session, {
      type: 'elicitation_request',
      requestId,
      ...(toolCallId && { toolCallId }),
      message,
      questions,
      requestedSchema: schema,
    }),
  )
  // `wireResponse` runs here and again in `answerElicitation` for the stored answer, so it must
  // give the same result for the same response.
  return wireResponse ? answer.then((response) => wireResponse(response)) : answer
}

/** Declines a question of a kind that pages have no form for. */
export function declineUnshown(session: ChatSession, reason: string): ElicitationResponse {
  const { adapterId, logger, state } = session
  logger.warn('elicitation declined unshown', { adapterId, reason })
  const message = "The agent asked a question Orvane can't show, so Orvane declined it."
  // The status repeats the present state, because no question was opened and only the notice is
  // new.
  emitUpdate(session, { type: 'status', state, message, notice: { kind: 'elicitation_declined' } })
  return { action: 'decline' }
}

/**
 * Takes the user's answer. False when the question is no longer open. An answer that doesn't fit the form declines it.
 */
export function resolveElicitation(session: ChatSession, requestId: string, decision: ElicitationDecision): boolean {
  const request = session.elicitationRequests.get(requestId)
  if (!request) return false
  // `response` goes to the agent, the rest to the transcript.
  const { response, ...resolution } = outcomeOf(request, decision)
  return answerElicitation(session, requestId, response, () => {
    emitUpdate(session, { type: 'elicitation_resolved', requestId, ...resolution })
    settleAfterAnswer(session)
  })
}

type Resolution = Pick<ElicitationResolvedUpdate, 'outcome' | 'answers'> & { response: ElicitationResponse }

/**
 * A filled form can still end as declined: for an integer field `count`, '3' is accepted, while
 * 'three' doesn't fit, so the answers are left out of the resolution.
 */
function outcomeOf({ schema, message }: OpenElicitation, decision: ElicitationDecision): Resolution {
  if (decision.kind === 'cancel') return { outcome: 'cancelled', response: { action: 'cancel' } }
  if (decision.kind === 'decline') return { outcome: 'declined', response: { action: 'decline' } }
  const { answers } = decision
  const response = elicitationAnswerContent(schema, message, answers)
  return response.action === 'accept' ? { outcome: 'answered', answers, response } : { outcome: 'declined', response }
}

function answerElicitation(
  session: ChatSession,
  requestId: string,
  response: ElicitationResponse,
  apply: () => void,
): boolean {
  // Read before `take` runs, which deletes the entry.
  const wireResponse = session.elicitationRequests.get(requestId)?.wireResponse
  const take = () => {
    session.elicitationRequests.delete(requestId)
    return session.elicitations.resolve(requestId, response)
  }
  return commitAnswer(session, requestId, wireResponse ? wireResponse(response) : response, take, apply)
}

export function cancelPendingElicitations(session: ChatSession, trigger: string): void {
  // Copied first, because each answer deletes its entry and the log line below still needs the
  // ids.
  const requestIds = [...session.elicitationRequests.keys()]
  if (requestIds.length === 0) return
  // The agent gets the same cancel either way; only the transcript tells a cancelled turn from
  // other triggers. The session's state isn't settled here, unlike after a user's answer.
  const outcome = trigger === 'cancel-turn' ? 'cancelled' : 'abandoned'
  for (const requestId of requestIds) {
    answerElicitation(session, requestId, { action: 'cancel' }, () =>
      emitUpdate(session, { type: 'elicitation_resolved', requestId, outcome }),
    )
  }
  const { adapterId, logger } = session
  logger.info('elicitations cancelled', { adapterId, trigger, count: requestIds.length, requestIds })
}
