import { isDeepStrictEqual } from 'node:util'
import { compactLaunchOverrides, mergeLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { isFreeOnlyInChat } from '#backend/agents/launch/caps/levels.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { configOptionToOverride } from '#backend/agents/launch/selection/option-overrides.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { artifactsOptionId } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import { findModelOption, findModeOption } from '#common/agents/selection/config-options.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { isQuiet } from '../reconnect/restart-session.ts'
import { SessionBusyError, SessionNotFoundError } from '../session-errors.ts'
import { setArtifactsEnabled, withArtifacts } from './artifacts.ts'
import type { OptionsRoom } from './options-room.ts'
import { markPresetEdited } from './preset-edits.ts'
import { switchMode } from './switch-mode.ts'

/** Gives a running chat other overrides: at once where its agent takes them, otherwise with a new agent. */
export async function applyLiveOverrides(
  room: OptionsRoom,
  session: AcpAgentSession,
  overrides: LaunchOverrides,
): Promise<void> {
  const { db, launching, reconnecting } = room
  const { id, initializedAdapter: adapter, artifactsOn } = session
  const stored = db.getSessionMetadata(id)?.overrides
  const previous = withArtifacts(foldModeConfigOverride(adapter, stored ?? {}), artifactsOn)
  const artifacts = overrides.configOverrides?.[artifactsOptionId] ?? artifactsOn
  const wanted = withArtifacts(foldModeConfigOverride(adapter, overrides), artifacts === true)

  const isForLaunch = !isDeepStrictEqual(previous.launchConfigOverrides, wanted.launchConfigOverrides)
  if (isForLaunch || artifacts !== artifactsOn) {
    db.updateSessionMetadata(id, { overrides: wanted })
    try {
      if (artifacts === artifactsOn) await reconnecting.restartChat(id, wanted)
      else await setArtifactsEnabled(room, id, artifacts === true, wanted)
    } catch (err) {
      db.updateSessionMetadata(id, { overrides: stored ?? null })
      throw err
    }
    return
  }
  launching.organisation.assertAllowed(adapter, 'acp', wanted)
  await sendChanges(room, session, previous, wanted)
  db.updateSessionMetadata(id, { overrides: wanted })
}

/**
 * Sets an option of a running agent. It may take the model of its own configuration back only as it starts; then it is
 * started anew.
 */
async function sendOption(
  { db, reconnecting }: OptionsRoom,
  session: AcpAgentSession,
  optionId: string,
  value: string | boolean,
): Promise<void> {
  try {
    await session.setConfigOption(optionId, value)
  } catch (err) {
    const { agentDefaultModelId, configOptions } = session.getCapabilitiesSnapshot()
    if (optionId !== findModelOption(configOptions)?.id || value !== agentDefaultModelId) throw err
    if (!isQuiet(session)) throw new SessionBusyError()
    const overrides = mergeLaunchOverrides(db.getSessionMetadata(session.id)?.overrides, { modelId: String(value) })
    await reconnecting.restartChat(session.id, overrides)
  }
}

/**
 * Sends the changes between two sets of picks. What is no longer picked returns to the agent's own choice. The model
 * comes first, because the options depend on it.
 */
async function sendChanges(
  room: OptionsRoom,
  session: AcpAgentSession,
  previous: LaunchOverrides,
  wanted: LaunchOverrides,
): Promise<void> {
  const { configOptions, agentDefaultModelId, agentDefaultModeId, agentDefaultConfigValues } =
    session.getCapabilitiesSnapshot()
  const modelOption = findModelOption(configOptions)?.id ?? 'model'
  const modeOption = findModeOption(configOptions)?.id
  const adapter = session.initializedAdapter
  const mayUseMode = (modeId: string | undefined) => !room.launching.organisation.planModeLowering(adapter, modeId)
  const defaultMode = mayUseMode(agentDefaultModeId) ? agentDefaultModeId : undefined

  const modelId = wanted.modelId ?? (previous.modelId !== undefined ? agentDefaultModelId : undefined)
  const modeId = wanted.modeId ?? (previous.modeId !== undefined ? defaultMode : undefined)
  const dropped = Object.keys(previous.configOverrides ?? {})
    .filter((optionId) => wanted.configOverrides?.[optionId] === undefined && optionId in agentDefaultConfigValues)
    .filter((optionId) => optionId !== modeOption || defaultMode !== undefined)
    .map((optionId) => [optionId, agentDefaultConfigValues[optionId]!] as const)
  const options = [...dropped, ...Object.entries(wanted.configOverrides ?? {})]

  if (!session.takesPicks()) {
    session.wantedOverrides = {}
    return session.notePicks({ modelId, modeId, configOverrides: Object.fromEntries(options) })
  }
  if (modelId !== undefined) await sendOption(room, session, modelOption, modelId)
  // The session may have a new agent now.
  const current = room.live.acp.get(session.id) ?? session
  if (modeId !== undefined) await switchMode(current, modeId)
  for (const [optionId, value] of options) {
    if (optionId !== artifactsOptionId) await current.setConfigOption(optionId, value)
  }
}

/** Replaces all picks of a session, such as by a preset. */
export async function setSessionOverrides(room: OptionsRoom, id: string, overrides: LaunchOverrides): Promise<void> {
  const { db, live, operations, terminals } = room
  await operations.whenSettled(id, ['reattach'])
  const terminal = live.terminal.get(id)
  const session = live.acp.get(id)
  if (terminal) await terminals.applyOverrides(terminal, overrides)
  else if (session) await applyLiveOverrides(room, session, overrides)
  else db.updateSessionMetadata(id, { overrides: compactLaunchOverrides(overrides) ?? null })
}

export async function setSessionMode(room: OptionsRoom, id: string, modeId: string): Promise<void> {
  await pick(
    room,
    id,
    () => ({ modeId }),
    (session) => switchMode(session, modeId),
  )
}

export async function setSessionConfigOption(
  room: OptionsRoom,
  id: string,
  optionId: string,
  value: string | boolean,
): Promise<void> {
  if (optionId !== artifactsOptionId) {
    const { capabilities } = room.launching
    return pick(
      room,
      id,
      (adapter, accountId, modelId) =>
        configOptionToOverride(capabilities, adapter, optionId, value, accountId, modelId),
      (session) => sendOption(room, session, optionId, value),
    )
  }
  const overrides = { configOverrides: { [optionId]: value } }
  const stored = room.db.getSessionMetadata(id)?.overrides
  await setArtifactsEnabled(room, id, value === true, mergeLaunchOverrides(stored, overrides) ?? {})
}

/**
 * The picks, without grants that the former mode has brought. An agent that leaves the mode in which it may do
 * everything asks again, and so must one that was at rest meanwhile.
 */
function withoutLeftGrants(adapter: AgentAdapter, modeBefore: string | undefined, wanted: LaunchOverrides) {
  if (!isFreeOnlyInChat(adapter, modeBefore) || isFreeOnlyInChat(adapter, wanted.modeId)) return wanted
  const kept = Object.entries(wanted.configOverrides ?? {}).filter(
    ([optionId]) => !adapter.modeLevels?.permissionOptions?.includes(optionId),
  )
  return { ...wanted, configOverrides: Object.fromEntries(kept) }
}

/**
 * Changes one of a session's picks. The running agent takes it first: what it refuses isn't kept for its next start
 * either.
 */
async function pick(
  room: OptionsRoom,
  id: string,
  picked: (adapter: AgentAdapter, accountId: string | null, modelId: string | undefined) => LaunchOverrides,
  send: (session: AcpAgentSession) => Promise<void>,
): Promise<void> {
  const { db, launching, live, operations, terminals } = room
  // An agent that has outlived its back end is sent picks as soon as it is found.
  await operations.whenSettled(id, ['reattach'])
  const row = db.getSessionMetadata(id)
  const adapter = row && launching.getAdapterMap().get(row.adapterId)
  if (!row || !adapter) throw new SessionNotFoundError(id)
  const terminal = live.terminal.get(id)
  const session = live.acp.get(id)
  const withPick = () => {
    const current = terminal?.overrides ?? db.getSessionMetadata(id)?.overrides
    const merged = mergeLaunchOverrides(current, picked(adapter, row.accountId, current?.modelId))
    const wanted = foldModeConfigOverride(adapter, merged ?? {})
    return compactLaunchOverrides(withoutLeftGrants(adapter, current?.modeId, wanted))
  }
  launching.organisation.assertAllowed(adapter, session ? 'acp' : (row.strategy ?? 'acp'), withPick())
  if (session?.takesPicks()) await send(session)
  else session?.notePicks(picked(adapter, row.accountId, row.overrides?.modelId))
  // Another pick may have been stored while the agent took this one.
  const overrides = withPick()
  const isEdit = !isDeepStrictEqual(overrides, db.getSessionMetadata(id)?.overrides)
  if (terminal) await terminals.applyOverrides(terminal, overrides ?? {})
  else db.updateSessionMetadata(id, { overrides: overrides ?? null })
  if (isEdit) markPresetEdited(room, id)
}
