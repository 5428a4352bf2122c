/*
 * Builds the page of issues to show from the one already held and a newly read one, which may
 * speak for only some of the providers. Rows, warnings and failure fields are merged apart, each
 * by asking whether a provider is in `fresh`. What belongs to the page as a whole comes from one
 * side, chosen by `isWhole`.
 */
import {
  filterRowsByReadCoverage,
  mergeReadCoverage,
  restrictReadCoverage,
} from '#common/providers/coverage/read-coverage.ts'
import { issueIdentity } from '#common/providers/addresses/link-keys.ts'
import { providerIds, type ProviderId } from '#common/providers/provider-ids.ts'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'

export type PublishedIssuePage = IssuePage & { publication: NonNullable<IssuePage['publication']> }

/**
 * Falls back to the issue's own id where its address gives no identity. The provider in front
 * keeps equal ids of two providers apart.
 */
export const issueKeyOf = ({ providerId, issue }: ProviderIssueRow): string =>
  `${providerId}:${issueIdentity(issue.url, providerId) ?? issue.id}`

/**
 * Spread over the base page before the merged coverage, so that a failure field the merge leaves
 * out is cleared instead of surviving from the base.
 */
const noFailures = {
  fetchFailed: undefined,
  failedProviderIds: undefined,
  incompleteProviderIds: undefined,
  failedConnectionIds: undefined,
  incompleteConnectionIds: undefined,
  installationReadCoverage: undefined,
}

/** Puts the rows of `fresh` providers in the place of their older ones. With `isWhole`, all else of the page is newer too. */
export function mergeIssuePage(
  previous: IssuePage | undefined,
  page: PublishedIssuePage,
  fresh: ReadonlySet<ProviderId>,
  isWhole: boolean,
): IssuePage {
  const { coverage, providerIds: stamped } = page.publication
  const incoming = page.issues.filter(({ providerId }) => fresh.has(providerId))
  const incomingKeys = new Set(incoming.map(issueKeyOf))
  const rows = previous?.issues ?? []
  // With `page` coverage a fresh provider loses all its older rows: if GitHub is fresh and GitLab
  // is not, only the GitLab rows stay.
  const kept =
    coverage === 'provider'
      ? filterRowsByReadCoverage(rows, page, fresh)
      : rows.filter(({ providerId }) => !fresh.has(providerId))
  // An older row of a fresh provider stays only if no incoming row has its key, and is marked
  // `carried`. Incoming rows go last, so the result is not sorted here.
  const issues = [
    ...kept
      .filter((row) => !fresh.has(row.providerId) || !incomingKeys.has(issueKeyOf(row)))
      .map((row) => (fresh.has(row.providerId) ? { ...row, carried: true as const } : row)),
    ...incoming,
  ]
  const warnings = [
    ...(previous?.warnings ?? []).filter(({ providerId }) => !fresh.has(providerId)),
    ...page.warnings.filter(({ providerId }) => fresh.has(providerId)),
  ]
  const isAllFresh = isWhole && stamped.every((id) => fresh.has(id))
  const others = new Set(providerIds.filter((id) => !fresh.has(id)))
  const failures =
    isAllFresh || !previous
      ? {}
      : {
          ...noFailures,
          ...mergeReadCoverage([restrictReadCoverage(previous, others), restrictReadCoverage(page, fresh)]),
        }
  const { cursor, ...base } = isWhole || !previous ? page : previous
  return {
    ...base,
    ...failures,
    issues,
    warnings,
    hasMore: isWhole || !previous ? page.hasMore : previous.hasMore || page.hasMore,
    // The cursor of one provider would leave the others out.
    ...(coverage === 'page' && cursor !== undefined && { cursor }),
  }
}
