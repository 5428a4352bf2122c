import { randomUUID } from 'node:crypto'
import { isAbsolute } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { SourceSession } from '#backend/agents/sessions/chat/session-launch.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import { compactLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import { assertTerminalOverrides } from '#backend/agents/launch/selection/terminal-overrides.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import { sessionTitleFromPrompt } from '#common/prompts/session-title.ts'
import { isSessionId } from '#common/records/session-id.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import { openPlacesForAgent } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import type { FirstPromptFate } from '../prompts/first-prompt.ts'
import { whileNoted } from '../prompts/begun-prompts.ts'
import { admitPrompt, type OutgoingPrompt } from '../prompts/outgoing-prompt.ts'
import { SessionClosedError, ShuttingDownError } from '../session-errors.ts'
import { launchChat } from './launch-chat.ts'
import { launchTerminal } from './launch-terminal.ts'
import { buildLaunchDescriptor } from './launch-descriptor.ts'
import { normalizeLaunchFailure } from './normalize-failure.ts'
import { recordSessionLineage } from './session-lineage.ts'
import type { StartingRoom } from './starting-room.ts'

/**
 * Starts a session. A start whose agent failed answers too, and the session's record tells why. Only a missing sign-in
 * fails the request: nothing of the session is left then, and whoever asked starts it again once the agent is signed
 * in. A session to which more was written meanwhile stays. Where the agent can't start yet, the answer doesn't wait for
 * it, and the session goes on alone.
 */
export async function startSession(room: StartingRoom, request: StartSessionRequest): Promise<StartSessionResult> {
  const { operations, stream } = room
  const id = request.sessionId ?? randomUUID()
  // A page that did not get the answer sends the same request again.
  if (isDeepStrictEqual(operations.extra(id, 'start')?.request, request)) {
    return operations.pending(id, 'start') as Promise<StartSessionResult>
  }
  if (operations.isShuttingDown) throw new ShuttingDownError()
  assertFree(room, id)
  const endAdmission = operations.begin(id, 'admission')
  const answered = { isAnswered: false }
  const started = start(room, id, request, { endAdmission, answered }).finally(() => {
    endAdmission()
    release()
    // The session's first turn may have failed already, which was not announced until now.
    stream.publishSession(id)
  })
  const answer = operations.unlessItWaits(id, started).then((result) => {
    if (result !== 'launch-wait') return result
    answered.isAnswered = true
    return { sessionId: id, ...(hasFirstPrompt(request) && { promptRetained: true }) }
  })
  const release = operations.track(id, 'start', answer, { request })
  return answer
}

const hasFirstPrompt = ({ initialPrompt = '', attachments = [] }: StartSessionRequest) =>
  initialPrompt !== '' || attachments.length > 0

function assertFree({ db, live, operations }: StartingRoom, id: string): void {
  if (!isSessionId(id)) throw invalidRequest('A session id is a UUID')
  // Not as taken: who asks again after a lost answer would move a draft there.
  if (operations.isDeleted(id)) {
    throw new CodedError('session_deleted', 'This session was deleted. Start a new one.', { kind: 'conflict' })
  }
  const isTaken = operations.has(id, 'start') || live.has(id) || db.getSessionMetadata(id)
  if (isTaken) throw new CodedError('session_id_taken', `There is a session ${id} already`, { kind: 'conflict' })
}

async function start(
  room: StartingRoom,
  id: string,
  asked: StartSessionRequest,
  { endAdmission, answered }: { endAdmission: () => void; answered: { isAnswered: boolean } },
): Promise<StartSessionResult> {
  const { db, launching, operations, prompts, records, roster } = room
  const request = await fromWhatWasSaid(room, withFolder(room, asked))
  const { accountId = null, overrides, attachments = [] } = request
  validateAttachments(attachments)
  const keepSource = await prompts.readSourceSession(request)
  const adapter = await launching.prepareAgent(request.adapterId, { strategy: request.strategy, overrides, accountId })
  if (operations.isShuttingDown) throw new ShuttingDownError()
  const strategy = effectiveStrategy(adapter, request.strategy)
  // What the person just picked is never dropped in silence; a preset or another session passes on what fits. Options that
  // a terminal doesn't take aren't among its settings: whoever once chose one for a chat could not take it back there. The
  // same goes for modes that are no rights, such as how long the agent thinks.
  if (strategy === 'terminal' && request.composerFirstTurn && !request.preset && !request.sourceSessionId) {
    const { modelId, modeId } = foldModeConfigOverride(adapter, overrides ?? {})
    assertTerminalOverrides(adapter, { modelId, ...(adapter.modeLevels && { modeId }) })
  }
  const task = request.taskId ? db.getTaskSummary(request.taskId) : undefined
  saveNewRow(room, id, request, strategy)
  recordSessionLineage(room, id, request)
  roster.requestSessionsChanged()
  let isPlaceOpen = false
  try {
    // This asks git and takes its time; whoever has the session's id already finds its record meanwhile.
    await openPlacesForAgent(room, request)
    isPlaceOpen = true
    const outgoing = await firstPromptOf(room, id, request)
    const prompt = outgoing && admitPrompt(outgoing)
    // A terminal reads the excerpt when it composes its first prompt.
    const sources = keepSource(id)
    const launch = () =>
      strategy === 'terminal'
        ? startInTerminal(room, id, request, prompt)
        : startChat(room, id, request, prompt, sources)
    const launched = prompt ? whileNoted(room, { sessionId: id, prompt }, launch) : launch()
    // The session is on record now, where prompts and stops find it.
    endAdmission()
    return await launched
  } catch (err) {
    const countWaiting = () => db.getSessionPendingPrompts(id).length
    // Whoever asked has only the first prompt, and not what was written to the session since.
    const mayStartAnew = !answered.isAnswered && (!isPlaceOpen || err instanceof AdapterAuthRequiredError)
    if (mayStartAnew && countWaiting() <= (hasFirstPrompt(request) ? 1 : 0)) {
      await discardStart(room, id)
      // A task whose only session never came to be is still one that was not started.
      if (task && !task.hasHadSession && db.getSessionsForTask(task.id).length === 0) {
        db.updateTask(task.id, { hasHadSession: false })
      }
      throw err
    }
    const row = db.getSessionMetadata(id)
    if (!row) return { sessionId: id }
    if (!(err instanceof SessionClosedError)) {
      records.rememberLaunchFailure(id, normalizeLaunchFailure(err, row), { wasUnseen: false })
      records.broadcastSession(id)
    }
    const isRetained = countWaiting() > 0 || room.terminals.firstTurnHold(id) === 'held'
    return { sessionId: id, ...(hasFirstPrompt(request) && isRetained && { promptRetained: true }) }
  }
}

