/*
 * Answers a program's open requests and settles those that were decided elsewhere. An answer from
 * outside the terminal is checked against what the request showed, turned into the form that the
 * held hook takes, and handed over; only then is the request retired and the state settled. An
 * answer in the program's own dialog is found in the transcript instead. Reads of files given to
 * the task can be approved without the person.
 */
import { realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { recordOf, textOf } from '#common/json/read.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { TerminalRequestAnswer } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import type { TranscriptPass } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { readFileTail } from '../binding/file-tail.ts'
import type { HeldAnswer } from '../hooks/terminal-hooks.ts'
import { noteAnswerFact } from '../observed/session-facts.ts'
import { settleState } from '../states/commit.ts'
import type { OpenRequest } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { retirePendingRequests } from './open-requests.ts'
import { answerTerminalPermission } from './permission-options.ts'

/**
 * A limit of 1 MiB: an answer further back than that in the transcript is not seen.
 */
const transcriptTailBytes = 1_048_576

/**
 * Open requests are looked up first, so an id found in both collections counts as open.
 */
export function findRequest({ run }: TerminalSession, requestId: string): 'open' | 'ended' | 'unknown' {
  if (run.openPrompts.has(requestId)) return 'open'
  return run.closedRequests.has(requestId) ? 'ended' : 'unknown'
}

export function answerRequest(
  session: TerminalSession,
  requestId: string,
  answer: TerminalRequestAnswer,
): 'answered' | 'already-decided' {
  const { id: agentSessionId, adapterId, run, services } = session
  const request = run.openPrompts.get(requestId)
  // Another way of settling may have come first. That is an ordinary result, not an error.
  if (!request) return 'already-decided'
  const held = request.isHeld ? toHeldAnswer(request, answer) : undefined
  // A request that isn't held, or whose hook no longer takes the answer, fails here before
  // anything is noted or retired, so it stays open for the terminal.
  if (!held || !services.hooks.answerHeldRequest(agentSessionId, requestId, held)) {
    const message = `${session.adapterName} takes this answer only in its terminal.`
    throw new CodedError('answer_in_terminal', message, { kind: 'conflict' })
  }
  noteAnswerFact(session, requestId, outcomeOf(held))
  // Matches the very object, so other open requests stay.
  retirePendingRequests(session, 'answered', (open) => open === request)
  run.programBlockedOn = undefined
  settleState(session, 'user')
  if (held.kind === 'permission') {
    const outcome = held.allow ? 'allowed' : 'rejected'
    const taskId = session.taskId ?? null
    services.track?.('agentPermissionDecision', { agentSessionId, adapterId, taskId, outcome, cacheForSession: false })
  }
  return 'answered'
}

function outcomeOf(held: HeldAnswer): string {
  if (held.kind === 'question') return held.answers ? 'answered' : 'declined'
  // A plan counts as allowed when an option is named; feedback names none and counts as a
  // rejection.
  return (held.kind === 'plan' ? held.optionId !== undefined : held.allow) ? 'allow' : 'reject'
}

function toHeldAnswer({ shown, suggestions }: OpenRequest, answer: TerminalRequestAnswer): HeldAnswer {
  const { requestId, options = [], questions = [] } = shown
  if (answer.kind === 'permission') {
    const { optionId } = answer
    // An option that was not offered is refused, so a client can't name one of its own.
    if (!options.some((option) => option.optionId === optionId)) {
      throw invalidRequest(`Permission request ${requestId} does not offer option ${optionId}`)
    }
    // A plan can also be answered by picking one of its options, and then goes to the hook as a
    // plan, not as a permission.
    if (shown.kind === 'plan') return { kind: 'plan', optionId }
    return { kind: 'permission', ...answerTerminalPermission(suggestions, optionId)! }
  }
  if (answer.kind !== shown.kind) throw invalidRequest(`Request ${requestId} takes no answer of this kind`)
  if (answer.kind === 'plan') {
    const { decision } = answer
    return {
      kind: 'plan',
      ...(decision.kind === 'accept' ? { optionId: options[0]?.optionId } : { message: decision.feedback }),
    }
  }
  // Without `answers` the hook is told that the question was declined.
  if (answer.decision.kind !== 'answer') return { kind: 'question' }
  const { answers } = answer.decision
  // Questions without an answer are left out. `hasOwn` keeps a question named like an inherited
  // property from counting as answered.
  const answered = questions.filter(({ question }) => Object.hasOwn(answers, question))
  // One answer and a list take the same path: `a` stays `a`, and `a` with `b` becomes `a, b`.
  const given = answered.map(({ question }) => [question, [answers[question]].flat().join(', ')])
  return { kind: 'question', answers: Object.fromEntries(given) }
}

/** Settles requests that were answered in the program's own dialog, which shows in its transcript. */
export function settleOpenPrompts(session: TerminalSession, { path, size }: TranscriptPass): void {
  const { run, adapter } = session
  const answerStateOf = adapter.externalTranscripts?.toolCallAnswerState
  // A transcript of the same size as at the last look is not read again.
  if (!answerStateOf || run.openPrompts.size === 0 || run.promptsSettledAtSize === size) return
  run.promptsSettledAtSize = size
  const transcript = readFileTail(path, transcriptTailBytes, 0) ?? ''
  // The call's id is the surest match. Without it, the tool's name, its input and the time of
  // opening must do.
  const isAnswered = ({ tool, toolUseId: toolCallId, openedAt: at }: OpenRequest) =>
    tool !== undefined &&
    answerStateOf(transcript, toolCallId ? { toolCallId } : { toolName: tool.name, toolInput: tool.input, at }) ===
      'answered'
  if (retirePendingRequests(session, 'transcript', isAnswered)) settleState(session, 'program')
}

/** Whether the call only reads files that the person has given to the session's task. */
export function autoApprovesTaskRead(session: TerminalSession, { shown: { toolCall } }: OpenRequest): boolean {
  const { id: sessionId, taskId, worktreePath, services } = session
  const { db } = services
  // A location without a path stays in the list as undefined and makes the whole check fail, so it
  // can't slip by beside a granted file.
  const paths = toolCall?.locations?.map((location) => textOf(recordOf(location)?.path)) ?? []
  // The check for an empty list matters: `every` is true of no paths, which would approve a call
  // that names none.
  if (!taskId || toolCall?.kind !== 'read' || paths.length === 0) return false
  try {
    const files = db.getTaskFsResourceBindings(taskId).flatMap(({ resourceId }) => {
      const resource = db.getFsResource(resourceId)
      // A bound file that no longer resolves is left out and grants nothing.
      return (resource?.kind === 'file' && realPathOf(resource.path)) || []
    })
    const folder = realPathOf(services.attachments.ofTask(taskId))
    // What counts is where a file really lies: an agent can make a link.
    const isGranted = paths.every((path) => {
      // Relative paths start at the worktree: from `/w`, `../n/a` is `/n/a`. A path that doesn't
      // exist has no real path and is not granted.
      const real = path && realPathOf(resolve(worktreePath, path))
      return real && (files.includes(real) || (folder && holdsPath(folder, real)))
    })
    if (isGranted) services.logger.debug('permission-auto-approved-file-resource-read', { sessionId, paths })
    return isGranted
  } catch (err) {
    services.logger.warn('failed to read task read grants for auto-approve', { sessionId, err })
    // If the grants can't be read, the call is not approved.
    return false
  }
}

function realPathOf(path: string): string | undefined {
  try {
    return realpathSync.native(path)
  } catch {
    // A missing or unreadable path is an ordinary case, not a failure of the whole check.
    return undefined
  }
}
