/*
 * Puts picked or preselected places into the catalogue and reports, with a reason, those that it
 * leaves out. Completing first resolves each pick to a location, while importing takes the
 * preselected candidates as they come. Both then go through the same adding step, which merges
 * duplicates, imports repositories in batches by trust and adds folders in one transaction. Errors
 * from importing or adding are logged and become skipped entries instead of ending the run. Places
 * are compared by their location keys, not by the text of their paths.
 */
import { basename, isAbsolute, resolve } from 'node:path'
import type {
  CompleteOnboardingInput,
  ImportOnboardingResult,
  LocationKind,
  OnboardingAddResult,
  OnboardingCandidates,
  OnboardingPick,
} from '#common/onboarding/candidates.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { RepoRegistry } from '#backend/repos/catalog/registry.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { OnboardingListing } from './candidates.ts'

export interface OnboardingLocation {
  /** The path as the caller gave it, by which skipped folders are reported. */
  requested: string
  /** The folder; for a repository its root. */
  path: string
  kind: LocationKind
  /**
   * Handed on to the catalogue with the place. Among duplicates, one that is trusted is enough.
   */
  trusted: boolean
}

type Skip = OnboardingAddResult['skipped'][number]

export interface AddContext {
  db: Pick<
    AppDatabase,
    'getRepos' | 'listFsResources' | 'addFsResource' | 'recordFsResourceUse' | 'clearRemovedLocations' | 'transaction'
  >
  logger: ScopedLogger
  importDiscoveredRepos: RepoRegistry['importDiscoveredRepos']
}

/** Adds the locations that it can, and reports those that it didn't. */
export function addOnboardingLocations(
  { db, logger, importDiscoveredRepos }: AddContext,
  locations: readonly OnboardingLocation[],
): OnboardingAddResult {
  // Repositories and folders share one set, so a path that the catalogue has as one kind isn't
  // added again as the other.
  const inCatalog = new Set([...db.getRepos(), ...db.listFsResources()].map(({ path }) => locationKey(path)))
  const accepted = new Map<string, OnboardingLocation>()
  const skipped: Skip[] = []
  const skip = ({ requested }: OnboardingLocation, reason: Skip['reason']) => skipped.push({ path: requested, reason })
  for (const location of locations) {
    const key = locationKey(location.path)
    const twin = accepted.get(key)
    // The first of several equal places keeps its path and kind, and a later one can only raise
    // its trust. Say cart/src is picked as trusted and then cart as not trusted, and both resolve
    // to cart: one trusted entry stays, and the second pick is reported as already added.
    if (twin) accepted.set(key, { ...twin, trusted: twin.trusted || location.trusted })
    if (twin || inCatalog.has(key)) skip(location, 'alreadyAdded')
    else accepted.set(key, location)
  }

  const addedRepoIds: string[] = []
  // The importer takes one trust value for a whole call, so trusted and other repositories go in
  // separate calls.
  for (const trusted of [true, false]) {
    const batch = [...accepted.values()].filter((location) => location.kind === 'repo' && location.trusted === trusted)
    if (batch.length === 0) continue
    try {
      const added = new Set(
        importDiscoveredRepos(
          batch.map(({ path }) => path),
          { trusted },
        ).addedRepoIds,
      )
      // Read after the import, because new repositories have no id before it. The importer answers
      // with ids alone, and this map leads from a location back to its id.
      const idByKey = new Map(db.getRepos().map(({ id, path }) => [locationKey(path), id]))
      for (const location of batch) {
        const id = idByKey.get(locationKey(location.path))
        // An id that the importer didn't report as new means that the catalogue had the repository
        // by then.
        if (id && added.has(id)) addedRepoIds.push(id)
        else skip(location, 'alreadyAdded')
      }
    } catch (err) {
      logger.warn('could not add onboarding repos', { err })
      // A throw leaves no answer about single repositories, so the whole batch counts as failed.
      // The other batch is still tried.
      batch.forEach((location) => skip(location, 'failed'))
    }
  }

  const folders = [...accepted.values()].filter(({ kind }) => kind === 'folder')
  const addedFolderIds = db.transaction(() =>
    folders.flatMap((folder) => {
      const { path, trusted } = folder
      // Caught for each folder, within the transaction, so that one failure doesn't keep the
      // remaining folders from being added.
      try {
        const { id } = db.addFsResource({ path, kind: 'folder', name: basename(path) || path, trusted })
        db.recordFsResourceUse(id)
        return id
      } catch (err) {
        logger.warn('could not add onboarding folder', { err })
        skip(folder, 'failed')
        return []
      }
    }),
  )
  return { addedRepoIds, addedFolderIds, skipped }
}

