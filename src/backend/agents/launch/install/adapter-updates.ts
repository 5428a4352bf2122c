/*
 * Works out, for each agent adapter, whether its installed program can be updated and whether the
 * user should be told. A listing waits for the program lookup, probes the installed versions side
 * by side and passes the facts to `describeUpdate`. It answers with what is known, while a
 * background refresh looks for newer versions and announces a change by event. Upgrade states and
 * installed versions live in memory, but dismissals are kept in the settings. `findInstalled` also
 * records the version that `lookupFor` passes on, so it has to run for an adapter before its
 * latest version is looked up.
 */
import { noticedUpdates, type AdapterUpdateStatus, type RecentUpgrade } from '#common/agents/installs.ts'
import { recordOf } from '#common/json/read.ts'
import { compareVersions } from '#common/text/version-order.ts'
import type { AgentAdapter, AgentAdapterId, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { VersionLookup } from '#backend/agents/adapters/members/install.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AgentPrograms } from '../discovery/program-lookup.ts'
import type { ProgramVersions } from '../discovery/program-versions.ts'
import { createLatestVersions } from './latest-versions.ts'
import type { PackageRegistry } from './package-registry.ts'

export interface InstalledProgram {
  path: string
  version: string | null
  isApplicationCopy: boolean
}

/**
 * Both outcomes lapse by comparison and not by being cleared: `describeUpdate` heeds `failed` only
 * while the latest version is still the one stored there, and `last` only while the program has
 * the same path and version.
 */
export interface UpgradeState {
  isUpgrading: boolean
  /** The version to which the last upgrade has failed; that says nothing of a newer one. */
  failed: { latestVersion: string | null } | null
  /**
   * The last upgrade that ended well. `heldBackAt` is the version that was the latest then, if the upgrade left the
   * program as it was, as one from a slower channel does.
   */
  last?: { path: string; version: string | null; heldBackAt: string | null; recentUpgrade: RecentUpgrade }
}

/** Which installed agent programs have a newer version. */
export interface AdapterUpdates {
  /** Answers the updates that are known. Versions that are fetched meanwhile come with `adapter-updates-changed`. */
  listAdapterUpdates: () => Promise<AdapterUpdateStatus[]>
  /** Dismisses the notice of the present updates. Later ones are announced again. */
  dismissAdapterUpdateNotice: () => Promise<void>
  findInstalled: (adapter: AgentAdapter) => Promise<InstalledProgram | null>
  /**
   * Hands out the stored object itself, so what a caller changes in it shows in the next listing.
   */
  upgradeStateOf: (adapterId: AgentAdapterId) => UpgradeState
  latestOf: (adapterId: AgentAdapterId) => string | null
  lookupFor: (adapterId: AgentAdapterId, signal: AbortSignal) => VersionLookup
  announce: () => Promise<void>
  /**
   * Aborts the signal of running version fetches; one that ends later counts as no change and
   * announces nothing.
   */
  dispose: () => void
}

export interface AdapterUpdatesOptions {
  getAdapterMap: GetAdapterMap
  programs: AgentPrograms
  versions: ProgramVersions
  registry: PackageRegistry
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  events: BackendEventEmitter
  logger: ScopedLogger
}

/**
 * The setting holds a JSON object from adapter id to one dismissed version, such as
 * `{"a":"2.0.0"}`.
 */
const dismissedKey = 'agentUpdates.dismissedVersions'
/**
 * How long a program's version is remembered. What version managers put on the search path stays the same file when the
 * program behind it is updated.
 */
const versionMaxAgeMs = 3_600_000

export function createAdapterUpdates(options: AdapterUpdatesOptions): AdapterUpdates {
  const { getAdapterMap, programs, versions, registry, db, events, logger } = options
  const upgrades = new Map<AgentAdapterId, UpgradeState>()
  const installedVersions = new Map<AgentAdapterId, string | null>()
  const lookupFor: AdapterUpdates['lookupFor'] = (adapterId, signal) => ({
    installedVersion: installedVersions.get(adapterId) ?? null,
    signal,
    readPackageDocument: (packageName) => registry.readPackageDocument(packageName, signal),
  })
  const latest = createLatestVersions({ lookupFor, logger })
  const upgradeStateOf = (id: AgentAdapterId) => upgrades.getOrInsert(id, { isUpgrading: false, failed: null })
  const readDismissed = () => recordOf(db.getSettingParsed(dismissedKey)) ?? {}

  async function findInstalled(adapter: AgentAdapter): Promise<InstalledProgram | null> {
    // The path decides everything after it: when it is null, nothing is resolved or probed and the
    // answer is null.
    const { path } = programs.stamp(adapter)
    const copy = path === null ? undefined : programs.resolve(adapter)?.applicationCopy
    // An agent of the user's own may do anything when it is started, also with `--version`.
    const mayAsk = path !== null && !adapter.checkInstalled
    const version =
      copy?.version ?? (mayAsk ? await versions.probeProgramVersion(path, { maxAgeMs: versionMaxAgeMs }) : null)
    // Null is stored too, so that a program that has gone doesn't leave its old version behind for
    // the next lookup.
    installedVersions.set(adapter.id, version)
    return path === null ? null : { path, version, isApplicationCopy: copy !== undefined }
  }

  async function statusOf(adapter: AgentAdapter): Promise<AdapterUpdateStatus> {
    const { id: adapterId } = adapter
    const upgrade = upgradeStateOf(adapterId)
    // A failure is caught per adapter, because a single rejection would make the `Promise.all` in
    // `list` lose the statuses of all the others.
    try {
      const dismissed = readDismissed()[adapterId]
      return describeUpdate(adapter, await findInstalled(adapter), upgrade, latest.peek(adapterId), dismissed)
    } catch (err) {
      logger.warn('adapter update status probe failed', { adapterId, err })
      // Without a program `describeUpdate` would answer `not-installed`, but a failed probe
      // doesn't prove that, so the reason is replaced.
      return { ...describeUpdate(adapter, null, upgrade, null, undefined), reason: 'installed-version-unknown' }
    }
  }

  async function list(): Promise<AdapterUpdateStatus[]> {
    await programs.ready()
    return Promise.all([...getAdapterMap().values()].map(statusOf))
  }

  const announce = async () => void events.emit('adapter-updates-changed', await list())

  return {
    findInstalled,
    upgradeStateOf,
    lookupFor,
    announce,
    latestOf: latest.peek,
    dispose: latest.dispose,
    async listAdapterUpdates() {
      const statuses = await list()
      // Only adapters whose program can be upgraded are refreshed; `|| []` makes `flatMap` drop
      // the others.
      const upgradable = statuses.flatMap((one) => (one.upgradeSupported && getAdapterMap().get(one.adapterId)) || [])
      // Not awaited, so that a slow registry doesn't hold up the answer. `announce` calls `list`
      // and not this method, so an announcement starts no further refresh.
      latest
        .refresh(upgradable)
        .then((hasChanged) => (hasChanged ? announce() : undefined))
        .catch((err: unknown) => logger.warn('updates not announced', { err }))
      return statuses
    },
    async dismissAdapterUpdateNotice() {
      const told = noticedUpdates(await list())
      const dismissed = Object.fromEntries(told.map(({ adapterId, latestVersion }) => [adapterId, latestVersion]))
      // Merged over the earlier dismissals, which keeps those of adapters that weren't in this
      // notice. The setting is read after the last wait, so no other dismissal can come between
      // reading and writing.
      db.setSetting(dismissedKey, JSON.stringify({ ...readDismissed(), ...dismissed }))
      await announce()
    },
  }
}

/**
 * With 1.0.0 installed and 2.0.0 the latest, an update is available unless `heldBackAt` is 2.0.0
 * as well; once 2.0.1 is the latest, it is available again. A dismissal silences the notice and
 * leaves `updateAvailable` as it is.
 */
export function describeUpdate(
  adapter: Pick<AgentAdapter, 'id' | 'updateArgs' | 'updateVersionKey' | 'compatibilityAdvisories'>,
  installed: InstalledProgram | null,
  { isUpgrading, failed, last: lastUpgrade }: UpgradeState,
  latestVersion: string | null,
  dismissedVersion: unknown,
): AdapterUpdateStatus {
  const { updateArgs, updateVersionKey: keyOf = (version) => version } = adapter
  const version = installed?.version ?? null
  const isOlder = (a: string, b: string) => compareVersions(keyOf(a), keyOf(b)) < 0
  // If the program was moved or its version changed by other means since the upgrade, the record
  // no longer describes it, and both the hold-back and `recentUpgrade` are dropped.
  const last = lastUpgrade?.path === installed?.path && lastUpgrade?.version === version ? lastUpgrade : undefined
  const upgradeSupported = installed !== null && !installed.isApplicationCopy && updateArgs !== undefined
  const updateAvailable =
    upgradeSupported &&
    version !== null &&
    latestVersion !== null &&
    isOlder(version, latestVersion) &&
    (!last?.heldBackAt || isOlder(last.heldBackAt, latestVersion))
  const advisories = (installed && version && adapter.compatibilityAdvisories?.(installed.path, version)) || []
  // The order is the priority, since the first entry that holds becomes the reason. A failure
  // recorded while no latest version was known matches for as long as it stays unknown, because
  // null equals null.
  const reasons = [
    installed?.isApplicationCopy && 'managed-by-desktop-app',
    failed?.latestVersion === latestVersion && !isUpgrading && 'upgrade-failed',
    installed && !updateArgs && 'install-method-unsupported',
    installed && version === null && 'installed-version-unknown',
    !installed && 'not-installed',
  ] as const
  const reason = reasons.find(Boolean)
  return {
    adapterId: adapter.id,
    installedVersion: version,
    upgradeSupported,
    upgrading: isUpgrading,
    ...(advisories.length > 0 && { advisories }),
    latestVersion,
    updateAvailable,
    noticePending: updateAvailable && !isUpgrading && dismissedVersion !== latestVersion,
    ...(last && { recentUpgrade: last.recentUpgrade }),
    ...(reason && { reason }),
  }
}
