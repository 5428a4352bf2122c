import { randomUUID } from 'node:crypto'
import { isAbsolute } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isSessionId } from '#common/records/session-id.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import { compactLaunchOverrides } from '#backend/agents/launch/launch-overrides.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import { holdFirstTerminalTurn } from '../delivery/staged-prompts.ts'
import type { ManagerContext } from '../manager-context.ts'
import { attachReferenceSnapshots } from '../naming/references.ts'
import { SessionClosedError, ShuttingDownError } from '../session-errors.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { handFirstPrompt, type FirstPrompt, type FirstPromptFate } from './first-prompt.ts'
import { launchChat } from './launch-chat.ts'
import { buildLaunchDescriptor } from './launch-descriptor.ts'
import { normalizeLaunchFailure, rememberLaunchFailure } from './launch-failure.ts'
import { recordSessionLineage } from './session-lineage.ts'
import { sourceSessionsOf } from './source-sessions.ts'

/**
 * A start whose agent failed answers too, and the session's record tells why. Only a missing sign-in fails the request:
 * nothing of the session is left then, and whoever asked starts it again once the agent is signed in.
 */
export async function startSession(context: ManagerContext, request: StartSessionRequest): Promise<StartSessionResult> {
  const { memory } = context
  const id = request.sessionId ?? randomUUID()
  const pending = memory.starts.get(id)
  // The same request again, from a page that did not get the answer.
  if (pending && isDeepStrictEqual(pending.request, request)) return pending.result
  if (memory.isShuttingDown) throw new ShuttingDownError()
  assertFree(context, id)
  const result = start(context, id, request)
  memory.starts.set(id, { request, result })
  try {
    return await result
  } finally {
    memory.starts.delete(id)
  }
}

function assertFree({ db, live, memory, operations }: ManagerContext, id: string): void {
  if (!isSessionId(id)) throw invalidRequest('A session id is a UUID')
  const isTaken = memory.starts.has(id) || live.has(id) || operations.isDeleted(id) || db.getSessionMetadata(id)
  if (isTaken) throw new CodedError('session_id_taken', `There is a session ${id} already`, { kind: 'conflict' })
}

async function start(context: ManagerContext, id: string, asked: StartSessionRequest): Promise<StartSessionResult> {
  const { db, launching, memory, roster } = context
  const request = withFolder(context, asked)
  const { accountId = null, overrides, initialPrompt = '', attachments = [] } = request
  validateAttachments(attachments)
  const adapter = await launching.prepareAgent(request.adapterId, { strategy: request.strategy, overrides, accountId })
  if (memory.isShuttingDown) throw new ShuttingDownError()
  const strategy = effectiveStrategy(adapter, request.strategy)
  saveNewRow(context, id, request, strategy)
  recordSessionLineage(context, id, request)
  roster.requestSessionsChanged()
  try {
    const prompt = await firstPromptOf(context, id, request)
    if (strategy === 'terminal') return await startInTerminal(context, id, request, prompt)
    return await startChat(context, id, request, prompt)
  } catch (err) {
    if (err instanceof AdapterAuthRequiredError) {
      await forgetSession(context, id)
      throw err
    }
    const row = db.getSessionMetadata(id)
    if (!row || err instanceof SessionClosedError) return { sessionId: id }
    rememberLaunchFailure(context, id, normalizeLaunchFailure(err, row), { wasUnseen: false })
    broadcastSession(context, id)
    const isRetained = db.getSessionPendingPrompts(id).length > 0
    return { sessionId: id, ...((initialPrompt || attachments.length > 0) && isRetained && { promptRetained: true }) }
  }
}

/** Without a folder of its own, an agent would work in that of the back end. */
function withFolder({ places }: ManagerContext, request: StartSessionRequest): StartSessionRequest {
  const { repoId = '', worktreeId = '' } = request
  const worktreePath = request.worktreePath || places.worktreePathOf(repoId, worktreeId)
  if (worktreePath && isAbsolute(worktreePath)) return { ...request, worktreePath }
  throw invalidRequest('A session needs a folder to work in')
}

