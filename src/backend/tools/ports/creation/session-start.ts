import type { SessionStartFacts } from '#common/approvals/facts.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { StartRole } from '#common/records/session-origin.ts'
import { minuteMs } from '#common/schedules/time-zones.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'
import { followStart } from '#backend/tasks/launch/hold-task.ts'
import { keepFailedPlaces, listPlannedConfigs, prepareLaunchPlaces } from '#backend/tasks/launch/launch-places.ts'
import { checkPlaceBranchRequest } from '#backend/tasks/launch/task-request-checks.ts'
import { findHome, homeOf, listTaskPlaces, type SessionHome } from '#backend/tasks/places/task-places.ts'
import { findRepo } from '#backend/tasks/service/task-parts.ts'
import { badArgument, noTask, unknownId, unknownTask } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import type { CreationParts } from './creation-parts.ts'
import { startSessionWithPrompt, taskFilesForFirstPrompt } from './first-prompt.ts'
import { chooseStartPlace, findPlace, placeName, readRepoNames, unknownPlace } from './place-names.ts'
import { chooseAgent, type AgentRequest } from './start-choice.ts'

export interface SessionStartRequest extends AgentRequest {
  /** The task in which the session starts; by default the caller's own. */
  taskId?: string | null
  /** The session's first prompt; by default the task's prompt. */
  prompt?: string
  name?: string
  role?: StartRole
  reason?: string
  /** The id, name or path of one of the task's places. */
  place?: string
  /** A worktree that is made first, for the session to work in. */
  newPlace?: { repoId: string; branchName?: string; baseBranch?: string }
  /** When false, the session is told nothing of the task, and gets none of its files. */
  taskContext?: boolean
  /** The permission mode that the person has approved. It never comes from an agent's arguments. */
  modeApproved?: PermissionLevel
  taskApproved?: boolean
  /** The permission mode that the person was told of. That of the starting session may have grown since. */
  levelShown?: PermissionLevel
}

export type SessionStartAnswer =
  | { kind: 'started'; sessionId: string; row: object }
  | {
      kind: 'needs-approval'
      /** The mode that the person must approve; null when only the task needs approval. */
      mode: PermissionLevel | null
      outsideFamily: boolean
      task: Pick<TaskRecord, 'id' | 'status'>
      launchLevel: PermissionLevel | null
      launchModeId: string | null
      facts: SessionStartFacts
    }

interface PlaceToMake {
  repoId: string
  config: RepoConfig
  /** Set when the place stands in the task's plan, so that another start may make it too. */
  isPlanned?: true
}

/** Where a session starts: a place that exists, or one that is yet to be made. */
type StartPlace = { repoId: string; alsoGone?: string[] } & ({ home: SessionHome } | PlaceToMake)

/**
 * The most sessions that may start each other in a row. An agent that hands its work to one like itself, which then
 * does the same, would fill the machine.
 */
const maxStartsInARow = 5
const startsWindowMs = 60 * minuteMs

function refuseEndlessStarts({ db }: CreationParts, callerSessionId: string): void {
  const since = new Date(Date.now() - startsWindowMs).toISOString()
  let sessionId: string | undefined = callerSessionId
  for (let starts = 0; starts < maxStartsInARow; starts++) {
    if ((db.getSessionMetadata(sessionId)?.createdAt ?? '') < since) return
    sessionId = db.getSessionStarter(sessionId)?.sessionId
    if (!sessionId) return
  }
  throw new ToolError(
    `Within an hour ${maxStartsInARow} agents in a row were each started by the one before, and you are the last. Do this yourself, or tell the user why it needs another agent.`,
  )
}

