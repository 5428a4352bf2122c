/*
 * Answers a request to start an agent with a launch, a call for approval or a refusal. The
 * starter's rank and the organisation's cap form one ceiling, and the target's candidates are
 * searched for a mode beneath it. The two limits differ in weight: a mode above the starter's rank
 * can still be approved, while one above the cap is refused. Inheriting the starter's own mode is
 * tried first, then come targets without settable modes, launches without a named level, and named
 * levels.
 */
import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import {
  highestLevel,
  isModeAllowed,
  launchCandidates,
  levelOfMode,
  levelsOf,
  rankedMode,
  type GrantingOption,
  type LaunchCandidate,
} from './levels.ts'
import { capOf, isOptionAllowed, type ActiveOrgPolicy } from './org-policy.ts'
import type { StarterFacts } from './starter.ts'

/**
 * Decides in which mode an agent may start another one: it gives no more freedom than it has itself, unless the user
 * approves.
 */

export interface TargetModeRequest {
  starter: StarterFacts
  target: AgentAdapter
  strategy: SessionStrategy
  /** The mode in which the target starts without a pick; null when it isn't known. */
  defaultModeId: string | null
  named?: PermissionLevel
  preferTargetDefault: boolean
  active: ActiveOrgPolicy | null
}

interface ChosenMode {
  modeId: string | null
  configOption?: GrantingOption
}

export type ModeDecision =
  | (ChosenMode & { kind: 'launch'; level: PermissionLevel | null; modeCapped?: true })
  | (ChosenMode & { kind: 'needs-approval'; level: PermissionLevel })
  | { kind: 'refused'; message: string }

/**
 * The level that needs an approval. It also stands for agents whose modes cannot be set, since nothing holds those
 * back.
 */
const approvalLevel = highestLevel
/**
 * Used for a starter whose mode has no known rank: the ceiling is then no higher than plan.
 */
const unknownStarterRank = permissionRank('plan')

const pickAnother = 'Pick another agent from agent_list.'
const refused = (message: string): ModeDecision => ({ kind: 'refused', message })
const chosen = ({ modeId, configOption, level }: LaunchCandidate) => ({
  modeId,
  ...(configOption && { configOption }),
  level,
})
const launch = (candidate: LaunchCandidate, isCapped: boolean): ModeDecision => ({
  kind: 'launch',
  ...chosen(candidate),
  ...(isCapped && { modeCapped: true }),
})
const askApproval = (candidate: LaunchCandidate): ModeDecision => ({ kind: 'needs-approval', ...chosen(candidate) })

export function resolveTargetMode(request: TargetModeRequest): ModeDecision {
  const { starter, target, strategy, defaultModeId, named } = request
  const levels = levelsOf(target, strategy)
  const cap = capOf(request.active)
  const orgCeiling = cap ? permissionRank(cap.maxLevel) : Infinity
  const starterRank =
    rankedMode(levelsOf(starter.adapter, starter.strategy), starter.modeId)?.rank ?? unknownStarterRank
  const ceiling = Math.min(starterRank, orgCeiling)
  const candidates = launchCandidates(levels)
  // Candidates are expected from the highest rank to the lowest, as `lowestOf` relies on too, so
  // the first match gives the most freedom that fits: with ranks 3, 2 and 0 and a ceiling of 2, it
  // is 2.
  const withinCeiling = candidates.find(({ modeId, rank }) => modeId !== null && rank <= ceiling)
  const orgRefusal = () =>
    refused(
      `${target.name} has no mode at or below ${cap?.maxLevel}, the most that ${cap?.orgName} allows. ${pickAnother}`,
    )

  if (inherits(request)) {
    const { modeId, configOption: option } = starter
    const isAllowed =
      !cap ||
      (isModeAllowed(levels, modeId, cap.maxLevel) &&
        (!option || isOptionAllowed(target, strategy, [option.id, option.value], cap.maxLevel)))
    // An inherited mode isn't measured against the starter's rank, since it is the starter's own;
    // only the organisation's cap can stop it.
    if (isAllowed)
      return { kind: 'launch', modeId, ...(option && { configOption: option }), level: levelOfMode(levels, modeId) }
    // Without levels there is nothing to step down to, so control falls through to the next block,
    // where the cap leads to a refusal.
    if (levels) return withinCeiling ? launch(withinCeiling, true) : orgRefusal()
  }

  if (!levels) {
    const noModes = `${target.name} has no modes Orvane can set`
    if (named) {
      return refused(
        `${noModes}, so mode:"${named}" can't be honoured. Omit mode, or pick another agent from agent_list.`,
      )
    }
    if (cap) return refused(`${noModes}, and ${cap.orgName} allows up to ${cap.maxLevel}. ${pickAnother}`)
    // A starter at the highest level gives away nothing it lacks, so the target starts at once;
    // below that, the user has to approve.
    return starterRank < permissionRank(approvalLevel)
      ? { kind: 'needs-approval', modeId: defaultModeId, level: approvalLevel }
      : { kind: 'launch', modeId: defaultModeId, level: null }
  }

  if (!named) {
    const standard = rankedMode(levels, defaultModeId)
    if (standard && standard.rank <= ceiling) {
      return { kind: 'launch', modeId: defaultModeId, level: levelOfMode(levels, defaultModeId) }
    }
    // When the default mode has no known rank, the launch isn't marked as capped.
    if (withinCeiling) return launch(withinCeiling, standard !== undefined)
    const lowest = lowestOf(candidates)
    if (lowest) return lowest.rank > orgCeiling ? orgRefusal() : askApproval(lowest)
    return refused(`${target.name} has no mode Orvane can launch, so it can't start there on its own. ${pickAnother}`)
  }

  const namedRank = permissionRank(named)
  // An exact match wins, else the next lower level. With a named rank of 2 and candidates of 3, 1
  // and 0, rank 1 is taken and, under a ceiling of at least 1, launched as capped.
  const candidate = candidates.find((one) => one.named === named) ?? candidates.find(({ rank }) => rank < namedRank)
  if (!candidate) return refuseUnreachedLevel(target, named, lowestOf(candidates))
  if (candidate.rank > orgCeiling) {
    const allowed = candidates.find(({ rank }) => rank <= orgCeiling)
    if (!allowed) return orgRefusal()
    return refused(`mode:"${named}" isn't allowed by ${cap?.orgName}. Use mode:"${allowed.named}" or lower.`)
  }
  return candidate.rank > ceiling ? askApproval(candidate) : launch(candidate, candidate.rank < namedRank)
}

function inherits({ starter, target, strategy, named, preferTargetDefault }: TargetModeRequest): boolean {
  if (named || preferTargetDefault || target.id !== starter.adapter.id) return false
  const levels = levelsOf(target, strategy)
  // To inherit no mode is to run in the target's default one, which has to be checked like any other.
  if (levels && starter.modeId === null) return false
  // Compares by identity: both strategies must yield the very same levels object, or both none.
  return levels === levelsOf(target, starter.strategy)
}

/**
 * On an empty list the callback never runs, so `at(-1)!` is read only when there is an element.
 */
const lowestOf = (candidates: LaunchCandidate[]) => candidates.find(({ rank }) => rank === candidates.at(-1)!.rank)

function refuseUnreachedLevel(target: AgentAdapter, named: PermissionLevel, higher: LaunchCandidate | undefined) {
  const what = named === 'plan' ? 'read-only mode' : `mode at or below ${named}`
  const advice = higher ? `Use mode:"${higher.named}", or pick another agent from agent_list.` : pickAnother
  return refused(`${target.name} has no ${what}, so mode:"${named}" can't be honoured. ${advice}`)
}
