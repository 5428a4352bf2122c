/*
 * Chooses what the narrator says in an onboarding step: a message key with its values, a mood and
 * perhaps tips. `resolveOnboardingLine` branches on the step and leaves agents and repositories,
 * which have the most cases, to functions of their own. The result holds keys, not translated
 * text; the joined app names are the exception, which is why the import step brings a locale. The
 * functions keep no state, so equal input gives an equal line.
 */
import type { MessageKey } from '#contract/messages/english.ts'
import type { MessageValues } from '#contract/messages/format-message.ts'
import type { MascotMood } from '#ui/components/mascot/moods.ts'

/** What the narrator says, and how it looks at it. */
export interface OnboardingLine {
  mood: MascotMood
  /** Null: nothing. */
  lineKey: MessageKey | null
  /**
   * The values for `lineKey`. The narration looks up tips without values, so a tip can't rely on
   * them.
   */
  vars?: MessageValues
  tips?: readonly MessageKey[]
}

interface AgentsStep {
  scanning: boolean
  /** The names of the agents that were found. */
  found: readonly string[]
  /** Work can also go on at another computer. */
  machinesTip?: boolean
  returning?: boolean
  /** Somebody has looked again, for nothing. */
  rescannedEmpty?: boolean
  /** The choice of the computer stands below. */
  machinesBelow?: boolean
}

interface ReposStep {
  loading: boolean
  /** Missing before the listing is there. */
  found?: number | undefined
  picked?: number
  existingUser?: boolean
}

export type NarrationInput =
  | ({ step: 'agents' } & AgentsStep)
  | ({ step: 'repos' } & ReposStep)
  | { step: 'theme' }
  | { step: 'import'; loading: boolean; apps: readonly string[]; locale: string }
  | { step: 'machines'; failed: boolean }

const machinesTip = 'onboarding.orv.tip.machines'
/**
 * Without `as const` the entries would widen to plain strings and fail the check against
 * `MessageKey` below.
 */
const foundTips = [
  'onboarding.orv.tip.sideBySide',
  'onboarding.orv.tip.keepRunning',
  'onboarding.orv.tip.questions',
] as const
const missingTips = ['onboarding.orv.tip.whatIsAnAgent', 'onboarding.orv.tip.anyAgent'] as const
/**
 * `satisfies` checks that the entries are message keys and still keeps the name of each list known
 * to the compiler.
 */
const tips = {
  none: missingTips,
  noneAgain: ['onboarding.orv.tip.notFoundAgain', 'onboarding.orv.tip.anyAgent'],
  noneMachinesBelow: ['onboarding.orv.tip.machinesBelow', ...missingTips],
  noneMachines: [...missingTips, machinesTip],
  found: foundTips,
  foundMachines: [...foundTips, machinesTip],
  theme: ['onboarding.orv.tip.changeLater', 'onboarding.orv.tip.worktree'],
  machines: ['onboarding.orv.tip.whereFilesAre'],
} satisfies Record<string, readonly MessageKey[]>
const returningTip = 'onboarding.orv.tip.returning'

export function resolveOnboardingLine(input: NarrationInput): OnboardingLine {
  switch (input.step) {
    case 'agents':
      return resolveAgentsStepLine(input)
    case 'repos':
      return resolveReposStepLine(input)
    case 'theme':
      return { mood: 'idle', lineKey: 'onboarding.orv.theme', tips: tips.theme }
    case 'import': {
      // Returns before `apps` is read, so the list may be incomplete while loading.
      if (input.loading) return { mood: 'thinking', lineKey: 'onboarding.orv.import.loading' }
      // Joins by the rules of the language: in English, A, B and C become "A, B, and C".
      const apps = new Intl.ListFormat(input.locale, { type: 'conjunction' }).format(input.apps)
      return { mood: 'found', lineKey: 'onboarding.orv.import', vars: { apps } }
    }
    case 'machines':
      return input.failed
        ? { mood: 'attention', lineKey: 'onboarding.orv.signIn.failed' }
        : { mood: 'idle', lineKey: 'onboarding.orv.machines.pick', tips: tips.machines }
  }
}

function resolveReposStepLine({ loading, found, picked = 0, existingUser = false }: ReposStep): OnboardingLine {
  if (loading) return { mood: 'thinking', lineKey: 'onboarding.orv.repos.loading' }
  // Undefined and 0 differ: without a listing the line stays general, while an empty listing is
  // told as such.
  if (found === undefined) return { mood: 'idle', lineKey: 'onboarding.orv.repos' }
  if (found === 0) {
    return { mood: 'idle', lineKey: existingUser ? 'onboarding.orv.repos.existingNone' : 'onboarding.orv.repos.none' }
  }
  // Stands before the cases below because this line doesn't depend on how many are picked.
  if (existingUser) return { mood: 'found', lineKey: 'onboarding.orv.repos.existing', vars: { count: found } }
  const vars = { count: found, checked: picked }
  // The order decides the overlaps. With 1 found, 0 picked gives `foundNone` and 1 picked gives
  // `foundOne`; with 5 found, 1 picked gives `foundPickedOne` and 3 give `foundPicked`.
  if (picked === 0) return { mood: 'found', lineKey: 'onboarding.orv.repos.foundNone', vars }
  if (found === 1) return { mood: 'found', lineKey: 'onboarding.orv.repos.foundOne', vars }
  return {
    mood: 'found',
    lineKey: picked === 1 ? 'onboarding.orv.repos.foundPickedOne' : 'onboarding.orv.repos.foundPicked',
    vars,
  }
}

function resolveAgentsStepLine(step: AgentsStep): OnboardingLine {
  const { scanning, found, machinesBelow, returning, rescannedEmpty } = step
  // Wins over `found`, so agents from an earlier scan aren't named during a new one.
  if (scanning) return { mood: 'thinking', lineKey: 'onboarding.orv.agents.scanning' }
  const [first, second] = found
  if (first === undefined) {
    // The first flag that is set wins. After a repeated search without result, the tips for that
    // are shown even if the choice of computer stands below.
    const shown = rescannedEmpty
      ? tips.noneAgain
      : machinesBelow
        ? tips.noneMachinesBelow
        : step.machinesTip
          ? tips.noneMachines
          : tips.none
    return { mood: 'idle', lineKey: 'onboarding.orv.agents.none', tips: shown }
  }
  const known = step.machinesTip ? tips.foundMachines : tips.found
  // The tip for somebody returning goes first, so it is also the one that remains where the
  // narration keeps to a single tip.
  const line: Omit<OnboardingLine, 'lineKey'> = { mood: 'found', tips: returning ? [returningTip, ...known] : known }
  if (second === undefined) return { ...line, lineKey: 'onboarding.orv.agents.foundOne', vars: { first } }
  const two = { first, second }
  // The count leaves out the two that are named: 5 agents give two names and a count of 3.
  return found.length === 2
    ? { ...line, lineKey: 'onboarding.orv.agents.foundTwo', vars: two }
    : { ...line, lineKey: 'onboarding.orv.agents.foundMany', vars: { ...two, count: found.length - 2 } }
}
