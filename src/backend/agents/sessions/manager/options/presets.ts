/*
 * Turns a preset into the overrides of one session. Its picks are folded, cut to what a terminal
 * can carry or the chat's agent still offers, checked, and passed to `setSessionOverrides`. Only
 * when that has succeeded is the preset noted in the row, and a running chat given its MCP
 * switches.
 */
import { isDeepStrictEqual } from 'node:util'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import { isRestrictingMode } from '#backend/agents/launch/mode-levels.ts'
import { fitOverridesToCatalog } from '#common/agents/selection/fit-overrides.ts'
import { terminalCarriedOverrides } from '#backend/agents/launch/selection/terminal-overrides.ts'
import { artifactsOptionId } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import type { SessionPreset } from '#common/session/start-request.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { withArtifacts } from './artifacts.ts'
import { setSessionOverrides } from './live-overrides.ts'
import { handMcpSwitches } from './mcp-switches.ts'
import type { OptionsRoom } from './options-room.ts'

/** Replaces all picks of the session by those of a preset, as far as its agent still offers them. */
export async function applySessionPreset(room: OptionsRoom, id: string, preset: SessionPreset): Promise<void> {
  const { db, launching, live, records } = room
  const row = db.getSessionMetadata(id)
  const adapter = row && launching.getAdapterMap().get(row.adapterId)
  if (!row || !adapter) throw new SessionNotFoundError(id)
  // What runs now goes before what is stored. A session at rest without a stored strategy counts
  // as a chat.
  const strategy = live.terminal.has(id) ? 'terminal' : live.acp.has(id) ? 'acp' : (row.strategy ?? 'acp')
  const picked = foldModeConfigOverride(adapter, preset.applied)
  let overrides = {
    ...(strategy === 'terminal'
      ? terminalCarriedOverrides(adapter, picked)
      : fitOverridesToCatalog(launching.capabilities.cached(adapter.id, row.accountId), picked)),
  }
  // Dropped in silence, a mode that was to hold the agent back would leave it free. Let the agent refuse it.
  if (picked.modeId && isRestrictingMode(adapter, picked.modeId, strategy)) overrides.modeId = picked.modeId
  // The preset goes before the session, and `false` is an answer too: only when the preset says
  // nothing does a stored `true` stay.
  const artifacts = [picked, row.overrides]
    .map((one) => one?.configOverrides?.[artifactsOptionId])
    .find((on) => on !== undefined)
  if (strategy === 'acp' && artifacts !== undefined) overrides = withArtifacts(overrides, artifacts === true)

  // Stands before the first change, so that a refusal leaves the session as it was.
  launching.organisation.assertAllowed(adapter, strategy, overrides)
  await setSessionOverrides(room, id, overrides)
  // Keeps what the preset asked for, not what the fitting left of it, and without the `edited`
  // mark.
  db.updateSessionMetadata(id, { preset: { id: preset.id, applied: preset.applied } })
  // Looked up only now, because the new overrides may have given the session another agent.
  const session = live.acp.get(id)
  const { mcpServers = {} } = overrides
  if (session && !isDeepStrictEqual(session.mcpSwitches, mcpServers)) handMcpSwitches(room, session, mcpServers)
  records.broadcastSession(id)
}
