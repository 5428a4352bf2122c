/*
 * Finds the tasks that were linked to given addresses. Kinds other than issues are looked up
 * directly. For an issue, the address is first brought to its present form, then joined by its
 * synchronised counterparts, and the result is widened to the earlier addresses of them all before
 * one lookup. `plan` prepares this from the moves and claims, and `chooseLinearSyncClaims` decides
 * which claims hold. The provider hosts are awaited between two plans, and only when a stored copy
 * depends on them.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { issueIdentity, parseItemLink, providerIdForUrl } from '#common/providers/addresses/link-keys.ts'
import type { SyncReference } from '#common/tasks/link-facts.ts'
import { readSyncReferences } from '#common/tasks/link-facts.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkKind } from '#backend/storage/tables/link-rules.ts'
import { matchLinearSyncedIssues } from '#backend/storage/tables/linked-issues.ts'
import { buildIssueMoveIndex, type IssueMoveIndex } from './issue-moves.ts'
import { toTaskSummary } from './task-summary.ts'

/** Says that a Linear issue is synchronised with issues on GitHub. */
interface SyncClaim {
  url: string
  syncedWith: SyncReference[]
}

/**
 * The tasks that are or were linked to each address, under the address as it was given. An issue is found after its
 * moves, and by its synchronised copy.
 */
export async function getLinkedTaskHistory(
  { db, listProviderHosts }: { db: AppDatabase; listProviderHosts: () => Promise<ReadonlySet<string>> },
  kind: LinkKind,
  urls: readonly string[],
  claims: readonly unknown[] = [],
  redirects: readonly unknown[] = [],
): Promise<Record<string, TaskSummary[]>> {
  if (kind !== 'issue') {
    const found = db.getLinkedTaskHistory(kind, [...urls])
    return Object.fromEntries([...found].map(([url, tasks]) => [url, tasks.map(toTaskSummary)]))
  }
  function plan() {
    const moves = buildIssueMoveIndex(redirects, db.listIssueMoves())
    // Two addresses of one issue become a single request here. The result is still keyed by the
    // addresses as given, through `addressesOf`.
    const requested = [...new Set(urls.map(moves.canonicalOf))]
    return { moves, ...planLinearSyncHistory(db, moves, requested, claims) }
  }
  // If this plan needs no hosts, it is used as it is: it then has no stored copies that the empty
  // set could shut out.
  const first = plan()
  // Without the list, only what was asked for counts as a copy. What is stored may have changed during the wait.
  const hosts = first.needsHosts ? await listProviderHosts().catch(() => new Set<string>()) : new Set<string>()
  const { moves, counterpartsOf } = first.needsHosts ? plan() : first
  const counterparts = counterpartsOf(hosts)

  const addressesOf = new Map(
    urls.map((url) => {
      const canonical = moves.canonicalOf(url)
      // With moves from A-1 to B-1 and on to C-1, a request for A-1 gives C-1 as canonical, and
      // then C-1, B-1 and A-1 to look up.
      return [url, [canonical, ...counterparts(canonical)].flatMap(moves.expansionOf)]
    }),
  )
  const found = db.getLinkedTaskHistory(kind, [...addressesOf.values()].flat(), { originalAddressesOnly: true })
  return Object.fromEntries(
    [...addressesOf].map(([url, addresses]) => {
      // A task that is linked to several of the addresses is kept once, by its id.
      const tasks = new Map(addresses.flatMap((address) => found.get(address) ?? []).map((task) => [task.id, task]))
      return [url, [...tasks.values()].map(toTaskSummary).sort(byStatusThenUpdate)]
    }),
  )
}

/**
 * Archived tasks go last: for an archived `a` and an open `b` the difference is 1. Between equals
 * it is 0, and the later update comes first.
 */
const byStatusThenUpdate = (a: TaskSummary, b: TaskSummary) =>
  Number(a.status === 'archived') - Number(b.status === 'archived') || b.updatedAt.localeCompare(a.updatedAt)

const linearKeyOf = (url: string) => (providerIdForUrl(url) === 'linear' && issueIdentity(url, 'linear')) || undefined

/** Reads the address of an issue on a GitHub host, which may be the copy of a Linear issue. */
function readCopy(url: string) {
  // An address of no known provider is tried as GitHub Enterprise, whose hosts can have any name.
  // One of another known provider yields no item and ends as undefined.
  const providerId = providerIdForUrl(url) ?? 'githubEnterprise'
  const item = providerId.startsWith('github') ? parseItemLink(url, providerId) : undefined
  const key = issueIdentity(url, providerId)
  if (item?.kind !== 'issue' || !item.identifier || !key) return undefined
  const { owner: repoOwner, repo: repoName, identifier } = item
  // Has the form that `targetsOf` produces, such as `ada/shop#1`, so that the two can be compared.
  // The host isn't part of it, which is why stored copies are checked against the hosts later.
  const target = `${repoOwner}/${repoName}#${identifier}`.toLowerCase()
  return { key, target, url, host: new URL(url).host, providerId, issue: { identifier, repoOwner, repoName } }
}

/**
 * Lower case and sorting make two claims equal when they name the same issues in another order or
 * spelling.
 */
