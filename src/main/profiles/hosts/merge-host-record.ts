import type { ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import { isNameTaken } from '../profile-names.ts'
import type { ProfilesState, ServerProfileRecord } from '../state/profiles-state.ts'

/** What a machine tells of a profile, which may have been renamed there. */
export interface SeenProfile {
  localId: string
  record: ServerProfileRecord | null
}

/** The profile as it has to be stored now; null when nothing changes. `nameKept`: another one here has the new name. */
export function mergeHostProfileRecord(
  state: ProfilesState,
  seen: SeenProfile | null,
  defaultName: string,
): { entry: ProfileRecord | null; nameKept: boolean } {
  const entry = state.profiles.find(({ id }) => id === seen?.localId)
  const record = seen?.record
  if (!entry || !record || record.updatedAt <= (entry.updatedAt ?? entry.createdAt)) {
    return { entry: null, nameKept: false }
  }
  const { color, updatedAt } = record
  const name = record.name.trim()
  if (isNameTaken(state, name, entry.id, defaultName)) {
    return { entry: color === entry.color ? null : { ...entry, color }, nameKept: true }
  }
  return { entry: { ...entry, name, color, updatedAt }, nameKept: false }
}
