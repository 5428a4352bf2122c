import type { ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import type { Translator } from '#contract/messages/translator.ts'

export interface ListedProfile {
  /** Null for the default one. */
  id: string | null
  name: string
  color: string | null
  initial: string
  running: boolean
  /** The profile is that of this window. */
  isCurrent: boolean
  lastUsedAt?: number
}

export const initialOf = (name: string) => Array.from(name.trim())[0]?.toLocaleUpperCase() ?? '?'

/** The default profile, then the others in the person's order. */
export function listProfiles(
  { current, defaultProfile, entries, running }: ProfilesSnapshot,
  t: Translator,
): ListedProfile[] {
  const defaultName = defaultProfile.name ?? t('profiles.defaultName')
  return [
    {
      id: null,
      name: defaultName,
      color: defaultProfile.color,
      initial: initialOf(defaultName),
      // It stays for the others.
      running: true,
      isCurrent: current === null || !entries.some(({ id }) => id === current),
    },
    ...entries.map(({ id, name, color, lastUsedAt }) => ({
      id,
      name,
      color,
      initial: initialOf(name),
      running: running.includes(id),
      isCurrent: id === current,
      lastUsedAt,
    })),
  ]
}