/** Adds the folder to a request. Fails without one, since the agent would work in that of the back end. */
function withFolder({ places }: StartingRoom, request: StartSessionRequest): StartSessionRequest {
  const { repoId = '', worktreeId = '' } = request
  const worktreePath = request.worktreePath || places.worktreePathOf(repoId, worktreeId)
  if (worktreePath && isAbsolute(worktreePath)) return { ...request, worktreePath }
  throw invalidRequest('A session needs a folder to work in')
}

/** Replaces a source session in which nothing was said yet by the one that it goes on from itself. */
async function fromWhatWasSaid(room: StartingRoom, request: StartSessionRequest): Promise<StartSessionRequest> {
  const { db, prompts } = room
  const source = request.sourceSessionId ? db.getSessionMetadata(request.sourceSessionId) : undefined
  const isUnwritten = source && !source.hasMessages && source.lastSentAt === undefined
  if (!isUnwritten || !source.sourceSessionId || !db.getSessionMetadata(source.sourceSessionId)) return request
  // A program whose hooks are silent tells of its prompts only in its transcript.
  if (await prompts.holdsWords(source.id)) return request
  const { sourceLastSeq: _seq, sourceEpoch: _epoch, ...others } = request
  return fromWhatWasSaid(room, { ...others, sourceSessionId: source.sourceSessionId })
}

/** Stores the row of a new session. It comes first, because all else that is stored of a session refers to it. */
function saveNewRow(
  { db, places }: StartingRoom,
  id: string,
  request: StartSessionRequest,
  strategy: SessionStrategy,
): void {
  const { adapterId, accountId = null, taskId = null, repoId = '', worktreePath = '', taskContext } = request
  const now = new Date().toISOString()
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
    // Several may be starting at once.
    label: sessionTitleFromPrompt(request.initialPrompt ?? ''),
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
  { prompts }: StartingRoom,
  id: string,
  request: StartSessionRequest,
): Promise<OutgoingPrompt | undefined> {
  const { initialPrompt: text = '', attachments = [], taskId } = request
  if (text === '' && attachments.length === 0) return undefined
  const prompt: OutgoingPrompt = {
    text,
    attachments,
    promptId: request.initialPromptId,
    origin: request.initialPromptOrigin,
    composer: request.composerFirstTurn,
    reviewItems: request.firstTurnReviewItemIds,
  }
  if (!prompt.composer) return prompt
  return { ...prompt, attachments: await prompts.attachReferenceSnapshots(id, prompt, { taskId: taskId ?? undefined }) }
}

async function startChat(
  room: StartingRoom,
  id: string,
  request: StartSessionRequest,
  prompt: OutgoingPrompt | undefined,
  sources: readonly SourceSession[],
): Promise<StartSessionResult> {
  const { db, prompts } = room
  const descriptor = buildLaunchDescriptor(room, request, sources)
  const { createdAt, label, overrides } = db.getSessionMetadata(id) ?? {}
  let fate: Promise<FirstPromptFate> | undefined
  await launchChat(room, descriptor, {
    existingId: id,
    overrides,
    restored: { createdAt, ...(label && { label }) },
    onSessionCreated(session) {
      if (prompt) fate = prompts.handFirstPrompt(session, prompt)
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
  room: StartingRoom,
  id: string,
  request: StartSessionRequest,
  prompt: OutgoingPrompt | undefined,
): Promise<StartSessionResult> {
  await launchTerminal(room, { sessionId: id, request, kind: 'new', overrides: request.overrides, firstPrompt: prompt })
  const started = { sessionId: id }
  return prompt ? room.delivery.holdFirstTerminalTurn(started, prompt) : started
}

async function discardStart({ db, live, roster, states }: StartingRoom, id: string): Promise<void> {
  const session = live.acp.get(id)
  if (session) {
    live.markReplaced(session)
    await session.terminate({ immediate: true, silent: true })
    live.acp.delete(id)
  }
  states.drop(id)
  db.deleteSessionMetadata(id)
  roster.requestSessionsChanged()
}
