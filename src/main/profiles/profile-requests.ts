/*
 * Turns the untyped values that pages send into typed arguments, or throws an error that says
 * which part was wrong. The small checks for ids, names and colours are shared by the parsers of
 * whole objects. Those build their results field by field, so unknown fields of a request go no
 * further.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { isProfileId } from '#common/settings/profile-id.ts'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import type { NewProfile, ProfileLook, TakenSignIn } from '#contract/desktop-channels/profiles.ts'
import { isProfileColor } from './state/profiles-state.ts'
import { parseProfileName } from './profile-names.ts'

/** What pages send of profiles, checked before anything is done with it. */

export function requireProfileId(value: unknown): string {
  // Checks the form only, not whether such a profile exists. Ids become folder names, so something
  // like '../../data' has to stop here.
  if (!isProfileId(value)) throw new Error('Invalid profile id')
  return value
}

/** Null, or nothing, is the default profile. */
export const optionalProfileId = (value: unknown): string | null => (value == null ? null : requireProfileId(value))

function requireName(value: unknown): string {
  const name = parseProfileName(value)
  if (name === undefined) throw new Error('Invalid profile name')
  return name
}

function requireColor(value: unknown): string | null {
  // Null means no colour and passes, but undefined doesn't; `parseNewProfile` therefore defaults a
  // missing colour to null.
  if (value !== null && !isProfileColor(value)) throw new Error('Invalid profile colour')
  return value
}

export function parseNewProfile(value: unknown): NewProfile {
  const { name, color = null, from } = recordOf(value) ?? {}
  const { kind, profileId } = recordOf(from) ?? {}
  // Checked first, so a request with a wrong kind and a wrong name is told about the kind.
  if (kind !== 'copy' && kind !== 'empty') throw new Error('Invalid new profile')
  return {
    name: requireName(name),
    color: requireColor(color),
    from: kind === 'copy' ? { kind, profileId: optionalProfileId(profileId) } : { kind },
  }
}

/** A colour of null takes the colour away; any other null leaves what is stored. */
export function parseProfilePatch(value: unknown): Partial<ProfileLook> {
  const patch = recordOf(value)
  const { name, color, tint } = patch ?? {}
  // An empty object passes and changes nothing. A tint of 'yes' is refused, one of null is
  // ignored.
  if (!patch || (tint != null && typeof tint !== 'boolean')) throw new Error('Invalid profile change')
  return {
    ...(name != null && { name: requireName(name) }),
    ...(color !== undefined && { color: requireColor(color) }),
    ...(tint != null && { tint }),
  }
}

export function parseAnchor(value: unknown): OrderAnchor {
  const { before, after } = recordOf(value) ?? {}
  // Exactly one of the two must be given: `{}` and an object with both are refused alike. Null
  // counts as given and then fails as an id.
  if ((before === undefined) === (after === undefined)) throw new Error('Invalid profile position')
  return after === undefined ? { before: requireProfileId(before) } : { after: requireProfileId(after) }
}

export function parseTakenSignIn(options: unknown): TakenSignIn | undefined {
  const signIn = recordOf(recordOf(options)?.signIn)
  // No sign-in is a valid request, but one without an account id is an error.
  if (!signIn) return undefined
  const accountId = textOf(signIn.accountId)
  if (accountId === undefined) throw new Error('Invalid account id')
  return { accountId, profileId: optionalProfileId(signIn.profileId) }
}

/** The id of a machine, or of what is to be done on one. */
export function requireHostId(value: unknown): string {
  // Any text will do; no particular form is required.
  const id = textOf(value)
  if (id === undefined) throw new Error('Invalid machine id')
  return id
}