/** Starts a session for an agent. Nothing is made or started before every refusal and every approval is settled. */
export async function sessionStart(
  parts: CreationParts,
  callerSessionId: string,
  request: SessionStartRequest,
): Promise<SessionStartAnswer> {
  const { db, agent, family, launching, logger, tasks } = parts
  const caller = db.getSessionMetadata(callerSessionId)
  if (!caller) throw unknownId('session', callerSessionId, 'session_list')
  const taskId = request.taskId ?? caller.taskId
  if (!taskId) throw noTask()
  const task = db.getTaskSummary(taskId)
  if (!task) throw unknownTask(taskId)
  const archived = () => new ToolError(`${typedId('task', taskId)} is archived. Bring it back with task_update first.`)
  if (task.status === 'archived') throw archived()
  refuseEndlessStarts(parts, callerSessionId)
  const prompt = request.prompt?.trim() ? request.prompt : task.prompt
  if (prompt.trim() === '') throw badArgument('The task has no prompt of its own. Pass prompt.')

  const place = await choosePlace(parts, task, request, caller.taskId === taskId ? caller.worktreeId : undefined)
  const choice = await chooseAgent(parts, caller, request, place.repoId || null)
  const { target, accountId, decision } = choice

  const outsideFamily = caller.taskId !== taskId && !family.resolve(callerSessionId).taskIds.has(taskId)
  const isFreerThanShown =
    request.levelShown && decision.level && permissionRank(decision.level) > permissionRank(request.levelShown)
  const mode = decision.kind === 'needs-approval' || isFreerThanShown ? decision.level : null
  if ((outsideFamily && !request.taskApproved) || (mode && mode !== request.modeApproved)) {
    const { newPlace } = request
    const facts: SessionStartFacts = withoutUndefined({
      kind: 'session-start-mode',
      agentName: target.name,
      taskName: task.name,
      mode: decision.level,
      modeName: choice.modeName,
      defaultMode: choice.isModeUnknown || undefined,
      starterMode: mode && choice.starterLevel,
      outsideFamily: outsideFamily || undefined,
      accountName: launching.accounts.owned(target.id, accountId)?.label || undefined,
      newPlace: newPlace && { repoName: readRepoNames(db).get(newPlace.repoId)!, branchName: newPlace.branchName },
      prompt,
    })
    const launch = { launchLevel: decision.level, launchModeId: decision.modeId }
    return { kind: 'needs-approval', mode, outsideFamily, task: { id: taskId, status: task.status }, ...launch, facts }
  }

  const hold = () => {
    const held = tasks.holdTask(taskId)
    if (!held) throw archived()
    return held
  }
  const { repoId, worktreeId, worktreePath } =
    'home' in place ? place.home : await makePlace(parts, taskId, place, hold, callerSessionId)
  if (tasks.hasLeft(taskId)) throw archived()
  const { role, reason, taskContext } = request
  const files =
    taskContext === false || task.hasHadSession ? { leftOut: [] } : taskFilesForFirstPrompt(db, taskId, logger)
  const { strategy, overrides, preset } = choice
  const start = {
    adapterId: target.id,
    accountId,
    strategy,
    overrides,
    preset,
    taskId,
    repoId,
    worktreeId,
    worktreePath,
    taskContext,
    origin: 'agent',
    startedBySessionId: callerSessionId,
    startedAs: role,
    startReason: reason,
  }
  const origin = {
    kind: 'session',
    sessionId: callerSessionId,
    taskId: caller.taskId ?? undefined,
    via: 'session_start',
    role,
  } as const
  const starting = startSessionWithPrompt(parts, start, prompt, files.attachments, origin)
  const { sessionId, promptDelivery } = await followStart(parts, taskId, starting).catch((err: unknown) => {
    if (!(err instanceof AdapterAuthRequiredError)) throw err
    const signedOut = `${target.name} is not signed in. Ask the user to sign it in, or pick another agent from agent_list.`
    const made = `The new worktree is there now: pass place ${typedId('worktree', worktreeId)}, not newPlace.`
    throw new ToolError(request.newPlace ? `${signedOut} ${made}` : signedOut)
  })
  if ((db.getTaskSummary(taskId)?.status ?? 'archived') === 'archived') throw archived()
  // One in a terminal is renamed there alone. Told of a failure now, the agent would start another one.
  if (strategy === 'acp' && request.name?.trim()) await agent.renameSession(sessionId, request.name)
  const record = agent.findSessionRecord(sessionId)
  const row = {
    ...(record ? parts.describeSession(callerSessionId, record) : { id: typedId('session', sessionId) }),
    promptDelivery,
    ...(decision.kind === 'launch' && decision.modeCapped && { modeCapped: true }),
    ...(choice.effortDefaulted && { effortDefaulted: true }),
    ...(place.alsoGone && { alsoGone: place.alsoGone }),
    ...(files.leftOut.length > 0 && { filesLeftOut: files.leftOut }),
  }
  return { kind: 'started', sessionId, row }
}

