/*
 * Turns a snapshot of profiles into plain rows for a menu, a switcher and a search. The default
 * profile has no record among the entries, so its row is built from the snapshot's colour and a
 * label that the caller passes. Profiles of other machines are flattened to one row per machine
 * and profile, and the switcher and the search both start from those rows. Nothing is stored; a
 * result is computed anew from its arguments.
 */
import type { OfferableHostProfile, ProfileRecord, ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'

interface ProfileLook {
  /** Null for the default profile. */
  id: string | null
  name: string
  color: string | null
  initial: string
}

export interface ProfileMenuEntry extends ProfileLook {
  /**
   * `current` wins over `open` for a profile that is also running. Null stands for neither.
   */
  status: 'current' | 'open' | null
  paused: boolean
  /**
   * Null for the default profile, which has no record to hand on.
   */
  entry: ProfileRecord | null
}

type Profiles = Pick<ProfilesSnapshot, 'current' | 'defaultProfile' | 'entries' | 'running'> & {
  /** Profiles whose work rests. */
  paused?: readonly string[]
}

/**
 * The `u` flag makes `\S` take a whole code point, so an emoji isn't cut in half. ` shop` gives
 * `S`, and a blank name gives an empty string.
 */
export const initialOf = (name: string): string => /^\S/u.exec(name.trim())?.[0].toLocaleUpperCase() ?? ''

const lookOf = ({ id, name, color }: ProfileRecord): ProfileLook => ({ id, name, color, initial: initialOf(name) })
const defaultLook = ({ defaultProfile }: Profiles, label: string): ProfileLook => ({
  id: null,
  name: label,
  color: defaultProfile.color,
  initial: initialOf(label),
})

/** @uncalled */
export function profileMenuEntries(profiles: Profiles, defaultLabel: string): ProfileMenuEntry[] {
  const { current, entries, paused = [], running } = profiles
  return [
    { ...defaultLook(profiles, defaultLabel), status: current === null ? 'current' : null, paused: false, entry: null },
    ...entries.map((entry): ProfileMenuEntry => ({
      ...lookOf(entry),
      status: entry.id === current ? 'current' : running.includes(entry.id) ? 'open' : null,
      paused: paused.includes(entry.id),
      entry,
    })),
  ]
}

export interface HostProfileRow {
  hostId: string
  serverId: string
  machine: string
  /**
   * May be null; the initial then comes from the machine, so a nameless profile on `tower` gets
   * `T`.
   */
  name: string | null
  initial: string
  color: string | null
  lastConnectedAt: number | null
  seenAt: number
}

export interface ProfileSwitcherModel {
  current: ProfileLook
  others: (ProfileLook & { running: boolean; paused: boolean })[]
  hosts: readonly HostProfileRow[]
}

type HostProfiles = Pick<ProfilesSnapshot, 'hostProfiles'>

/** Nothing in a window whose application reaches no other machine. */
export const hostProfileRows = ({ hostProfiles }: HostProfiles, remoteApplies: boolean): HostProfileRow[] =>
  remoteApplies
    ? hostProfiles.flatMap(({ id, machine, seenAt, profiles }) =>
        profiles.map(({ id: serverId, name, color, lastConnectedAt }: OfferableHostProfile) => ({
          hostId: id,
          serverId,
          machine,
          name,
          initial: initialOf(name ?? machine),
          color,
          lastConnectedAt,
          seenAt,
        })),
      )
    : []

/** @uncalled */
export function profileSwitcherModel(
  profiles: Profiles & HostProfiles,
  defaultLabel: string,
  remoteApplies: boolean,
): ProfileSwitcherModel {
  const { current: currentId, entries, paused = [], running } = profiles
  const standard = defaultLook(profiles, defaultLabel)
  // Undefined when `currentId` is null or no entry has it; the default profile is then shown as
  // the current one and no entry is left out of `others`.
  const current = entries.find(({ id }) => id === currentId)
  const others = entries
    .filter((entry) => entry !== current)
    .map((entry) => ({ ...lookOf(entry), running: running.includes(entry.id), paused: paused.includes(entry.id) }))
  return {
    current: current ? lookOf(current) : standard,
    others: current ? [{ ...standard, running: true, paused: false }, ...others] : others,
    hosts: hostProfileRows(profiles, remoteApplies),
  }
}

/** The profiles of other machines that a query names; all of them as `others` when it names none. @uncalled */
export function hostProfileMatches(
  profiles: HostProfiles,
  query: string,
  remoteApplies: boolean,
): { matches: HostProfileRow[]; others: HostProfileRow[] } {
  const rows = hostProfileRows(profiles, remoteApplies)
  const wanted = query.trim().toLocaleLowerCase()
  // The test for an empty query is needed because every string includes the empty one, so a blank
  // query would match each named row. A row without a name never matches.
  const matches = rows.filter(({ name }) => wanted !== '' && name?.trim().toLocaleLowerCase().includes(wanted))
  // At most one list is filled. With the rows `Shop` and a nameless one, `sho` gives one match and
  // no others, while `x` gives no match and both as others.
  return matches.length > 0 ? { matches, others: [] } : { matches, others: rows }
}
