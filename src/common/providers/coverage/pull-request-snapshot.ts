/*
 * Turns a read's pull requests and its coverage into comparable strings, and merges the rows of
 * two reads. Both strings sort their rows and id lists, so a reordered answer compares equal; one
 * covers chosen fields, the other serializes whole rows. The merge matches rows by identity key
 * and by link keys from the address.
 */
import { pullRequestIdentityKey, pullRequestLinkKeys, type IdentifiedPullRequest } from '../addresses/link-keys.ts'
import type { ProviderId } from '../provider-ids.ts'
import type { ReadCoverage } from './read-coverage.ts'

interface Entry<PullRequest> {
  providerId: ProviderId
  pullRequest: PullRequest
}

interface DescribedPullRequest extends IdentifiedPullRequest {
  number: number
  state: string
  draft: boolean
  merged: boolean
  headBranch?: string
  timestampCreatedAt: string
  title: string
}

type Snapshot<PullRequest> = ReadCoverage & { pullRequests: readonly Entry<PullRequest>[] }

const keyOf = ({ providerId, pullRequest }: Entry<IdentifiedPullRequest>) =>
  pullRequestIdentityKey(providerId, pullRequest)
/**
 * Sorts a copy, so the snapshot's own lists keep their order. An absent list counts as an empty
 * one.
 */
const sorted = (texts: readonly string[] = []) => texts.toSorted()

/** Changes when a list of the pull requests would, and stays when only their details do. */
export function describePullRequestSnapshot(snapshot: Snapshot<DescribedPullRequest>): string {
  // The tag keeps an id that failed apart from the same id read incompletely.
  const tagged = (tag: string, ids: string[] | undefined) => sorted(ids).map((id) => `${tag}:${id}`)
  const head = [
    snapshot.fetchFailed ? 'incomplete' : 'complete',
    ...tagged('failed', snapshot.failedProviderIds),
    ...tagged('incomplete', snapshot.incompleteProviderIds),
    ...tagged('failed-connection', snapshot.failedConnectionIds),
    ...tagged('incomplete-connection', snapshot.incompleteConnectionIds),
  ]
  const lines = snapshot.pullRequests.map((row) => {
    const { number, state, draft, merged, repoHost, repoOwner, repoName, headBranch, timestampCreatedAt, title, url } =
      row.pullRequest
    return [
      keyOf(row),
      number,
      state,
      draft,
      merged,
      repoHost,
      repoOwner,
      repoName,
      headBranch,
      timestampCreatedAt,
      title,
      url,
    ].join(' ')
  })
  return `${head.join(' ')}\n${lines.sort().join('\n')}`
}

/** Changes when anything in the snapshot does, whatever the order of its rows. */
export function readCoverageFingerprint(snapshot: Snapshot<IdentifiedPullRequest>): string {
  // An absent `fetchFailed` equals false here, but an absent `installationReadCoverage` drops out
  // of the JSON and so differs from an empty list.
  return JSON.stringify({
    fetchFailed: snapshot.fetchFailed === true,
    failedProviderIds: sorted(snapshot.failedProviderIds),
    incompleteProviderIds: sorted(snapshot.incompleteProviderIds),
    failedConnectionIds: sorted(snapshot.failedConnectionIds),
    incompleteConnectionIds: sorted(snapshot.incompleteConnectionIds),
    installationReadCoverage: snapshot.installationReadCoverage?.map((entry) => JSON.stringify(entry)).sort(),
    rows: snapshot.pullRequests.map((row) => `${keyOf(row)} ${JSON.stringify(row)}`).sort(),
  })
}

/** Leaves one entry for each pull request: the latest of it, in the place of its first. */
export function mergePullRequestEntries<Row extends Entry<IdentifiedPullRequest>>(
  existing: readonly Row[],
  incoming: readonly Row[],
): Row[] {
  type Group = { position: number; row: Row; keys: Set<string> }
  const byKey = new Map<string, Group>()
  // Incoming rows come last, so they replace existing ones: [A, B] with a newer A gives position
  // min(2, 0) = 0 and the result [newer A, B].
  for (const [index, row] of [...existing, ...incoming].entries()) {
    // One read may know the repository's id where another knows only its name; both know the address.
    const keys = [
      keyOf(row),
      ...pullRequestLinkKeys(row.providerId, row.pullRequest.url).map((key) => `${row.providerId} ${key}`),
    ]
    const joined = keys.flatMap((key) => byKey.get(key) ?? [])
    const position = Math.min(index, ...joined.map((group) => group.position))
    // Takes over the keys of every group it joins, so a later row that knows only an older key
    // still finds it. One row can thus unite two groups that shared no key.
    const group = { position, row, keys: new Set([...keys, ...joined.flatMap((other) => [...other.keys])]) }
    // Repoints the inherited keys too; a key left on a replaced group would bring its old row back
    // in the result.
    for (const key of group.keys) byKey.set(key, group)
  }
  return [...new Set(byKey.values())].sort((a, b) => a.position - b.position).map(({ row }) => row)
}
