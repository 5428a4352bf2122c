import { basename, isAbsolute, join } from 'node:path'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { OnboardingCandidate, OnboardingCandidates } from '#common/onboarding/candidates.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { findCheckout, readCheckout } from '#backend/repos/catalog/checkout-files.ts'
import { holdsLocation, locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { catalogVisibility } from './catalog-visibility.ts'
import type { OnboardingContext } from './onboarding-context.ts'
import { lastRepoActivity } from './repo-activity.ts'
import { conventionalFolders } from './repositories-folder.ts'

export type OnboardingListing = OnboardingCandidates

const looksAtOnce = 16
/** Repositories that were used within this time are preselected: those are what somebody goes on with. */
const recentMs = 30 * 24 * 60 * 60 * 1000
const mostPreselected = 8
/** Folders of the home folder for which macOS asks the person before a program may look in. */
const guardedByMac = ['Desktop', 'Documents', 'Downloads', 'Movies', 'Music', 'Pictures']

/**
 * Lists the repositories and folders that a newcomer is offered. No git runs in any of them, since nobody has trusted
 * them yet.
 */
export async function listOnboardingCandidates(
  context: OnboardingContext,
  { folder }: { folder?: string | undefined } = {},
): Promise<OnboardingListing> {
  const visibility = catalogVisibility(context)
  const found = folder === undefined ? await findEverywhere(context) : await findIn(context, folder)
  const hidden = { total: 0, excluded: 0, removed: 0, missing: found.missing }
  const places = [...new Map(found.places.map((place) => [locationKey(place.path), place]))].flatMap(([key, place]) => {
    if (visibility.inCatalog(key)) return []
    const reason = visibility.hiddenReason(place.path, key)
    // Whoever points at a folder wants it back.
    if (!reason || (reason === 'removed' && folder !== undefined)) return place
    hidden[reason] += 1
    return []
  })
  hidden.total = hidden.excluded + hidden.removed + hidden.missing

  const outcomes = await mapSettledWithConcurrency(places, looksAtOnce, async ({ path, kind }) => ({
    path,
    kind,
    name: basename(path) || path,
    trusted: false,
    lastActiveAt: kind === 'repo' ? await lastRepoActivity(context, path) : await context.stat(path),
  }))
  // Whoever has just cloned Orvane wants to work on something else.
  const isOurSource = ({ path }: { path: string }) =>
    folder === undefined && holdsLocation(locationKey(path), locationKey(context.programFolder))
  const newestFirst = outcomes
    .flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []))
    .toSorted(
      (one, other) =>
        Number(isOurSource(one)) - Number(isOurSource(other)) || (other.lastActiveAt ?? 0) - (one.lastActiveAt ?? 0),
    )
  const isChosenFor = folder !== undefined || !visibility.existingUser
  const since = context.now() - recentMs
  const candidates = newestFirst.map((candidate, at): OnboardingCandidate => {
    const isRecent = at < mostPreselected && (candidate.lastActiveAt ?? 0) >= since
    return { ...candidate, preselected: isChosenFor && !isOurSource(candidate) && (at === 0 || isRecent) }
  })
  return {
    existingUser: visibility.existingUser,
    candidates,
    hidden,
    folder: context.detectRepositoriesFolder(
      places.flatMap(({ path, kind }) => (kind === 'repo' && folder === undefined ? path : [])),
    ),
  }
}

interface Found {
  places: Pick<OnboardingCandidate, 'path' | 'kind'>[]
  /** How many places were noted somewhere and no longer exist. */
  missing: number
}

const asRepos = (paths: readonly string[]): Found['places'] => paths.map((path) => ({ path, kind: 'repo' }))

/** The repositories in a folder. Where it holds none: the one that it is a part of, or else the folder itself. */
async function findIn({ scanFolder, home }: OnboardingContext, folder: string): Promise<Found> {
  if (!isAbsolute(folder) || !isFolder(folder)) throw invalidRequest(`There is no folder at ${folder}.`)
  const repos = await scanFolder(folder)
  if (repos.length > 0) return { places: asRepos(repos), missing: 0 }
  const around = (await findCheckout(folder))?.repoRoot
  // A home folder that is a repository itself must not be added for one folder in it.
  if (around !== undefined && locationKey(around) !== locationKey(home))
    return { places: asRepos([around]), missing: 0 }
  return { places: [{ path: normalizeLocation(folder), kind: 'folder' }], missing: 0 }
}

async function findEverywhere(context: OnboardingContext): Promise<Found> {
  const { scanFolder, readQuillmereRepoSources, detectRepositoriesFolder, home } = context
  const scan = async (folder: string) => (isFolder(folder) ? scanFolder(folder).catch((): string[] => []) : [])
  const { path: preferred } = detectRepositoriesFolder([])
  // One as wide as the home folder would take in everything that lies there.
  const folders = [...conventionalFolders(home), preferred].filter((path) => locationKey(path) !== locationKey(home))

  const [recorded, ...scanned] = await Promise.all([
    readQuillmereRepoSources().then((sources) => findRecorded(sources.map(({ path }) => path))),
    scanHome(context),
    ...folders.map(scan),
  ])
  return { places: [...recorded.places, ...asRepos(scanned.flat())], missing: recorded.missing }
}

/** Finds repositories directly in the home folder and one level deeper, whatever the folders there are called. */
async function scanHome({ scanFolder, home }: OnboardingContext): Promise<string[]> {
  const exclude = process.platform === 'darwin' ? guardedByMac.map((name) => join(home, name)) : []
  return scanFolder(home, { maxDepth: 2, onlyBelow: true, exclude }).catch(() => [])
}

async function findRecorded(paths: readonly string[]): Promise<Found> {
  const distinct = [...new Set(paths.filter((path) => isAbsolute(path)).map((path) => normalizeLocation(path)))]
  const present = distinct.filter(isFolder)
  const places = await Promise.all(
    present.map(async (path): Promise<Found['places'][number]> => {
      const checkout = await readCheckout(path)
      return checkout ? { path: checkout.repoRoot, kind: 'repo' } : { path, kind: 'folder' }
    }),
  )
  return { places, missing: distinct.length - present.length }
}
