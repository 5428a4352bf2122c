/*
 * Builds the command line and environment of an agent program and opens its terminal, or
 * reconnects to a program that outlived the back end. The environment grows in layers, and each
 * later step sees what the earlier ones added, so the order of the steps matters. What a rejoin
 * needs goes into `ownerRecovery` at the start and is read back from the stored record. Both ways
 * fill the same fields of the run, which the launch then relies on.
 */
import { randomBytes } from 'node:crypto'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import { AdapterLaunchError } from '#backend/agents/launch/launch-errors.ts'
import { programNotFound } from '#backend/agents/launch/program-not-found.ts'
import { resolveTerminalCommand } from '#backend/agents/launch/terminal-command.ts'
import type { TerminalLaunch } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import { ShuttingDownError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { ProgramArguments } from '#backend/terminals/hosted/hosted-terminal.ts'
import { trackNativeHookLaunch } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import { pickAgentTerminalRecovery, type OrbiterTerminalRecord } from '#backend/terminals/pty/stored-record.ts'
import { createTerminalInputObserver } from '../input/input-line.ts'
import { noteModeOfProgram } from '../observed/observations.ts'
import type { TerminalSession } from '../terminal-session.ts'
import type { FirstPrompt } from './first-prompt.ts'
import { conversationArgs, equipLaunch } from './launch-plan.ts'
import { prepareNativeHookTerminalLaunch } from './native-hook-launch.ts'
import { mayHaveWorkspaceTools, openWorkspaceTools } from './workspace-tools.ts'

/** The size of a terminal until a page shows it. In a smaller one, programs fold their dialogs. */
const size = { cols: 120, rows: 36 }

function placeOf({ id, worktreePath, worktreeId, repoId, taskId, adapterName }: TerminalSession) {
  return { agentSessionId: id, worktreePath, worktreeId, repoId, taskId, label: adapterName }
}

function agentOptionsOf(session: TerminalSession) {
  const { adapterId, run } = session
  return {
    adapterId,
    inputRecorder: createTerminalInputObserver(session),
    // The run's native launch is looked up when a status arrives. Without one the status is
    // dropped.
    onSpawnDisposition: (status: Parameters<NonNullable<typeof run.nativeHookLaunch>['observe']>[0]) =>
      run.nativeHookLaunch?.observe(status),
  }
}

function accountEnvOf(
  { adapter, accountId, services: { launching } }: TerminalSession,
  own: Environment = {},
  { startsNothing = false } = {},
): Environment {
  const extraEnv = launching.accounts.spawnEnv(adapter.id, accountId)
  // The adapter's terminal variables win over those of the found command where both set the same
  // name.
  const launch = { command: adapter.command, args: [], env: { ...own, ...adapter.terminalEnv } }
  return launching.launchCommands.buildAgentEnv(adapter, launch, { accountId, extraEnv, startsNothing })
}

/** Starts the session's program in a new terminal, and answers the terminal's id. */
export async function startProgram(
  session: TerminalSession,
  launch: TerminalLaunch,
  { version, firstPrompt }: { version: string | null; firstPrompt: FirstPrompt | undefined },
): Promise<string> {
  const { id, adapter, run, services, worktreePath: cwd, appliedOverrides: overrides } = session
  const found = resolveTerminalCommand(adapter, services.launching.programs)
  if (!found) throw new AdapterLaunchError(`${adapter.name} does not run in a terminal.`, 'launch_refused')
  // A path such as `/usr/bin/tool` passes and a bare `tool` is refused, unless the adapter sets a
  // PATH of its own, by which the terminal may still find it.
  const { command } = found
  // A bare name is one that the look-up missed: its terminal would open and end at once, and take the prompt along.
  if (!/[\\/]/.test(command) && !adapter.terminalEnv?.PATH) throw programNotFound(adapter)
  const { resumeHandle, kind } = launch
  const resumeSource = services.db.getSessionMetadata(id)?.resumeSource
  // Three layers follow one another: the account's variables, those of the agent environment, then
  // those of `prepareLaunch`. A later layer wins over an earlier one, and each gets the result so
  // far.
  let env = accountEnvOf(session, found.env)
  env = { ...env, ...(await services.agentEnvironment(session, env)) }
  const strategy = 'terminal'
  const prepared = await adapter.prepareLaunch?.({
    cliVersion: version,
    resumeHandle,
    resumeSource,
    overrides,
    env,
    cwd,
    strategy,
  })
  env = { ...env, ...prepared?.env }

  // A worker in the background has its hooks, picks and tools already.
  const isBare = kind === 'attach'
  const conversation = await conversationArgs(session, launch)
  const hasTools = !isBare && mayHaveWorkspaceTools(session, env)
  // A new program gets a new token of 32 random bytes, written as 64 hex characters. A rejoined
  // one keeps its stored token.
  const tools = hasTools
    ? await openWorkspaceTools(session, randomBytes(32).toString('hex'), kind !== 'new')
    : undefined
  const equipped = isBare ? { args: [], env } : await equipLaunch(session, { command, args: found.args, env, cwd })
  // Only the words needed to reach the program with the right home. The listing of conversations
  // uses them too, and must not carry the options of a session.
  const start = [...found.args, ...(adapter.homeArgs?.(env) ?? [])]
  const options = [...conversation, ...(isBare ? [] : (adapter.terminalArgs ?? [])), ...equipped.args]
  const promptArgs = (await firstPrompt?.writeFile(version)) ?? []
  // The plan has neither the tools' additions nor the prompt. The native hooks are prepared with
  // it and later checked against it, so both times they see the same arguments.
  const planned = { command, args: [...start, ...options], env: equipped.env, cwd }
  const native = isBare ? undefined : await prepareNativeHookTerminalLaunch(session, planned)
  // Set before the identity search and the tools, which build on the final environment.
  run.env = native?.env ?? planned.env
  await prepareIdentitySearch(session, { command, args: start, env: run.env, cwd })

  // The prompt's words come last, behind the options and whatever the tools add.
  const argumentsWith = (added?: { args: string[]; env: Environment }): ProgramArguments => ({
    shellArgs: [...planned.args, ...(added?.args ?? []), ...promptArgs],
    extraEnv: changedVariables({ ...run.env, ...added?.env }),
  })
  // Without tools nothing is added. With an Orbiter this is called later, with the address that is
  // known by then.
  const launchWith = async (url: string) => argumentsWith(tools?.additionsFor(url, run.env))
  // An Orbiter has a port of its own for the tools, which outlives the back end; it is known only once that runs.
  const isDirect = tools && !services.orbiters
  // With tools and no Orbiter, the port is already known and the address goes straight into the
  // command line. Otherwise the program is first described without the tools.
  const { shellArgs, ...program } = isDirect
    ? await launchWith(`http://127.0.0.1:${tools.forwarding.port()}/mcp`)
    : argumentsWith()
  const { conversationScope, attachHandle, statusFromOutput } = session
  // So that its first report already tells of a change, where the person has made one before the first prompt.
  const modeId = !isBare && adapter.modeLevels?.liveModeObservable?.terminal ? overrides.modeId : undefined
  run.launchReports = { mode: modeId }
  // Matches the `inputDraft` that goes into the recovery record below.
  run.storedDraft = 'clean'
  const { terminalId } = await services.terminals.startTerminal({
    ...placeOf(session),
    ...size,
    ...program,
    command,
    args: shellArgs,
    agent: {
      ...agentOptionsOf(session),
      // Much has been awaited since the launch began, so a shutdown is checked for here once more,
      // ahead of the native hook checks.
      assertLaunchCurrent() {
        if (services.isShuttingDown()) throw new ShuttingDownError()
        native?.assertLaunch({ ...planned, env: run.env })
      },
      ...(tools && { mcp: { ...tools.forwarding, launchWith } }),
      ownerRecovery: pickAgentTerminalRecovery({
        ...native?.recovery,
        originRunId: run.originRunId,
        hooked: !statusFromOutput,
        identityBaseline: run.terminalIdentity && [...run.terminalIdentity.baseline],
        inboxWake: run.inboxWakeHook,
        inputDraft: run.storedDraft,
        attachHandle,
        conversationScope,
        modeId,
      }),
    },
  })
  return terminalId
}

/**
 * The variables in which the launch differs from the back end. A terminal inherits the others, except those that say
 * how the back end itself was started.
 */
function changedVariables(env: Environment): Record<string, string | undefined> {
  // Names from both sides are needed to notice a removed variable. With `A=1, B=2` in the back end
  // and `A=1, C=3` for the launch, the result is `B: undefined, C: 3`, and A is left to be
  // inherited.
  const names = new Set([...Object.keys(process.env), ...Object.keys(env)])
  return Object.fromEntries(
    [...names].filter((name) => env[name] !== process.env[name]).map((name) => [name, env[name]]),
  )
}

/**
 * Lists the conversations that are there before the launch, for a program that neither takes the id of its conversation
 * nor tells it.
 */
async function prepareIdentitySearch(session: TerminalSession, query: ProgramLaunch): Promise<void> {
  const { id, adapter, run, services, platformSessionId, statusFromOutput } = session
  // Skipped if the conversation is already known or the hooks will report it, and if the adapter
  // can't list conversations.
  if (platformSessionId || !statusFromOutput || !adapter.terminalListSessionIds) return
  // Launches of one agent in one folder take turns here. Otherwise two new conversations could
  // show up at once, with no way to tell whose is whose. Without the turn no list is made.
  if (!(await services.bindTurns.awaitTerminalBindTurn(adapter.id, query.cwd, id))) return
  const listed = await adapter
    .terminalListSessionIds(query)
    .catch((err: unknown) =>
      services.logger.debug('terminal conversations could not be listed', { sessionId: id, err }),
    )
  // The turn is held on after a successful listing and is released later in the launch. After a
  // failed one there is no search to protect, so it is released at once.
  if (listed) run.terminalIdentity = { query, baseline: new Set(listed), attempts: 0 }
  else services.bindTurns.release(id)
}

function resumeIdentitySearch(
  { id: sessionId, adapter, run, services, worktreePath: cwd }: TerminalSession,
  ids: string[],
) {
  try {
    const found = resolveTerminalCommand(adapter, services.launching.programs)
    if (!found || !adapter.terminalListSessionIds) return
    const env = { ...run.env, ...found.env }
    const query = { command: found.command, args: [...found.args, ...(adapter.homeArgs?.(env) ?? [])], env, cwd }
    // The baseline is the stored one and not a new listing, which could already contain the very
    // conversation that is being searched for.
    run.terminalIdentity = { query, baseline: new Set(ids), attempts: 0 }
  } catch (err) {
    services.logger.debug('terminal conversations could not be listed', { sessionId, err })
  }
}

/** Takes up the program that outlived the last back end. */
export async function rejoinProgram(session: TerminalSession, stored: OrbiterTerminalRecord): Promise<string> {
  const { run, services } = session
  const { mcpToken, nativeHookRunId } = stored
  // The record holds the opposite flag: `hooked` is written as the negation of `statusFromOutput`.
  session.statusFromOutput = !stored.hooked
  session.attachHandle = stored.attachHandle
  session.conversationScope = stored.conversationScope ?? session.conversationScope
  run.agentVersion = stored.agentVersion
  run.inboxWakeHook = stored.inboxWake ?? false
  // The environment is rebuilt for later look-ups, with `startsNothing` set because the program
  // already has its own.
  run.env = accountEnvOf(session, {}, { startsNothing: true })
  run.nativeHookRunId = nativeHookRunId
  if (stored.modeId) noteModeOfProgram(session, stored.modeId)
  // Comes after `run.env` is set, because the query of the search is built from it.
  if (stored.identityBaseline && !session.platformSessionId) resumeIdentitySearch(session, stored.identityBaseline)
  if (nativeHookRunId) {
    // Marked as restoring, since the process behind this run has already started.
    run.nativeHookLaunch = trackNativeHookLaunch(nativeHookRunId, services.hooks.ownedNativeHooks, { restoring: true })
  }
  // The running program knows only the token it was started with, so the tools must open under the
  // same one. Without a stored token it goes on without them.
  const tools = mcpToken && services.workspaceMcp ? await openWorkspaceTools(session, mcpToken, true) : undefined
  // No command is passed along: this call may only reattach to what the Orbiter holds. The stored
  // recovery values are handed back, so that the next rejoin finds them again.
  const { terminalId } = await services.terminals.startTerminal({
    ...placeOf(session),
    requireOrbiterReattach: true,
    agent: {
      ...agentOptionsOf(session),
      ...(tools && { mcp: tools.forwarding }),
      ownerRecovery: pickAgentTerminalRecovery(stored),
    },
  })
  return terminalId
}
