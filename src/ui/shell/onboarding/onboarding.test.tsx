/*
 * Runs both onboarding hooks in a real browser window, against a host whose answer the test holds
 * back. The buttons track a step, store a setting and make the decision. The order of the clicks
 * is what counts: both steps are tracked before the decision, one on each side of the change to
 * the cache.
 */
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useGuidedOnboardingTrack } from '../uncalled/guided-onboarding-track.ts'
import { useOnboardingSettings, useSetOnboardingSetting } from './onboarding-settings.ts'

test('events wait for the decision and go out with its mode; a setting that the host refuses is taken back', async () => {
  // Left pending, so that the test chooses when the host refuses.
  const write = Promise.withResolvers<void>()
  const track = vi.fn<(event: string, data?: unknown) => Promise<void>>(async () => {})
  function Onboarding() {
    const [guided, setGuided] = useState({ decided: false, mode: 'off' })
    const trackStep = useGuidedOnboardingTrack(guided)
    // Undefined until the settings are read, so a click on "Step false" also waits for that read.
    const isWelcomed = useOnboardingSettings().data?.has('onboarding.welcomedAt')
    const { mutate } = useSetOnboardingSetting()
    return (
      <>
        <button onClick={() => trackStep('step', { isWelcomed })}>Step {String(isWelcomed)}</button>
        <button onClick={() => mutate({ key: 'onboarding.welcomedAt', value: '1' })}>Welcome</button>
        <button onClick={() => setGuided({ decided: true, mode: 'guided' })}>Decide</button>
      </>
    )
  }
  await openTestWindow({
    pages: { dashboard: Onboarding },
    client: { app: { track } },
    native: { onboarding: { getSettings: async () => [], setSetting: () => write.promise } },
  })
  // "Step true" can only appear through the change made in advance, since the write is still
  // pending here.
  for (const name of ['Step false', 'Welcome', 'Step true']) await page.getByText(name).click()
  write.reject(new Error('Unsupported host onboarding setting'))
  await expect.element(page.getByText('Step false')).toBeVisible()
  expect(track).not.toHaveBeenCalled()
  await page.getByText('Decide').click()
  // Each event keeps the isWelcomed of its own click, although the setting has been taken back
  // since.
  expect(track.mock.calls.map(([, data]) => data)).toEqual([
    { action: 'step', isFirstRun: true, orv: 'guided', isWelcomed: false },
    { action: 'step', isFirstRun: false, orv: 'guided', isWelcomed: true },
  ])
})
