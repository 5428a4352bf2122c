import type { GuidedOnboardingRecord } from '#common/onboarding/guided-onboarding.ts'

/** `enterExisting`: for somebody who was here before there was a guide. */
export type GuidedVerdict = 'recorded' | 'pending' | 'ineligible' | 'enter' | 'enterExisting'

interface GuidedFacts {
  record: GuidedOnboardingRecord | undefined
  /** Undefined until they are known. */
  onboarding: boolean | undefined
  existingUsers: boolean | undefined
  firstRunDecided: boolean
  isReturningUser: boolean
}

/** Whether this person is led through the set-up. */
export function decideGuidedOnboarding(facts: GuidedFacts): GuidedVerdict {
  const { record, onboarding, existingUsers, firstRunDecided, isReturningUser } = facts
  if (record?.start) return 'recorded'
  if (!record && !firstRunDecided) return 'pending'
  const isExisting = record ? record.existingUser === true : isReturningUser
  // Where nobody is guided, those who were here before aren't either.
  const isEligible = isExisting && onboarding ? existingUsers : onboarding
  if (isEligible === undefined) return 'pending'
  if (!isEligible) return 'ineligible'
  if (record) return 'recorded'
  return isExisting ? 'enterExisting' : 'enter'
}
