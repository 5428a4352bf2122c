import { guidedOnboardingKey } from '#common/onboarding/guided-onboarding.ts'
import { profileSeedFileName, type ProfileSeed } from '#common/settings/profile-seed.ts'
import { seenGuidesKey, welcomedAtKey } from '#common/settings/welcome-state.ts'
import { callouts } from '#ui/onboarding/callouts/catalogue.ts'
import { writeFiles } from './folders.ts'

const seen = { status: 'seen', at: 1, appVersion: '', revision: 1, count: 1 }

/** The settings of a person who knows Orvane. */
export const welcomedSettings = {
  [guidedOnboardingKey]: JSON.stringify({ enteredAt: 1, start: { outcome: 'completed', at: 1 } }),
  [welcomedAtKey]: '1',
  // No hint stands before what a test presses.
  [seenGuidesKey]: JSON.stringify(Object.fromEntries(callouts.map(({ id }) => [id, seen]))),
}

/** Before the first start with that data folder: its person is not led through the set-up. */
export function welcomeProfile(dataDir: string): void {
  const seed: ProfileSeed = { version: 1, settings: welcomedSettings, repos: [] }
  writeFiles(dataDir, { [profileSeedFileName]: JSON.stringify(seed) })
}
