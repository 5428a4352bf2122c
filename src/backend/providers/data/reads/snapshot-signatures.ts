import { pullRequestIdentityKey } from '#common/providers/addresses/link-keys.ts'
import { providerWarningKey } from '#common/providers/coverage/provider-warnings.ts'
import {
  describePullRequestSnapshot,
  readCoverageFingerprint,
} from '#common/providers/coverage/pull-request-snapshot.ts'
import { isUnattributedFailure, namedProvidersOf } from '#common/providers/coverage/read-coverage.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { rowsOf, type PullRequestSnapshot } from '../backend/pull-request-snapshot.ts'

/** Texts by which two snapshots are compared. */
export interface SnapshotSignatures {
  /** Which pull requests there are, and how completely they were read. */
  signature: string
  /** The facts by which pull requests are matched with branches and tasks. */
  evidenceSignature: string
  /** Every field of every row, with the marks of carried ones, and the coverage: the stored form without its times. */
  displaySignature: string
  warningsSignature: string
  identitiesByProvider: Map<ProviderId, Set<string>>
}

/**
 * Finds the time and id of a capture, which differ in every read. The rows are JSON within JSON, where a quote inside a
 * title has more backslashes, so no title can match.
 */
const captureMembers = /\\"capturedAt\\":\d+,(?:\\"captureId\\":\\"[^"\\]*\\",)?/g

export function signSnapshot(
  snapshot: PullRequestSnapshot,
  previous: SnapshotSignatures | undefined,
): SnapshotSignatures {
  const rows = rowsOf(snapshot)
  const connections = snapshot.targets.map(({ connectionId }) => connectionId).join(' ')
  const fingerprint = readCoverageFingerprint({ ...snapshot, pullRequests: rows })
  const displaySignature = `${connections}\n${fingerprint.replace(captureMembers, '')}`
  const warningsSignature = snapshot.warnings.map(providerWarningKey).sort().join('\n')
  // Most sweeps find nothing new, and everything below follows from the rows and the coverage.
  if (displaySignature === previous?.displaySignature) return { ...previous, warningsSignature }

  const identitiesByProvider = new Map<ProviderId, Set<string>>()
  const mayLackRows = (id: ProviderId) => isUnattributedFailure(snapshot) || namedProvidersOf(snapshot).includes(id)
  for (const [id, identities] of previous?.identitiesByProvider ?? [])
    if (mayLackRows(id)) identitiesByProvider.set(id, new Set(identities))
  for (const { providerId, pullRequest } of rows) {
    identitiesByProvider
      .getOrInsertComputed(providerId, () => new Set())
      .add(pullRequestIdentityKey(providerId, pullRequest))
  }
  const evidence = rows.map(
    ({ pullRequest: { url, headSha, baseBranch, headRepo, checks, reviewDecision, mergeability } }) =>
      [url, headSha, baseBranch, headRepo?.owner, checks, reviewDecision, mergeability].join(' '),
  )
  return {
    signature: describePullRequestSnapshot({ ...snapshot, pullRequests: rows }),
    evidenceSignature: evidence.sort().join('\n'),
    displaySignature,
    warningsSignature,
    identitiesByProvider,
  }
}

/** The identity of a row that was open and is no longer there. */
export function findLostRow(previous: SnapshotSignatures, next: SnapshotSignatures): string | undefined {
  if (previous.identitiesByProvider === next.identitiesByProvider) return undefined
  for (const [id, identities] of previous.identitiesByProvider) {
    const lost = identities.values().find((identity) => !next.identitiesByProvider.get(id)?.has(identity))
    if (lost) return lost
  }
  return undefined
}
