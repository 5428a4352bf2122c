/*
 * Keeps agent hooks waiting until the person decides, and turns that decision into the JSON the
 * hook prints. heldResponseKind first picks what a signal can be answered with; `hold` then stores
 * it under its request id while the event is routed to a session. From there a request ends by an
 * answer that fits, by being retired or released with an empty object, or by its caller hanging
 * up. The map of requests is the single record of what still waits, so each path checks it before
 * acting and removes its entry.
 */
import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import { permissionDecision } from '#backend/agents/adapters/claude-code/terminal/permission-answer.ts'
import type { AgentQuestionSignal, TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { HeldResponses, PlanApproveMode } from '#backend/agents/adapters/members/hooks.ts'
import type { HookReply } from './hook-router.ts'
import type { HeldAnswer } from './terminal-hooks.ts'

/**
 * Carries what the answer needs later, since the signal itself is not kept: the tool's input has
 * to go back with an approval of a question or plan.
 */
export type HeldResponseKind =
  | ({ kind: 'question' } & Pick<AgentQuestionSignal, 'originalToolInput' | 'answerVia'>)
  | { kind: 'plan'; toolInput: unknown; approveModes: readonly PlanApproveMode[] }
  | { kind: 'permission'; suggestions: PermissionSuggestion[] | undefined }

const planProposalTool = 'ExitPlanMode'

/**
 * Gives undefined for signals that no hook waits on. The order matters: a plan proposal is also a
 * permission request, so it has to be recognised before the general case.
 */
export function heldResponseKind(responses: HeldResponses, request: TerminalHookSignal): HeldResponseKind | undefined {
  if (request.type === 'agent_question') {
    const { originalToolInput, answerVia } = request
    // A question that is answered in the terminal itself is not held.
    return answerVia === 'terminal' ? undefined : { kind: 'question', originalToolInput, answerVia }
  }
  if (request.type !== 'permission_request') return undefined
  // Without `planProposal` among the adapter's responses, ExitPlanMode is held as an ordinary
  // permission.
  if (responses.planProposal && request.toolName === planProposalTool) {
    return { kind: 'plan', toolInput: request.toolInput, approveModes: responses.planProposal.approveModes }
  }
  return { kind: 'permission', suggestions: request.permissionSuggestions }
}

/** What the hook prints; undefined for an answer that doesn't fit the request. */
export function heldResponseOf(held: HeldResponseKind, answer: HeldAnswer): JsonRecord | undefined {
  if (held.kind === 'question') {
    if (answer.kind !== 'question') return undefined
    const { answers } = answer
    const declined = 'The user declined to answer.'
    // Here the answer travels as the reason of a denial: { 'Which?': 'A' } becomes `The user
    // answered: {"Which?":"A"}`. The tool does not run, but the reason still says what was chosen.
    if (held.answerVia === 'denial') return denial(answers ? `The user answered: ${JSON.stringify(answers)}` : declined)
    if (!answers) return permissionDecision('deny', { message: declined })
    // The answers are added to the original input rather than replacing it, so the questions stay
    // in what the tool receives.
    return permissionDecision('allow', { updatedInput: { ...recordOf(held.originalToolInput), answers } })
  }
  if (answer.kind === 'question') return undefined
  const { message } = answer
  if (answer.kind === 'permission') {
    // A plain allow or deny fits a plan too. The plan's input goes along in that case; for other
    // tools it stays undefined.
    const updatedInput = held.kind === 'plan' ? held.toolInput : undefined
    return permissionDecision(answer.allow ? 'allow' : 'deny', {
      updatedInput,
      updatedPermissions: answer.updatedPermissions,
      message,
    })
  }
  if (held.kind !== 'plan') return undefined
  // A plan answer without an option is a rejection, and its message tells the agent what to
  // change.
  if (answer.optionId === undefined) return permissionDecision('deny', { message })
  const mode = held.approveModes.find(({ optionId }) => optionId === answer.optionId)?.modeId
  // An option the adapter doesn't list gives no output, so the request stays held instead of being
  // approved in an unknown mode.
  if (mode === undefined) return undefined
  const setMode: PermissionSuggestion = { type: 'setMode', mode, destination: 'session' }
  return permissionDecision('allow', { updatedInput: held.toolInput, updatedPermissions: [setMode] })
}

/**
 * Uses the PreToolUse shape, where the decision and its reason are flat fields, unlike the nested
 * `decision` of a PermissionRequest.
 */
const denial = (permissionDecisionReason: string) => ({
  hookSpecificOutput: { hookEventName: 'PreToolUse', permissionDecision: 'deny', permissionDecisionReason },
})

interface HeldRequest {
  /** The session that waits; undefined while the request's event is being routed. */
  sessionId?: string
  kind: HeldResponseKind
  responses: HeldResponses
  reply: HookReply
}

/** The hooks that wait for the person's decision. */
export function createHeldRequests(onHangUp: (sessionId: string, requestId: string) => void) {
  const requests = new Map<string, HeldRequest>()

  // While a request has no session yet, it matches whichever session asks. That lets the receiver
  // answer from inside `route`, before `hold` has learned the session id.
  function find(sessionId: string, requestId: string) {
    const request = requests.get(requestId)
    return (request?.sessionId ?? sessionId) === sessionId ? request : undefined
  }

  // Does nothing for an unknown id. The default body is an empty object, which the hook prints as
  // `{}`: no decision.
  function end(requestId: string, body: JsonRecord = {}) {
    requests.get(requestId)?.reply.send(body)
    requests.delete(requestId)
  }

  function releaseWhere(applies: (request: HeldRequest) => boolean): string[] {
    // The ids are collected before the first one is ended, because `end` deletes from the map that
    // is being filtered.
    const ids = [...requests].filter(([, request]) => applies(request)).map(([requestId]) => requestId)
    for (const requestId of ids) end(requestId)
    return ids
  }

  return {
    /**
     * Holds a request for the session that `route` answers; the session may decide it at once. False when there is no
     * such session: the caller must then send the reply.
     */
    hold(requestId: string, request: HeldRequest, route: () => string | undefined): boolean {
      // A hook that asks again under the same id replaces its earlier request, whose reply is
      // ended first so that it isn't left open.
      end(requestId)
      // Has to be stored before `route` runs, or an answer given during routing would find
      // nothing.
      requests.set(requestId, request)
      let sessionId: string | undefined
      try {
        sessionId = route()
      } catch (err) {
        // The error goes on to the caller, so the entry must not stay behind as a request that
        // nobody will answer.
        requests.delete(requestId)
        throw err
      }
      // The entry is gone or replaced, so the reply was already sent during routing. True keeps
      // the caller from sending again.
      if (requests.get(requestId) !== request) return true
      // The entry is still there at this point, so `delete` gives true and the method returns
      // false.
      if (sessionId === undefined) return !requests.delete(requestId)
      request.sessionId = sessionId
      request.reply.hold(() => {
        // The connection may close after this id was answered, forgotten or taken over by a newer
        // request; the session then hears nothing of it.
        if (requests.get(requestId) !== request) return
        requests.delete(requestId)
        onHangUp(sessionId, requestId)
      })
      return true
    },
    answer: (sessionId: string, requestId: string, answer: HeldAnswer): boolean => {
      const request = find(sessionId, requestId)
      const body = request && heldResponseOf(request.kind, answer)
      // An answer that doesn't fit leaves the request waiting, so a fitting one can still follow.
      if (body) end(requestId, body)
      return body !== undefined
    },
    retire: (sessionId: string, requestId: string): void => {
      if (find(sessionId, requestId)) end(requestId)
    },
    releaseHiddenDialogs: (sessionId: string) =>
      releaseWhere((request) => request.sessionId === sessionId && request.responses.hidesDialog === true),
    /** Forgets the requests without an answer: their hooks ask the next back end again. */
    forgetAll: () => requests.clear(),
  }
}
