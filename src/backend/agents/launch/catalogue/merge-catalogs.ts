/*
 * Builds an agent's capability record from a probe or from what a session reports, while keeping
 * what is known of other accounts. Among the catalogues, both ways touch only the one of the
 * account that was read, and they reuse its earlier option lists only if program and login are the
 * same as then. Combined lists are aligned with the current model option before they go into the
 * result. The functions return new records and leave storing them to the caller.
 */
import { isDeepStrictEqual } from 'node:util'
import { catalogKeyOf, defaultModelKey, type ModelCatalog } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { CapabilitiesSnapshot } from '#backend/agents/sessions/chat/agent/capabilities-snapshot.ts'
import type { AccountModelCatalog, AdapterCapabilities } from '#backend/storage/tables/adapter-capabilities.ts'
import { findModelOption, offers, valuesOf, withValue } from '#common/agents/selection/config-options.ts'
import type { Circumstances } from './validity.ts'

/** Merges what probes and sessions saw into an agent's stored record. */

type OptionLists = ModelCatalog['configOptionsByModel']

/**
 * Under which account, program and login something was seen.
 */
export interface Reading extends Pick<Circumstances, 'stamp' | 'identityHash'> {
  account: string | null
}

export const emptyRecord = (adapterId: string, at: string): AdapterCapabilities => ({
  adapterId,
  availableModes: [],
  currentModeId: null,
  configOptionsByModel: { [defaultModelKey]: [] },
  defaultModelId: null,
  lastUpdatedAt: at,
  source: 'probe',
  uniformModelOptions: false,
  accountCatalogs: {},
})

/** Makes a record of one look at an agent. `otherModels` are the options of models that the agent was switched to. */
export function recordOfSnapshot(
  adapterId: string,
  snapshot: CapabilitiesSnapshot,
  at: string,
  otherModels: OptionLists = {},
): AdapterCapabilities {
  // The model that is current in the snapshot is recorded as the default, so the snapshot has to
  // come from before any switch of models. Where `otherModels` has a list for the same model, the
  // snapshot's wins.
  const { availableModes, currentModeId = null, configOptions, currentModelId, uniformModelOptions } = snapshot
  return {
    ...emptyRecord(adapterId, at),
    availableModes,
    currentModeId,
    configOptionsByModel: { ...otherModels, ...listsOfSnapshot(snapshot), [defaultModelKey]: configOptions },
    defaultModelId: currentModelId ?? null,
    uniformModelOptions,
    advertisesFork: snapshot.advertisesFork,
    advertisesSteering: snapshot.advertisesSteering,
  }
}

/**
 * With models `a` and `b` and `a` current, a uniform agent gets the same list under both, while
 * another agent gets one under `a` only, because its options for `b` are unknown.
 */
function listsOfSnapshot({ configOptions, currentModelId, uniformModelOptions }: CapabilitiesSnapshot): OptionLists {
  const models = uniformModelOptions ? valuesOf(findModelOption(configOptions)).map(({ value }) => value) : []
  return Object.fromEntries([...models, ...(currentModelId ? [currentModelId] : [])].map((id) => [id, configOptions]))
}

/**
 * Makes the options of all models alike: only models that are offered have a list, and in each list stands the whole
 * model option, set to that model.
 */
function alignLists(lists: OptionLists, modelOption: SessionConfigOption, defaultModelId: string | null): OptionLists {
  // The default key takes the list of the default model if there is one, else its own earlier
  // list, else a list with nothing but the model option.
  const defaultList = (defaultModelId === null ? undefined : lists[defaultModelId]) ?? lists[defaultModelKey]
  return Object.fromEntries(
    Object.entries({ ...lists, [defaultModelKey]: defaultList ?? [modelOption] })
      .filter(([key]) => key === defaultModelKey || offers(modelOption, key))
      .map(([key, options]) => {
        // With `a` and `b` offered and `a` the default, a list for `c` has been filtered out by
        // now, the one for `b` gets the model option set to `b`, and the default key's gets it set
        // to `a`.
        const own = withValue(modelOption, key === defaultModelKey ? (defaultModelId ?? modelOption.currentValue) : key)
        // Found by identity, so just this one option is exchanged. A list without a model option
        // stays without one.
        const stale = findModelOption(options)
        return [key, options.map((option) => (option === stale ? own : option))]
      }),
  )
}

const originOf = ({ stamp, identityHash }: Reading) => ({
  binaryPath: stamp.path,
  binaryIdentity: stamp.identity || null,
  identityHash,
})

/**
 * Without a catalogue, the three values are undefined. Strict comparison tells that from the null
 * that a reading may hold, so a missing catalogue never counts as read alike.
 */
function wasReadAlike(catalog: AccountModelCatalog | undefined, reading: Reading): catalog is AccountModelCatalog {
  const { binaryPath, binaryIdentity, identityHash } = catalog ?? {}
  return isDeepStrictEqual({ binaryPath, binaryIdentity, identityHash }, originOf(reading))
}