/** The row comes first: all else that is stored of a session hangs on it. */
function saveNewRow(
  { db, memory, places }: ManagerContext,
  id: string,
  request: StartSessionRequest,
  strategy: SessionStrategy,
): void {
  const { adapterId, accountId = null, taskId = null, repoId = '', worktreePath = '', taskContext } = request
  const now = new Date().toISOString()
  if (taskContext !== undefined) memory.taskContext.set(id, taskContext)
  db.saveSessionMetadata({
    id,
    adapterId,
    accountId,
    strategy,
    taskId,
    repoId,
    worktreeId: places.normalizeWorktreeId(repoId, request.worktreeId ?? '', worktreePath),
    worktreePath,
    scope: request.scope,
    createdAt: now,
    lastActiveAt: now,
    lastState: 'spawning',
    overrides: compactLaunchOverrides(request.overrides),
    preset: request.preset,
    origin: request.origin ?? (request.sourceSessionId ? 'from-session' : 'manual-sibling'),
    sourceSessionId: request.sourceSessionId,
    taskContext,
  })
}

async function firstPromptOf(
  context: ManagerContext,
  id: string,
  request: StartSessionRequest,
): Promise<FirstPrompt | undefined> {
  const { initialPrompt: prompt = '', initialPromptId: promptId, attachments = [], taskId } = request
  if (prompt === '' && attachments.length === 0) return undefined
  const sent = request.composerFirstTurn
    ? await attachReferenceSnapshots(context, id, prompt, attachments, promptId, { taskId: taskId ?? undefined })
    : attachments
  return {
    prompt,
    promptId,
    attachments: sent,
    options: {
      origin: request.initialPromptOrigin,
      composer: request.composerFirstTurn,
      reviewItems: request.firstTurnReviewItemIds,
    },
  }
}

async function startChat(
  context: ManagerContext,
  id: string,
  request: StartSessionRequest,
  prompt: FirstPrompt | undefined,
): Promise<StartSessionResult> {
  const descriptor = buildLaunchDescriptor(context, request, sourceSessionsOf(context, id, request))
  let fate: Promise<FirstPromptFate> | undefined
  await launchChat(context, descriptor, {
    existingId: id,
    overrides: request.overrides,
    restored: { createdAt: context.db.getSessionMetadata(id)?.createdAt },
    onSessionCreated(session) {
      if (prompt) fate = handFirstPrompt(context, session, prompt)
    },
  })
  const reached = await fate
  return {
    sessionId: id,
    ...(reached === 'delivered' && { promptDelivered: true }),
    ...(reached === 'retained' && { promptRetained: true }),
  }
}

async function startInTerminal(
  context: ManagerContext,
  id: string,
  request: StartSessionRequest,
  prompt: FirstPrompt | undefined,
): Promise<StartSessionResult> {
  const session = await context.terminals.launch({ sessionId: id, request, kind: 'new', overrides: request.overrides })
  context.live.terminal.set(id, session)
  const started = { sessionId: id }
  if (!prompt) return started
  const { attachments, options = {} } = prompt
  const { origin, reviewItems } = options
  return holdFirstTerminalTurn(context, started, prompt.prompt, { attachments, origin, reviewItems })
}

async function forgetSession(context: ManagerContext, id: string): Promise<void> {
  const { db, live, memory, roster } = context
  const session = live.acp.get(id)
  if (session) {
    memory.replaced.add(session)
    await session.terminate({ immediate: true, silent: true })
    live.acp.delete(id)
  }
  memory.taskContext.delete(id)
  memory.unseen.delete(id)
  memory.lastStates.delete(id)
  db.deleteSessionMetadata(id)
  roster.requestSessionsChanged()
}