const targetsOf = ({ syncedWith }: SyncClaim) =>
  syncedWith.map(({ owner, repo, number }) => `${owner}/${repo}#${number}`.toLowerCase()).sort()

function planLinearSyncHistory(db: AppDatabase, moves: IssueMoveIndex, requested: string[], given: readonly unknown[]) {
  const keyOf = (url: string) => readCopy(url)?.key ?? linearKeyOf(url)
  const toCanonical = (claim: SyncClaim) => ({ ...claim, url: moves.canonicalOf(claim.url) })
  const parsed = given.flatMap((value): SyncClaim[] => {
    const [url, syncedWith] = [textOf(recordOf(value)?.url), readSyncReferences(recordOf(value)?.syncedWith)]
    return url && syncedWith ? [{ url, syncedWith }] : []
  })
  // Claims that were read at a present address. One read at an earlier address gives way to them
  // below, and counts only when the present address has no claim of its own.
  const direct = new Set(parsed.map(({ url }) => url).filter((url) => moves.canonicalOf(url) === url))
  const ofReaders = parsed
    .filter(({ url }) => direct.has(url) || !direct.has(moves.canonicalOf(url)))
    .map(toCanonical)
    .filter(({ url }) => requested.includes(url))
  // Stored claims are read only when a requested address can be a Linear issue or a copy of one.
  const stored = requested.some(keyOf) ? db.listLinearSyncClaims().map(toCanonical) : []
  const { taken, claimed } = chooseLinearSyncClaims(ofReaders, stored)

  const claimedCopies = (urls: string[]) =>
    urls.flatMap((url) => readCopy(url) ?? []).filter(({ target }) => claimed.has(target))
  // Copies known from the links of tasks. Unlike a copy that was itself requested, they count only
  // on a known host, so they alone make the hosts necessary.
  const further = claimed.size > 0 ? claimedCopies(db.listLinkedGitHubIssues().map(({ url }) => url)) : []

  function counterpartsOf(hosts: ReadonlySet<string>): (url: string) => string[] {
    // One issue may be linked under several addresses. They share a key, the first stands for them
    // in the matching, and the others come back through `copies` afterwards.
    const copies = Map.groupBy(
      [...claimedCopies(requested), ...further.filter(({ host }) => hosts.has(host))],
      ({ key }) => key,
    )
    const entries = [
      ...taken.map(({ url, syncedWith }) => ({
        providerId: 'linear',
        key: linearKeyOf(url)!,
        url,
        issue: { identifier: url, syncedWith },
      })),
      ...[...copies.values()].map(([copy]) => copy!),
    ]
    const byKey = new Map<string | undefined, string[]>()
    // The pair is entered in both directions, so that a request for either side finds the other.
    // The Linear side gets all addresses of the copy.
    for (const [linear, [copy]] of matchLinearSyncedIssues(entries)) {
      byKey.set(
        linear.key,
        copies.get(copy!.key)!.map(({ url }) => url),
      )
      byKey.set(copy!.key, [linear.url])
    }
    return (url) => byKey.get(keyOf(url)) ?? []
  }
  return { needsHosts: further.length > 0, counterpartsOf }
}

/**
 * Chooses which synchronisations to believe. What a page has just read is preferred to what is stored, and
 * contradictions are left out.
 */
function chooseLinearSyncClaims(ofReaders: SyncClaim[], stored: SyncClaim[]) {
  const groupsOf = (claims: SyncClaim[]) =>
    Map.groupBy(
      claims.filter(({ url }) => linearKeyOf(url)),
      ({ url }) => linearKeyOf(url),
    )
  // Claims of #1 and #2 for the same Linear issue give two different strings, so the group is not
  // consistent.
  const isConsistent = (group: SyncClaim[]) => new Set(group.map((claim) => targetsOf(claim).join())).size === 1
  const disputedTargets = (groups: SyncClaim[][]) =>
    groups
      .filter((group) => !isConsistent(group))
      .flat()
      .flatMap(targetsOf)

  const readerGroups = groupsOf(ofReaders)
  // Once a reader has spoken about an issue, its stored claims are ignored, even when the readers
  // contradict each other.
  const storedGroups = [...groupsOf(stored)].flatMap(([key, group]) => (readerGroups.has(key) ? [] : [group]))
  // A stored claim may not take a copy that a reader has already named for some issue, nor one
  // that stored claims dispute.
  const blocked = new Set([...ofReaders.flatMap(targetsOf), ...disputedTargets(storedGroups)])
  const taken = [
    ...[...readerGroups.values()].filter(isConsistent),
    ...storedGroups.filter(([first]) => !targetsOf(first!).some((target) => blocked.has(target))),
  ].map(([first]) => first!)
  // A claim that names two issues doesn't say which is the copy, so only claims with a single
  // target count here.
  const targets = new Set(
    taken
      .map(targetsOf)
      .filter(({ length }) => length === 1)
      .flat(),
  )
  // Leaves out a copy that contradictory readers mention. If one issue claims #1 while the readers
  // of another name #1 and #2, then #1 is not claimed.
  return { taken, claimed: targets.difference(new Set(disputedTargets([...readerGroups.values()]))) }
}
