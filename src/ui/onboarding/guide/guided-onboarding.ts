import { useRouter } from '@tanstack/react-router'
import { createContext, use, useState } from 'react'
import { parseJson } from '#common/json/read.ts'
import {
  guidedOnboardingKey,
  parseGuidedOnboarding,
  type GuidedOnboardingRecord,
} from '#common/onboarding/guided-onboarding.ts'
import { welcomedAtKey } from '#common/settings/welcome-state.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { useFeatureFlag } from '#ui/foundation/settings/feature-flags.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOnboardingSettings, useSetOnboardingSetting } from '#ui/shell/onboarding/onboarding-settings.ts'
import { decideGuidedOnboarding, type GuidedVerdict } from './guided-verdict.ts'

export interface GuidedOnboarding {
  verdict: GuidedVerdict
  record: GuidedOnboardingRecord | undefined
  isReturningUser: boolean
  /** Adds to the record, which begins with the first call. */
  save: (changes: Partial<GuidedOnboardingRecord>) => void
  /** Ends the guide, for good. */
  end: (outcome: 'completed' | 'skipped') => void
}

/** The person is in the middle of the guide. */
export const isGuided = ({ verdict, record }: Pick<GuidedOnboarding, 'verdict' | 'record'>): boolean =>
  verdict === 'recorded' && record !== undefined && !record.start

const GuidedOnboardingContext = createContext<GuidedOnboarding | null>(null)
export const GuidedOnboardingProvider = GuidedOnboardingContext.Provider

/** Null in windows that guide nobody. */
export const useGuidedOnboarding = (): GuidedOnboarding | null => use(GuidedOnboardingContext)

export function useGuidedOnboardingFlags(enabled: boolean) {
  return {
    onboarding: useFeatureFlag('guided-onboarding', { enabled }),
    existingUsers: useFeatureFlag('guided-onboarding-existing', { enabled }),
  }
}

/** One per window. */
export function useGuidedOnboardingState(): GuidedOnboarding {
  const t = useTranslation()
  const { appVersion } = contextOf(useRouter())
  const { data: stored, isError } = useOnboardingSettings()
  const { mutate } = useSetOnboardingSetting()
  // What can't be stored still counts until the page goes.
  const [kept, setKept] = useState<GuidedOnboardingRecord>()
  const record = kept ?? parseGuidedOnboarding(parseJson(stored?.get(guidedOnboardingKey) ?? ''))
  // Who is welcomed in this very window stays a newcomer in it.
  const [isReturningUser, setReturningUser] = useState<boolean>()
  if (stored && isReturningUser === undefined) setReturningUser(stored.has(welcomedAtKey))

  const flags = useGuidedOnboardingFlags(stored !== undefined && !record?.start)
  const decided = decideGuidedOnboarding({
    ...flags,
    record,
    firstRunDecided: isReturningUser !== undefined,
    isReturningUser: isReturningUser === true,
  })
  // Nobody waits for a guide of whom nothing can be read.
  const verdict = decided === 'pending' && isError ? 'recorded' : decided

  function write(next: GuidedOnboardingRecord): void {
    mutate(
      { key: guidedOnboardingKey, value: JSON.stringify(next) },
      {
        onSuccess: () => setKept(undefined),
        onError(cause) {
          setKept(next)
          toast.error({ id: 'guide-not-saved', title: t('onboarding.guided.saveFailed'), cause })
        },
      },
    )
  }
  const begun = (): GuidedOnboardingRecord =>
    record ?? { enteredAt: Date.now(), appVersion, ...(isReturningUser && { existingUser: true }) }

  return {
    verdict,
    record,
    isReturningUser: isReturningUser === true,
    save: (changes) => write({ ...begun(), ...changes }),
    end(outcome) {
      const at = Date.now()
      // First, as only the last write is heard of again, and one that fails must not keep anybody in the guide.
      if (!stored?.has(welcomedAtKey)) mutate({ key: welcomedAtKey, value: JSON.stringify(at) })
      write({ ...begun(), start: { outcome, at } })
    },
  }
}