export function mergeProbe(
  stored: AdapterCapabilities | undefined,
  probed: AdapterCapabilities,
  reading: Reading,
): AdapterCapabilities {
  const key = catalogKeyOf(reading.account)
  const { [key]: earlier, ...others } = stored?.accountCatalogs ?? {}
  const { availableModes, currentModeId, defaultModelId, configOptionsByModel: lists, lastUpdatedAt } = probed
  const modelOption = findModelOption(lists[defaultModelKey] ?? [])
  // Without a model option there is no catalogue to build, so the account's earlier one goes and
  // the other accounts keep theirs.
  if (!modelOption) return { ...probed, accountCatalogs: others }

  // Lists that were just probed win over kept ones for the same model.
  const over = (kept: OptionLists | undefined) => alignLists({ ...kept, ...lists }, modelOption, defaultModelId)
  const catalog: AccountModelCatalog = {
    modelOption,
    configOptionsByModel: over(wasReadAlike(earlier, reading) ? earlier.configOptionsByModel : {}),
    defaultModelId,
    availableModes,
    currentModeId,
    source: 'probe',
    lastUpdatedAt,
    ...originOf(reading),
  }
  // The top level keeps lists from the stored record whatever account they came from; aligning
  // removes those of models that are no longer offered.
  return {
    ...probed,
    configOptionsByModel: over(stored?.configOptionsByModel),
    accountCatalogs: { ...others, [key]: catalog },
  }
}

/** Adds what a session tells to the record; undefined when it tells nothing new. */
export function foldSessionCapabilities(
  adapterId: string,
  stored: AdapterCapabilities | undefined,
  snapshot: CapabilitiesSnapshot,
  reading: Reading,
  at: string,
): AdapterCapabilities | undefined {
  const running = findModelOption(snapshot.configOptions)
  if (!running) return undefined
  const key = catalogKeyOf(reading.account)
  const earlier = stored?.accountCatalogs[key]
  const earlierDefault = offers(running, earlier?.defaultModelId) ? earlier!.defaultModelId : null
  // A default named by the agent comes first, then the earlier one if it is still offered. With
  // neither, and `a` and `b` offered, a session on `b` stores a model option set to `a`, while the
  // default stays null.
  const defaultModelId = snapshot.agentDefaultModelId ?? earlierDefault
  // Without a default model, two sessions on different models would each call their own the default in turn.
  const modelOption = withValue(running, defaultModelId ?? valuesOf(running)[0]?.value ?? running.currentValue)
  const isKept = wasReadAlike(earlier, reading)
  // Later entries win. The session's options fill the default key only if no kept catalogue has a
  // list there, and the session's lists for its models replace kept ones.
  const lists = {
    [defaultModelKey]: snapshot.configOptions,
    ...(isKept && earlier.configOptionsByModel),
    ...listsOfSnapshot(snapshot),
  }
  const offered = {
    availableModes: snapshot.availableModes,
    currentModeId: snapshot.currentModeId ?? null,
    configOptionsByModel: alignLists(lists, modelOption, defaultModelId),
    defaultModelId,
  }
  const modelsOf = (option: SessionConfigOption) => valuesOf(option).map(({ value }) => value)
  const hasSameModels = isKept && isDeepStrictEqual(modelsOf(earlier.modelOption), modelsOf(modelOption))
  // A probe's catalogue stays marked as such while the session offers the same models in the same
  // order. After a probe found `a` and `b`, a session with `a` and `c` turns the source to
  // `session`.
  const source = hasSameModels && earlier.source === 'probe' ? 'probe' : 'session'
  const catalog = { ...offered, modelOption, source, lastUpdatedAt: at, ...originOf(reading) } as const
  const { uniformModelOptions, advertisesFork, advertisesSteering } = snapshot
  // A session under a named account leaves the modes, lists and default at the top level alone.
  // The program's own login, or the first record of all, sets them.
  const folded: AdapterCapabilities = {
    ...(stored && reading.account !== null ? stored : { ...offered, adapterId, source }),
    lastUpdatedAt: at,
    uniformModelOptions,
    advertisesFork,
    advertisesSteering,
    accountCatalogs: { ...stored?.accountCatalogs, [key]: catalog },
  }
  // Only this account's catalogue is compared, without its time, so seeing the same again gives
  // undefined. Without a stored record, `before` is undefined and the new record is returned.
  const [before, after] = [stored, folded].map(
    (record) => record && projectCapabilityRecord(record).accountCatalogs[key],
  )
  return isDeepStrictEqual(before, after) ? undefined : folded
}

/** A record as it would be read back from the database, without its times. */
export function projectCapabilityRecord(record: AdapterCapabilities) {
  const { advertisesFork = null, advertisesSteering = null, accountCatalogs, lastUpdatedAt: _, ...rest } = record
  const catalogs = Object.entries(accountCatalogs).map(([key, { lastUpdatedAt: _at, ...catalog }]) => [key, catalog])
  const projected = { ...rest, advertisesFork, advertisesSteering, accountCatalogs: Object.fromEntries(catalogs) }
  // The round trip drops keys whose value is undefined, which a strict comparison would otherwise
  // tell apart from missing ones.
  return JSON.parse(JSON.stringify(projected)) as { accountCatalogs: Record<string, unknown> }
}
