/*
 * Reads and saves what each provider hides, held under one key of the user data document. `read`
 * also hands out the credential that a later `save` passes back with its update. `save` gives
 * `update` a function that starts from the document it receives, compares the stored scope with
 * `base`, and returns undefined when nothing is to be written. Installations that must stay on
 * this device are taken out of the caller's scope, while those already stored are carried over.
 */
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import { providerIds, type ProviderId } from '#common/providers/provider-ids.ts'
import type { HiddenScopes } from '#common/providers/visibility/visibility-matcher.ts'
import {
  isEmptyVisibilityScope,
  normalizeVisibilityScope,
  parseVisibilityScope,
  visibilityScopesEqual,
  type VisibilityScope,
} from '#common/providers/visibility/visibility-scope.ts'

/** The person's user data document, as this service sees it. */
export interface UserDocument<Credential> {
  read(): Promise<{ document: JsonRecord; credential: Credential }>
  update(
    change: (document: JsonRecord) => JsonRecord | undefined,
    options: { credential: Credential },
  ): Promise<JsonRecord>
}

/**
 * Finds the installations whose addresses must not leave this device. Those in `outgoing` no longer have such a
 * connection.
 */
export type DeviceOnlyInstallations = (providerId: ProviderId) => Promise<{ current: string[]; outgoing: string[] }>

const visibilityKey = 'providerVisibility'

/**
 * The keys of this object also tell `save` which stored fields it owns. `installations` isn't
 * among them, so `save` names it separately.
 */
export const emptyScope: VisibilityScope = { orgs: [], repos: [], projects: [] }

function parseVisibility(document: JsonRecord): HiddenScopes {
  const stored = recordOf(document[visibilityKey]) ?? {}
  const scopes = providerIds.map(
    (id) => [id, normalizeVisibilityScope(parseVisibilityScope(stored[id]) ?? emptyScope, id)] as const,
  )
  // A provider that hides nothing gets no entry, so a lookup can give undefined, which `save`
  // replaces with `emptyScope`.
  return Object.fromEntries(scopes.filter(([, scope]) => !isEmptyVisibilityScope(scope)))
}

const pickInstallations = ({ installations = {} }: VisibilityScope, keeps: (key: string) => boolean) =>
  Object.fromEntries(Object.entries(installations).filter(([key]) => keeps(key)))

/** Stores the hidden scopes of all providers under one key of the user data document. */
export function createProviderVisibilityStore<Credential>(
  userData: UserDocument<Credential>,
  deviceOnlyInstallations: DeviceOnlyInstallations,
) {
  return {
    async read() {
      const { document, credential } = await userData.read()
      return { visibility: parseVisibility(document), credential }
    },

    /** Stores a scope. Writes nothing when the stored one is no longer `base`. */
    async save(
      providerId: ProviderId,
      hidden: VisibilityScope,
      base: VisibilityScope,
      credential: Credential,
      { dropDeviceOnly = false } = {},
    ) {
      const { current, outgoing } = await deviceOnlyInstallations(providerId)
      const deviceOnly = [...current, ...outgoing]
      function sharedPart(given: VisibilityScope) {
        const scope = normalizeVisibilityScope(given, providerId)
        return { ...scope, installations: pickInstallations(scope, (key) => !deviceOnly.includes(key)) }
      }
      let conflict = false

      function change(document: JsonRecord) {
        const stored = parseVisibility(document)[providerId] ?? emptyScope
        // With `current` holding a and `outgoing` holding b, stored entries for both are kept;
        // with `dropDeviceOnly` only a is. Entries for a or b in `hidden` never count, since
        // `sharedPart` removes them.
        const kept = pickInstallations(stored, (key) => (dropDeviceOnly ? current : deviceOnly).includes(key))
        const wanted = sharedPart(hidden)
        const scope = normalizeVisibilityScope({ ...wanted, installations: { ...wanted.installations, ...kept } })
        // This comes before the conflict check, so a save whose result is already stored is no
        // conflict. Without the key the write goes on even for an empty scope, which leaves an
        // empty record under the key.
        if (visibilityKey in document && visibilityScopesEqual(stored, scope)) return undefined
        // Device-only installations are left out on both sides, so a difference in them alone
        // doesn't block the save.
        conflict = !visibilityScopesEqual(sharedPart(stored), sharedPart(base))
        if (conflict) return undefined

        const { [providerId]: before, ...others } = recordOf(document[visibilityKey]) ?? {}
        // Fields of the stored entry that this code doesn't know are written back unchanged. They
        // also keep the entry alive when the scope itself is empty.
        const foreign = Object.entries(recordOf(before) ?? {}).filter(
          ([name]) => name !== 'installations' && !(name in emptyScope),
        )
        const isEmpty = isEmptyVisibilityScope(scope) && foreign.length === 0
        const entry = !isEmpty && { [providerId]: { ...Object.fromEntries(foreign), ...scope } }
        return { ...document, [visibilityKey]: { ...others, ...entry } }
      }

      // `change` sets `conflict` while the update runs, so the flag may be read only after this
      // await.
      const visibility = parseVisibility(await userData.update(change, { credential }))
      return { visibility, conflict }
    },
  }
}
