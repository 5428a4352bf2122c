/*
 * Works out the arguments and the environment with which an agent program is started in a
 * terminal. One part turns the kind of launch into conversation arguments, and refuses a saved
 * conversation that can't be continued. The other layers hooks, MCP switches, settings and
 * folders, where each step builds on the environment left by the one before. Both also write what
 * they learn to the session and its run, so they change state even though they return arguments.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import {
  SessionAccountUnknownError,
  TerminalHistoryMissingError,
  TerminalResumeUnavailableError,
} from '#backend/agents/launch/launch-errors.ts'
import { terminalOverrideArgs } from '#backend/agents/launch/selection/terminal-overrides.ts'
import type { TerminalLaunch } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { mainRepositoryOfWorktree } from '#backend/agents/adapters/shared/linked-worktree.ts'
import { createStoredPlaces } from '#backend/agents/sessions/manager/ports/stored-places.ts'
import { classifyFoldersForPreTrust } from '#backend/agents/sessions/submissions/folder-trust.ts'
import { isWellFormedId } from '../binding/conversations.ts'
import { attachmentReachOf } from '../input/attachments.ts'
import type { TerminalSession } from '../terminal-session.ts'

/**
 * The arguments that say which conversation the program is to hold. Where they name its id, the session knows it from
 * here on.
 */
export async function conversationArgs(session: TerminalSession, launch: TerminalLaunch): Promise<string[]> {
  const { id, adapter, run, services } = session
  const { kind, resumeHandle = '', attachHandle } = launch
  const { name, terminalSessionIdArgs: pin, terminalResumeArgs: resume, terminalForkArgs: fork } = adapter
  if (kind === 'new') {
    if (!pin) return []
    session.platformSessionId = randomUUID()
    return pin(session.platformSessionId)
  }
  // The caller must pass an `attachHandle`, and only for an adapter with `backgroundAttach`:
  // neither is checked here. The saved history isn't looked up either, unlike for a resume or a
  // fork.
  if (kind === 'attach') {
    session.platformSessionId = resumeHandle
    session.attachHandle = attachHandle
    session.transcriptPredatesLaunch = true
    return adapter.backgroundAttach!.attachArgs(attachHandle!)
  }

  // The non-null calls of `fork` and `resume` further down rely on this check.
  if (!(kind === 'fork' ? fork : resume)) {
    throw new TerminalResumeUnavailableError(`${name} cannot ${kind} a saved conversation in a terminal.`)
  }
  const row = services.db.getSessionMetadata(id)!
  // A row without a scope is refused just like one whose scope differs from the session's.
  if (adapter.conversationStore && (!row.conversationScope || row.conversationScope !== session.conversationScope)) {
    throw new SessionAccountUnknownError()
  }
  // The stored id is blanked after the spread, so that the lookup goes by the handle to be
  // resumed.
  const place = { ...row, accountId: session.accountId, platformSessionId: undefined, resumeHandle }
  if (!isWellFormedId(resumeHandle) || !(await locateTranscript(adapter, place))) {
    throw new TerminalHistoryMissingError(`${name} no longer has the history of this conversation.`)
  }
  session.transcriptPredatesLaunch = true
  if (kind === 'fork') {
    // A fork gets an id other than the one it came from. If the adapter can't pin ids, it stays
    // undefined here and `fork` is called without one.
    session.platformSessionId = pin && randomUUID()
    return fork!(resumeHandle, session.platformSessionId)
  }
  session.platformSessionId = resumeHandle
  run.awaitsFirstIdOfRun = true
  run.backgroundAttachCandidate = resumeHandle
  return resume!(resumeHandle)
}

