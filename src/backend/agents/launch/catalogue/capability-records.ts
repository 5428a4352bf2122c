/*
 * Keeps one stored capability record per agent in memory in front of the database, and derives two
 * things from it: the view of a single account, and the record that pages receive. Both go through
 * one memo, which first leaves out catalogues that can't be used now. The plain record is then
 * overlaid with a catalogue if one applies, enriched by the adapter and labelled. A save writes to
 * the database, puts a new record object in memory and announces a wire record built from it.
 */
import { randomUUID } from 'node:crypto'
import {
  catalogKeyOf,
  type CapabilityView,
  type CapabilityWireRecord,
  type WireModelCatalog,
} from '#common/agents/capabilities.ts'
import { chooseFallbackKey, noCatalog, overlayCatalog } from '#common/agents/catalog-for-account.ts'
import type { AgentAdapter, AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { AccountModelCatalog, AdapterCapabilities } from '#backend/storage/tables/adapter-capabilities.ts'
import { describeModeCap } from '../caps/org-policy.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { labelOptions } from '#common/agents/selection/config-options.ts'
import type { LaunchCatalogs } from './launch-catalogs.ts'
import type { Validity } from './validity.ts'

export interface AccountView {
  view: CapabilityView
  /** The view has the launch catalogue of an account in it. */
  enriched: boolean
  /** The catalogue isn't the account's own, or the account has none and may borrow none. */
  isFallback: boolean
  account: string | null
}

/** The stored record of each agent, and how accounts and pages see it. */
export interface CapabilityRecords {
  stored(adapterId: AgentAdapterId): AdapterCapabilities | undefined
  /** Stores a record and announces the change. */
  save(adapter: AgentAdapter, record: AdapterCapabilities): void
  announce(adapter: AgentAdapter): void
  /**
   * Undefined while the agent has no stored record.
   */
  accountView(scope: AgentScope): AccountView | undefined
  /**
   * Null while the agent has no stored record. Each record handed out takes a new order number,
   * even if its view is unchanged.
   */
  wireRecord(adapter: AgentAdapter): CapabilityWireRecord | null
}

export const keepsAccountCatalogs = (adapter: AgentAdapter) =>
  adapter.supportsMultiAccount === true || adapter.requiresOwnCatalog === true

type Catalogs = Record<string, AccountModelCatalog>
type WireView = Omit<CapabilityWireRecord, 'observation'>

export function createCapabilityRecords(
  { db, events, logger, accounts, activePolicy }: CatalogueGround,
  validity: Validity,
  launchCatalogs: LaunchCatalogs,
): CapabilityRecords {
  // An undefined value means that the database was asked and had nothing, so `has` decides whether
  // to read, not the value.
  const records = new Map<AgentAdapterId, AdapterCapabilities | undefined>()
  // Views hang on the record object itself. A save puts another object in `records`, so the old
  // views fall away without being cleared. A record must therefore be replaced and not changed in
  // place.
  const memos = new WeakMap<
    AdapterCapabilities,
    Map<string, { adapter: AgentAdapter; revision: string; view: object }>
  >()
  // Goes out with each wire record beside a counter that starts at 1. Order numbers can be
  // compared only within one lifetime, as another instance counts from 1 again.
  const lifetime = randomUUID()
  let order = 0

  function stored(adapterId: AgentAdapterId) {
    if (!records.has(adapterId)) records.set(adapterId, db.getAdapterCapabilities(adapterId))
    return records.get(adapterId)
  }

  const scopeOfKey = (adapter: AgentAdapter, key: string): AgentScope => ({ adapter, account: key || null })
  const defaultKeyOf = ({ id }: AgentAdapter) => catalogKeyOf(accounts.effectiveAccount(id, null))
  const filterCatalogs = (catalogs: Catalogs, keeps: (key: string, catalog: AccountModelCatalog) => boolean) =>
    Object.fromEntries(Object.entries(catalogs).filter(([key, catalog]) => keeps(key, catalog)))

  // Leaves catalogues out of the views without removing them from the record. For an agent that
  // requires its own catalogue, the login must match too: one stored with hash `a` is passed over
  // while the account's login hashes to `b`, and counts again if `a` returns.
  function usableCatalogs(adapter: AgentAdapter, { accountCatalogs }: AdapterCapabilities): Catalogs {
    if (!keepsAccountCatalogs(adapter)) return {}
    return filterCatalogs(accountCatalogs, (key, { identityHash }) => {
      const scope = scopeOfKey(adapter, key)
      if (validity.isAccountGone(scope)) return false
      return !adapter.requiresOwnCatalog || identityHash === validity.identityHashOf(scope)
    })
  }

  function decorateCapabilities(scope: AgentScope, plain: CapabilityView): CapabilityView {
    const { adapter } = scope
    const launch = adapter.probeLaunchCatalog && launchCatalogs.find(scope)
    // The mark is spread in before the adapter's call, so that the adapter sees it, and again
    // after it, so that a view built anew by the adapter can't lose it. If the adapter throws,
    // `view` still holds the value from before the call.
    const unverified = launch?.isSubstitute && { launchOptionsUnverified: true }
    let view: CapabilityView = { ...plain, ...unverified }
    try {
      view = { ...(adapter.enrichCapabilities?.(view, launch?.catalog ?? null) ?? view), ...unverified }
    } catch (err) {
      logger.warn('capabilities could not be enriched', { adapterId: adapter.id, err })
    }
    // Labels come last, so that lists which the adapter added or changed get them too.
    const lists = Object.entries(view.configOptionsByModel).map(([key, list]) => [key, labelOptions(adapter, list)])
    return { ...view, configOptionsByModel: Object.fromEntries(lists) }
  }

  /** The view of an account that has no catalogue and may borrow none: only what its own program lists for it. */
  const withoutCatalog = (scope: AgentScope, plain: CapabilityView): CapabilityView => ({
    ...decorateCapabilities(scope, { ...plain, ...noCatalog }),
    launchOptionsUnverified: true,
  })

  /** Computes a view again only when something that it is made of has changed. */
  function memoised<View extends object>(
    adapter: AgentAdapter,
    viewKey: string,
    viewedKey: string,
    compute: (plain: CapabilityView, catalogs: Catalogs) => View,
  ): View | undefined {
    const record = stored(adapter.id)
    if (!record) return undefined
    const catalogs = usableCatalogs(adapter, record)
    // The viewed and the default key are listed even without a catalogue, because the default
    // steers the fallback and the login of either can change the launch catalogue. Catalogue
    // contents needn't be listed, since changed contents come with a new record object.
    const keys = [viewedKey, defaultKeyOf(adapter), ...Object.keys(catalogs)]
    const launchOrigin = adapter.probeLaunchCatalog && [
      launchCatalogs.generation(),
      validity.stampOf(adapter),
      keys.map((key) => validity.identityHashOf(scopeOfKey(adapter, key))),
    ]
    const revision = JSON.stringify([keys, launchOrigin])
    const memo = memos.get(record) ?? memos.set(record, new Map()).get(record)!
    const known = memo.get(viewKey)
    // Compares the adapter object and not its id, because another object may enrich the same
    // record differently.
    if (known?.adapter === adapter && known.revision === revision) return known.view as View
    // Takes the catalogues of all accounts out of the plain part, so that they don't spread into
    // each view.
    const { accountCatalogs: _, ...plain } = record
    const view = compute({ ...plain, ...(adapter.requiresOwnCatalog && { requiresOwnCatalog: true }) }, catalogs)
    memo.set(viewKey, { adapter, revision, view })
    return view
  }

  function accountView(scope: AgentScope): AccountView | undefined {
    const { adapter, account } = scope
    const ownKey = catalogKeyOf(account)
    return memoised(adapter, `account:${ownKey}`, ownKey, (plain, catalogs) => {
      const isOwn = Object.hasOwn(catalogs, ownKey)
      // Such an agent never borrows. The result counts as a fallback although nothing was
      // overlaid.
      if (!isOwn && adapter.requiresOwnCatalog) {
        return { view: withoutCatalog(scope, plain), enriched: false, isFallback: true, account }
      }
      // If only `a` has a catalogue, a view for `b` borrows it: `enriched` and `isFallback` are
      // both true. With no catalogue at all the key is undefined, the plain record is used, and
      // both are false. The launch catalogue is still looked up for `b`, as `scope` stays the
      // asking account's.
      const key = isOwn ? ownKey : chooseFallbackKey(catalogs, defaultKeyOf(adapter))
      const enriched = key !== undefined
      const view = decorateCapabilities(scope, enriched ? overlayCatalog(plain, catalogs[key]!) : plain)
      return { view, enriched, isFallback: enriched && !isOwn, account }
    })
  }

  function wireView(adapter: AgentAdapter, plain: CapabilityView, catalogs: Catalogs): WireView {
    const defaultCatalogKey = defaultKeyOf(adapter)
    const standard = scopeOfKey(adapter, defaultCatalogKey)
    if (!keepsAccountCatalogs(adapter)) return decorateCapabilities(standard, plain)
    const views = new Map<string, CapabilityView>()
    const modelCatalogs: Record<string, WireModelCatalog> = {}
    for (const [key, catalog] of Object.entries(catalogs)) {
      const { modelOption, source, lastUpdatedAt } = catalog
      const view = decorateCapabilities(scopeOfKey(adapter, key), overlayCatalog(plain, catalog))
      views.set(key, view)
      modelCatalogs[key] = overlayCatalog<WireModelCatalog>({ ...noCatalog, modelOption, source, lastUpdatedAt }, view)
    }
    const fallbackCatalogKey = chooseFallbackKey(catalogs, defaultCatalogKey)
    // The top level repeats the view of the fallback catalogue and names its key. Without one, it
    // is built for the default account from the plain record.
    const top =
      fallbackCatalogKey === undefined
        ? (adapter.requiresOwnCatalog ? withoutCatalog : decorateCapabilities)(standard, plain)
        : { ...views.get(fallbackCatalogKey)!, fallbackCatalogKey }
    return { ...top, modelCatalogs, defaultCatalogKey }
  }

  function wireRecord(adapter: AgentAdapter): CapabilityWireRecord | null {
    const view = memoised(adapter, 'wire', '', (plain, catalogs) => wireView(adapter, plain, catalogs))
    if (!view) return null
    // The policy's cap and the observation stay outside the memo: the revision doesn't cover the
    // policy, and the order number has to differ each time. Spreading into a new object leaves the
    // memoised view unchanged.
    const orgModeCap = describeModeCap(adapter, activePolicy())
    return { ...view, ...(orgModeCap && { orgModeCap }), observation: { lifetime, order: ++order } }
  }

  function announce(adapter: AgentAdapter): void {
    // Asks about the database first, because building the record may read from it.
    const record = db.isClosed() ? null : wireRecord(adapter)
    if (record) events.emit('adapter-capabilities-changed', { adapterId: adapter.id, record })
  }

  return {
    stored,
    accountView,
    wireRecord,
    announce,
    save(adapter, given) {
      const isThere = (key: string) => !validity.isAccountGone(scopeOfKey(adapter, key))
      const record = { ...given, accountCatalogs: filterCatalogs(given.accountCatalogs, isThere) }
      // The database comes before the memory: if the write throws, `records` keeps its earlier
      // entry and nothing is announced. The announcement comes last, because it builds its view
      // from `records`.
      db.saveAdapterCapabilities(record)
      records.set(adapter.id, record)
      announce(adapter)
    },
  }
}