async function choosePlace(
  { db, git }: CreationParts,
  task: TaskRecord,
  { place: argument, newPlace }: SessionStartRequest,
  ownWorktreeId: string | undefined,
): Promise<StartPlace> {
  if (newPlace) {
    if (argument) throw badArgument('Pass place or newPlace, not both.')
    const repo = findRepo(db, newPlace.repoId)
    if (!repo) throw unknownId('repo', newPlace.repoId, 'repo_list')
    const refusal = await checkPlaceBranchRequest(git, repo, newPlace)
    if (refusal) throw badArgument(refusal)
    const { repoId, branchName, baseBranch } = newPlace
    return { repoId, config: { strategy: 'new-branch', repoId, repoPath: repo.path, branchName, baseBranch } }
  }

  const named = argument ? findPlace(db, task.id, argument, 'place') : undefined
  if (argument && !named) throw unknownPlace(db, task.id, argument, 'place')
  const repoNames = readRepoNames(db)
  const { place, alsoGone } = named
    ? { place: named }
    : chooseStartPlace(listTaskPlaces(db, task.id), task, repoNames, ownWorktreeId)
  const [config] = place.kind === 'planned' ? listPlannedConfigs(db, task.id, place.repoId) : []
  if (config) return { repoId: config.repoId, config, isPlanned: true, alsoGone }
  const home = homeOf(place)
  if (!home)
    throw new ToolError(
      `${placeName(place, repoNames)} is gone from disk. Pass newPlace, or ask the user to bring it back.`,
    )
  if (place.kind === 'folder' && !db.getFsResource(place.repoId)?.trusted) {
    throw new ToolError(`The user has not trusted the folder ${place.path}. Ask them to, or pass another place.`)
  }
  return { repoId: home.repoId, home, alsoGone }
}

function makePlace(
  parts: CreationParts,
  taskId: string,
  { repoId, config: chosen, isPlanned }: PlaceToMake,
  hold: () => Disposable,
  sessionId: string,
): Promise<SessionHome> {
  const { db, tasks } = parts
  const provenance = { addedBy: 'agent', sessionId } as const

  async function make(): Promise<SessionHome> {
    using _held = hold()
    const [config] = isPlanned ? listPlannedConfigs(db, taskId, repoId) : [chosen]
    if (!config) {
      // Another start has made it since it was chosen.
      const home = findHome(db, taskId, repoId)
      if (home) return home
      throw new ToolError('The planned worktree was removed just now. Pass another place, or newPlace.')
    }
    const { worktrees, errors } = await prepareLaunchPlaces(
      parts,
      taskId,
      [config],
      { fetchIntent: 'unattended' },
      provenance,
    )
    if (worktrees[0]) return worktrees[0]
    // Only a place that was planned before keeps the reason.
    keepFailedPlaces(db, taskId, [], errors)
    throw new ToolError(`The worktree could not be made, so no session was started: ${errors[0]?.error}`)
  }
  return isPlanned ? tasks.withPlannedPlaces(taskId, make) : make()
}
