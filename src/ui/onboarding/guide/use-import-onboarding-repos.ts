import { useEffect, useEffectEvent } from 'react'
import { welcomedAtKey } from '#common/settings/welcome-state.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useOnboardingSettings, useSetOnboardingSetting } from '#ui/shell/onboarding/onboarding-settings.ts'
import { useGuidedOnboarding } from './guided-onboarding.ts'

/** A newcomer whom nobody guides finds the repositories here that they work on, once the page stands. */
export function useImportOnboardingRepos(): void {
  const { app } = useBackendClient()
  const { data: stored } = useOnboardingSettings()
  const { mutate } = useSetOnboardingSetting()
  const isDue = useGuidedOnboarding()?.verdict === 'ineligible' && stored?.has(welcomedAtKey) === false
  const add = useEffectEvent(async () => {
    await app.importOnboardingRepos()
    mutate({ key: welcomedAtKey, value: JSON.stringify(Date.now()) })
  })
  useEffect(() => {
    if (!isDue) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => logFailure('adding the repositories of a newcomer', add()))
    })
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [isDue])
}
