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

/** What the menu of the window's profile offers. Another machine without a profile to open is left out. */
export function buildProfileMenuModel(state: ProfilesSnapshot, t: Translator) {
  const profiles = listProfiles(state, t)
  const current = profiles.find(({ isCurrent }) => isCurrent) ?? profiles[0]!
  return {
    current,
    others: profiles.filter((profile) => profile !== current),
    hosts: state.hostProfiles
      .filter((host) => host.profiles.length > 0)
      .map(({ id, machine, profiles: there }) => ({
        id,
        machine,
        rows: there.map((profile) => {
          const name = profile.name ?? t('remote.profiles.unnamed')
          return { id: profile.id, name, color: profile.color, initial: initialOf(name) }
        }),
      })),
  }
}

export type ProfileMenuModel = ReturnType<typeof buildProfileMenuModel>