/** What a launch is given beside its conversation and its prompt: hooks, picks, MCP switches, settings and folders. */
export async function equipLaunch(session: TerminalSession, program: ProgramLaunch) {
  const { id: sessionId, adapter, accountId, run, services, appliedOverrides: overrides, worktreePath: cwd } = session
  const { launching, preTrusts: orvanePreTrusts } = services
  const hooks = await services.hooks.prepareTerminalHooks({ adapter, sessionId, originRunId: run.originRunId, program })
  // Hook variables win over the program's own of the same name, and the MCP overlay sees the
  // result.
  const hooked: Environment = { ...program.env, ...hooks.env }
  const sessionSwitches = overrides.mcpServers
  const mcp = launching.launchMcp.overlayFor(adapter, 'terminal', {
    accountId,
    cwd,
    env: hooked,
    sessionSwitches,
    orvanePreTrusts,
  })
  const env = mcp.env?.(hooked) ?? hooked
  // Without hooks nothing will confirm a typed prompt, so this flag makes the sending code drop
  // its retained copy at once instead of waiting for the confirmation to time out.
  session.statusFromOutput = !hooks.hooked
  session.hookRefusal = hooks.refusal
  run.inboxWakeHook = hooks.hooked && run.hasWorkspaceMcp && (adapter.terminalWakeRoutes?.includes('helper') ?? false)

  // An adapter without a policy reader counts as taking settings. If a policy refuses them,
  // `settingsArgs` is false and adds no arguments, while the hook and MCP arguments still go in.
  const takesSettings = !(await adapter.readSideLoadPolicy?.(env))?.refusedBy
  const settingsArgs =
    takesSettings &&
    adapter.terminalSettingsArgs?.({
      statusLineCommand: hooks.statusLineCommand,
      inboxWaitCommand: run.inboxWakeHook ? hooks.inboxWaitCommand : undefined,
      settings: mergeSettings(mcp.settings ?? {}, hooks.settings),
      orgModeCap: launching.organisation.modeCap(),
      cwd,
      env,
    })
  const folders = await preTrustFolders(session, env)
  const args = [
    ...(folders.length > 0 ? adapter.terminalAddDirArgs!(folders) : []),
    ...terminalOverrideArgs(adapter, overrides),
    ...hooks.args,
    ...(mcp.args ?? []),
    ...(settingsArgs || []),
  ]
  return { args, env }
}

/**
 * Merges nested records key by key; for anything else the later value replaces the earlier one.
 * `{a: {x: 1, y: 2}}` with `{a: {y: 3}}` gives `{a: {x: 1, y: 3}}`. Neither input is changed.
 */
const mergeSettings = (base: JsonRecord, later: JsonRecord): JsonRecord => ({
  ...base,
  ...Object.fromEntries(
    Object.entries(later).map(([key, value]) => [
      key,
      isRecord(value) && isRecord(base[key]) ? mergeSettings(base[key], value) : value,
    ]),
  ),
})

/**
 * Marks folders as trusted, so that the program doesn't ask about those that the person trusts in Orvane, and about the
 * worktrees of such repositories. Answers those of the task's further folders that the program can be given without a
 * question.
 */
async function preTrustFolders(session: TerminalSession, env: Environment): Promise<string[]> {
  const { id: sessionId, adapter, taskId, worktreePath, services } = session
  const { db, logger } = services
  const takesFurther = taskId && adapter.terminalAddDirArgs
  const further = takesFurther ? createStoredPlaces(db).additionalDirectories(taskId, worktreePath) : []
  // Further folders that no longer exist are left out; the worktree is kept unchecked.
  const dirs = [worktreePath, ...further.filter((folder) => existsSync(folder))]
  const { preTrust, covered } = classifyFoldersForPreTrust({
    attachmentsDir: attachmentReachOf(session),
    dirs,
    orvaneMarked: dirs.filter((folder) => services.preTrusts(folder)),
    // No folder is reported as trusted already, so the sorting rests on the marks and on what the
    // adapter covers.
    isTrusted: () => false,
    isCovered: (folder) => adapter.terminalFolderTrusted?.(env, folder) ?? false,
  })
  // For a linked worktree, programs ask about its repository.
  const repository = mainRepositoryOfWorktree(worktreePath)
  // The repository is only marked, and only if it is itself pre-trusted. It isn't added to the
  // folders that are returned.
  for (const folder of repository && services.preTrusts(repository) ? [...preTrust, repository] : preTrust) {
    // A mark that fails is logged and doesn't stop the launch; its folder is still returned.
    await adapter
      .markFolderTrusted?.(env, folder)
      .catch((err: unknown) => logger.warn('a trusted folder was not marked for the agent', { sessionId, err }))
  }
  // The worktree is the program's working folder, so it needs no argument of its own.
  return [...preTrust, ...covered].filter((folder) => folder !== worktreePath)
}
