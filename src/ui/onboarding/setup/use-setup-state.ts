/*
 * Reads and writes the remembered setup state, kept as JSON texts under three keys of the
 * onboarding settings. A render parses the stored texts afresh, and the writers replace the value
 * of one key through a shared mutation.
 */
import { parseJson, textsOf } from '#common/json/read.ts'
import { completedSetupStepsKey, setupCompletedAtKey, toolbarSetupHiddenKey } from '#common/settings/welcome-state.ts'
import { useOnboardingSettings, useSetOnboardingSetting } from '#ui/shell/onboarding/onboarding-settings.ts'

/** What is remembered of the setup that a new profile still needs. */
export function useSetupState() {
  const { data: stored, isFetched } = useOnboardingSettings()
  const { mutate } = useSetOnboardingSetting()
  const read = (key: string) => parseJson(stored?.get(key) ?? '')
  const write = (key: string, value: unknown) => mutate({ key, value: JSON.stringify(value) })
  const completedSteps = new Set(textsOf(read(completedSetupStepsKey)))
  const completedAt = read(setupCompletedAtKey)
  return {
    isFetched,
    setupCompletedAt: typeof completedAt === 'number' ? completedAt : null,
    completedSteps,
    // The steps are stored as one value, so the whole list is written: with `a` stored, completing
    // `b` writes `["a","b"]`. A repeated step is folded by the `Set` on the next read.
    completeSteps: (steps: readonly string[]) => write(completedSetupStepsKey, [...completedSteps, ...steps]),
    completeSetup: () => write(setupCompletedAtKey, Date.now()),
    /** The person wants no more reminders in the top bar. */
    isHidden: read(toolbarSetupHiddenKey) === true,
    hide: (hidden: boolean) => write(toolbarSetupHiddenKey, hidden),
  }
}
