/*
 * Passes onboarding events to the back end through a queue. One tracker is kept in state across
 * renders, a layout effect hands it the latest facts, and the returned `track` adds to its queue.
 * Becoming decided, hiding the page and unmounting each empty that queue.
 */
import { useEffect, useLayoutEffect, useState } from 'react'
import { welcomedAtKey } from '#common/settings/welcome-state.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useOnboardingSettings } from '../onboarding/onboarding-settings.ts'

interface GuidedOnboarding {
  decided: boolean
  mode: string
}

type Properties = Record<string, unknown>

function createTracker(app: BackendClient['app']) {
  const queue: { action: string; props: Properties; isFirstRun: boolean }[] = []
  let facts = { decided: false, mode: '', isFirstRun: true }
  let wasHidden = false

  function flush() {
    // `splice(0)` empties the queue first, so no event is sent twice. The mode is read here, at
    // sending, but `isFirstRun` was fixed when the event happened.
    for (const { action, props, isFirstRun } of queue.splice(0)) {
      logFailure(
        'tracking onboarding',
        app.track('onboardingStepTaken', { action, isFirstRun, orv: facts.mode, ...props }),
      )
    }
  }
  return {
    flush,
    update(next: typeof facts) {
      facts = next
      if (facts.decided) flush()
    },
    hide: () => {
      wasHidden = true
      flush()
    },
    track: (action: string, props: Properties = {}) => {
      queue.push({ action, props, isFirstRun: facts.isFirstRun })
      // After the page was hidden once, events no longer wait for a decision.
      if (facts.decided || wasHidden) flush()
    },
  }
}

/** Holds events back until it is known whether this person is guided, or until the page goes. */
export function useGuidedOnboardingTrack({ decided, mode }: GuidedOnboarding) {
  const { app } = useBackendClient()
  // Counts as a first run until the settings have loaded.
  const isFirstRun = useOnboardingSettings().data?.has(welcomedAtKey) !== true
  const [tracker] = useState(() => createTracker(app))
  useLayoutEffect(() => tracker.update({ decided, mode, isFirstRun }), [tracker, decided, mode, isFirstRun])
  useEffect(() => {
    addEventListener('pagehide', tracker.hide)
    return () => {
      removeEventListener('pagehide', tracker.hide)
      tracker.flush()
    }
  }, [tracker])
  return tracker.track
}
