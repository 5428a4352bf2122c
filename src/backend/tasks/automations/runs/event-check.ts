import type { AiTrigger } from '#common/automations/automation.ts'
import { actionsSettingKey, listActions, parseActionsSetting } from '#contract/prompts/actions.ts'
import type { AutomationParts } from '../automation-parts.ts'
import type { ActionableEvent } from '../records.ts'
import { holdsReservedTag } from '../trigger-input.ts'
import { chooseAutomationAgent, type AgentChoice } from './agent-choice.ts'
import { queryNamesRepository } from './event-item.ts'
import type { SkippedOutcome } from './outcomes.ts'
import { chooseAutomationPlace, type AutomationPlace, type PlaceOperations } from './place-choice.ts'

/** An event that this machine can act on. */
export interface RunPlan {
  event: ActionableEvent
  trigger: AiTrigger
  prompt: string
  agent: AgentChoice
  place: AutomationPlace
}

/** Changes nothing, since the run is not claimed yet. */
export async function checkEvent(
  parts: AutomationParts,
  ops: Omit<PlaceOperations, 'mayClone'>,
  event: ActionableEvent,
  trigger: AiTrigger | undefined,
): Promise<SkippedOutcome | { plan: RunPlan }> {
  if (event.provider === 'unsupported') return { event, result: 'skipped-unsupported-provider' }
  if (!trigger) return { event, result: 'skipped-automation-unreadable' }
  if (trigger.onThisMachine === false) return { event, result: 'skipped-passive' }

  const actions = event.prompt ? [] : listActions(parseActionsSetting(parts.db.getSettingParsed(actionsSettingKey)))
  const action = actions.find(({ id }) => id === event.actionId)
  const prompt = event.prompt ?? action?.content
  if (!prompt) return { event, result: 'skipped-missing-action' }
  if (holdsReservedTag(prompt)) return { event, result: 'skipped-unsafe-prompt' }

  const agent = chooseAutomationAgent((action ?? trigger).agentConfig, await parts.readAgentGround())
  if (!agent) return { event, result: 'skipped-no-agent' }
  if (agent.blockedByOrg) {
    const { orgName, adapterName } = agent.blockedByOrg
    return { event, result: 'skipped-no-agent', reason: `${orgName} doesn't allow ${adapterName}` }
  }
  const { agentLabel } = (await parts.agent.unattendedSignInBlock(agent.adapterId, agent.accountId)) ?? {}
  if (agentLabel) return { event, result: 'skipped-signed-out', agentLabel }

  const mayClone: PlaceOperations['mayClone'] = (item) => queryNamesRepository(trigger.query, item)
  const place = await chooseAutomationPlace(event, { ...ops, mayClone })
  if (place.kind === 'skip') return { event, result: `skipped-${place.reason}` }
  return { plan: { event, trigger, prompt, agent, place } }
}
