/*
 * Rebuilds the agent choice of the session that created a task from what the database stores about
 * that session. The stored adapter id must still lead to an adapter, and the session's overrides
 * are then folded for it. They supply the model and the options, while the mode comes from a
 * separate decision that also weighs the defaults and the organization's policy.
 */
import type { TaskCreatorAgent } from '#common/tasks/launch.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ActiveOrgPolicy } from '#backend/agents/launch/caps/org-policy.ts'
import { describeStarterSession } from '#backend/agents/launch/caps/starter.ts'
import { resolveTargetMode } from '#backend/agents/launch/caps/target-mode.ts'
import { foldModeConfigOverride } from '#backend/agents/launch/launch-overrides.ts'
import type { TaskParts } from '../service/task-parts.ts'

interface CreatorParts extends Pick<TaskParts, 'agent' | 'db'> {
  getAdapterMap: GetAdapterMap
  activeOrgPolicy: () => ActiveOrgPolicy | null
}

/** The agent that created the task, with which it is then started. Null when that agent, or its program, is gone. */
export function getTaskCreatorAgent(
  { agent, db, getAdapterMap, activeOrgPolicy }: CreatorParts,
  taskId: string,
): TaskCreatorAgent | null {
  const sessionId = db.taskRelationships.creatingSessionOf(taskId)
  const stored = sessionId ? db.getSessionMetadata(sessionId) : undefined
  const adapter = stored && getAdapterMap().get(stored.adapterId)
  if (!stored || !adapter) return null
  const { adapterId, accountId } = stored
  const defaultModeId = db.getAgentDefaults(adapterId, accountId, stored.repoId || null)?.defaultModeId ?? null
  const overrides = foldModeConfigOverride(adapter, stored.overrides ?? {})
  const { starter } = describeStarterSession(
    adapter,
    { stored, listed: agent.findSessionRecord(stored.id) },
    defaultModeId,
  )
  // The policy counts only when the session stored no mode of its own: with `overrides.modeId`
  // set, null goes in instead.
  const decision = resolveTargetMode({
    starter,
    target: adapter,
    strategy: effectiveStrategy(adapter, undefined),
    defaultModeId,
    preferTargetDefault: false,
    active: overrides.modeId ? null : activeOrgPolicy(),
  })
  // A refusal doesn't fail the call, it leaves the mode null and adds no option. An option that
  // was decided is spread last below, so it replaces a stored override with the same id.
  const { modeId = null, configOption: option } = decision.kind === 'refused' ? {} : decision
  return {
    adapterId,
    accountId,
    modelId: overrides.modelId ?? null,
    modeId,
    configOverrides: { ...overrides.configOverrides, ...(option && { [option.id]: option.value }) },
    launchConfigOverrides: overrides.launchConfigOverrides ?? {},
  }
}
