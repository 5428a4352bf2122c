/*
 * Decides whether an event becomes a run on this machine, and gathers what that run needs. The
 * checks go one after another, and the first that fails gives the outcome: those that look at the
 * event, the settings and the chosen agent come first, and the ones that must be awaited, for the
 * agent's readiness and the place, come last. An agent that has to wait gives `waiting` with its
 * obstacles, and not a skip. What passes them all becomes the plan from which the launcher works.
 */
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
  /**
   * Not empty, because `checkEvent` skips an event without a prompt before it makes a plan.
   */
  prompt: string
  agent: AgentChoice
  place: AutomationPlace
}

/** Checks whether an event can be handled here. Changes nothing, because the run is not claimed yet. */
export async function checkEvent(
  parts: AutomationParts,
  ops: Omit<PlaceOperations, 'mayClone'>,
  event: ActionableEvent,
  trigger: AiTrigger | undefined,
): Promise<SkippedOutcome | { plan: RunPlan }> {
  if (event.provider === 'unsupported') return { event, result: 'skipped-unsupported-provider' }
  if (!trigger) return { event, result: 'skipped-automation-unreadable' }
  // Only an explicit false makes the automation passive here. A missing value lets the event go
  // on.
  if (trigger.onThisMachine === false) return { event, result: 'skipped-passive' }

  // A prompt of the event itself makes the stored actions needless. No action is found then, so
  // the agent is chosen by the trigger's config further down.
  const actions = event.prompt ? [] : listActions(parseActionsSetting(parts.db.getSettingParsed(actionsSettingKey)))
  const action = actions.find(({ id }) => id === event.actionId)
  const prompt = event.prompt ?? action?.content
  if (!prompt) return { event, result: 'skipped-missing-action' }
  if (holdsReservedTag(prompt)) return { event, result: 'skipped-unsafe-prompt' }

  const chosen = chooseAutomationAgent((action ?? trigger).agentConfig, parts.readAgentGround())
  if (chosen.is === 'none') return { event, result: 'skipped-no-agent' }
  if (chosen.is === 'unavailable') {
    return { event, result: 'skipped-no-agent', reason: whyUnavailable(parts, chosen.adapterId) }
  }
  // Takes off the tag that told the choices apart, so that the plan holds only the agent.
  const { is: _, ...agent } = chosen
  if (agent.blockedByOrg) {
    const { orgName, adapterName } = agent.blockedByOrg
    return { event, result: 'skipped-no-agent', reason: `${orgName} doesn't allow ${adapterName}` }
  }
  const verdict = await parts.judgeLaunch(agent.adapterId, agent.accountId)
  if (verdict.is === 'signed-out') return { event, result: 'skipped-signed-out', agentLabel: verdict.agentLabel }
  if (verdict.is === 'wait') return { event, result: 'waiting', obstacles: verdict.obstacles }
  if (verdict.is === 'refuse') {
    return { event, result: 'skipped-no-agent', reason: verdict.obstacles.map(({ reason }) => reason).join(' ') }
  }

  // Ties the permission to clone to this automation's query. With `org:acme is:open`, a missing
  // `acme/site` may be cloned, but `other/site` may not.
  const mayClone: PlaceOperations['mayClone'] = (item) => queryNamesRepository(trigger.query, item)
  const place = await chooseAutomationPlace(event, { ...ops, mayClone })
  if (place.kind === 'skip') return { event, result: `skipped-${place.reason}` }
  return { plan: { event, trigger, prompt, agent, place } }
}

/**
 * A null id means that the preset is gone, and an id without an adapter that the agent was
 * removed. An adapter that is still known must be switched off.
 */
function whyUnavailable({ getAdapterMap }: AutomationParts, adapterId: string | null): string {
  if (adapterId === null) return 'The preset that was chosen for it is gone. Choose an agent.'
  const name = getAdapterMap().get(adapterId)?.name
  return name ? `${name} is switched off in Settings > Agents.` : 'The agent that was chosen for it was removed.'
}
