import { guidedOnboardingKey } from '#common/onboarding/guided-onboarding.ts'
import { profileSeedFileName, type ProfileSeed } from '#common/settings/profile-seed.ts'
import { welcomedAtKey } from '#common/settings/welcome-state.ts'
import { writeFiles } from './folders.ts'

/** Their person knows Orvane. */
export const welcomedSettings = {
  [guidedOnboardingKey]: JSON.stringify({ enteredAt: 1, start: { outcome: 'completed', at: 1 } }),
  [welcomedAtKey]: '1',
}

/** Before the first start with that data folder: its person is not led through the set-up. */
export function welcomeProfile(dataDir: string): void {
  const seed: ProfileSeed = { version: 1, settings: welcomedSettings, repos: [] }
  writeFiles(dataDir, { [profileSeedFileName]: JSON.stringify(seed) })
}
