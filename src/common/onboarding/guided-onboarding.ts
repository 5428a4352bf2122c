/*
 * Turns a stored value of unknown shape into a record of progress in the guide. Only a usable
 * `enteredAt` is required: without it there is no record, whereas other members that don't fit are
 * left out or, for `appVersion`, become empty text.
 */
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'

export const guidedOnboardingKey = 'onboarding.guided'

const onboardingSteps = ['agents', 'repos', 'theme', 'import'] as const

/** How far a person has come in the guide for newcomers. Times are milliseconds. */
export interface GuidedOnboardingRecord {
  enteredAt: number
  appVersion: string
  /** The person knew Orvane already. */
  existingUser?: true
  /** How the guide ended. */
  start?: { outcome: string; at: number }
  step?: (typeof onboardingSteps)[number]
  reposChosen?: true
  importedMachines?: readonly string[]
}

export function parseGuidedOnboarding(value: unknown): GuidedOnboardingRecord | undefined {
  const stored = recordOf(value)
  const enteredAt = finiteNumberOf(stored?.enteredAt)
  if (!stored || enteredAt === undefined) return undefined
  const start = recordOf(stored.start)
  // `start` needs both parts, so an outcome without a usable time is dropped.
  const [outcome, at] = [textOf(start?.outcome), finiteNumberOf(start?.at)]
  const step = onboardingSteps.find((each) => each === stored.step)
  // Unusable entries are filtered out singly; an array with none left stays an empty list instead
  // of becoming absent.
  const { importedMachines } = stored
  return {
    enteredAt,
    appVersion: textOf(stored.appVersion) ?? '',
    ...(stored.existingUser === true && { existingUser: true }),
    ...(outcome !== undefined && at !== undefined && { start: { outcome, at } }),
    ...(step && { step }),
    ...(stored.reposChosen === true && { reposChosen: true }),
    ...(Array.isArray(importedMachines) && {
      importedMachines: importedMachines.filter((each): each is string => textOf(each) !== undefined),
    }),
  }
}