export interface CompleteContext extends AddContext {
  home: string
  listCandidates: (options: { folder?: string }) => Promise<OnboardingCandidates>
  /**
   * The folder's listing that was made last. The person picked from that one, and a new one may find something else.
   */
  recallListing: (folder: string) => OnboardingListing | undefined
  /** The root of the repository that holds a path. */
  resolveRepoRoot: (path: string) => Promise<string | undefined>
}

/**
 * Resolves the picks one after another, then adds them together. A pick that is in the listing
 * takes its path, kind and trust from there; any other is checked on the disk.
 */
export async function completeOnboardingRepos(
  context: CompleteContext,
  { add, folder }: CompleteOnboardingInput,
): Promise<OnboardingAddResult> {
  const recalled = folder === undefined ? undefined : context.recallListing(folder)
  const { candidates } = recalled ?? (await context.listCandidates(folder === undefined ? {} : { folder }))
  const byKey = new Map(candidates.map((candidate) => [locationKey(candidate.path), candidate]))
  const locations: OnboardingLocation[] = []
  const skipped: Skip[] = []
  for (const pick of add) {
    const candidate = byKey.get(locationKey(pick.path))
    try {
      // A recalled listing may be out of date, so its folders are looked at again. One that was
      // made just now needs no second look.
      const isGone = recalled !== undefined && !isFolder(pick.path)
      const found = candidate ? !isGone && candidate : await resolvePick(context, pick)
      if (found) locations.push({ requested: pick.path, path: found.path, kind: found.kind, trusted: found.trusted })
      else skipped.push({ path: pick.path, reason: 'missing' })
    } catch (err) {
      context.logger.warn('could not look at an onboarding pick', { err })
      skipped.push({ path: pick.path, reason: 'failed' })
    }
  }
  // Must come before the adding, so that a place the person once removed no longer counts as
  // removed when the importer sees it. Both paths are cleared, as the pick may lie inside the
  // repository that it stands for.
  context.db.clearRemovedLocations(locations.flatMap(({ requested, path }) => [requested, path]))
  const added = addOnboardingLocations(context, locations)
  return { ...added, skipped: [...skipped, ...added.skipped] }
}

/**
 * Checks a folder that the person went to by themselves. A pick without a kind means that they said they trust the
 * folder.
 */
async function resolvePick(
  { resolveRepoRoot, home }: Pick<CompleteContext, 'resolveRepoRoot' | 'home'>,
  { path, kind }: OnboardingPick,
): Promise<Omit<OnboardingLocation, 'requested'> | undefined> {
  if (!isAbsolute(path) || !isFolder(path)) return undefined
  const folder = resolve(path)
  const found = await resolveRepoRoot(folder)
  // A home folder that is a repository itself must not be added, let alone trusted, for one folder in it.
  const root = found && locationKey(found) !== locationKey(home) ? found : undefined
  if (kind === undefined) return { path: root ?? folder, kind: root ? 'repo' : 'folder', trusted: true }
  // A pick called a repository that has no usable root is added as a plain folder, and one called
  // a folder stays that folder even inside a repository. Neither is trusted.
  return kind === 'repo' && root
    ? { path: root, kind: 'repo', trusted: false }
    : { path: folder, kind: 'folder', trusted: false }
}

interface ImportContext extends AddContext {
  listPreselected: () => Promise<Pick<OnboardingCandidates, 'candidates' | 'existingUser'>>
}

/** Adds repositories without asking: only for a profile that has nothing yet, and nothing that was once removed. */
export async function importOnboardingRepos(context: ImportContext): Promise<ImportOnboardingResult> {
  const logger = context.logger.child('onboarding-repos')
  const { candidates, existingUser } = await context.listPreselected()
  // Leaves before anything is written, which also makes a second run after a successful import
  // harmless.
  if (existingUser) return { added: 0, addedRepoIds: [] }
  const { addedRepoIds, addedFolderIds, skipped } = addOnboardingLocations(
    { ...context, logger },
    candidates.map(({ path, kind, trusted }) => ({ requested: path, path, kind, trusted })),
  )
  const counts = { repos: addedRepoIds.length, folders: addedFolderIds.length, skipped: skipped.length }
  logger.info('onboarding repo import finished', counts)
  // Folders that were added show up only in the log; the answer counts repositories.
  return { added: addedRepoIds.length, addedRepoIds }
}
