import { mergeReadCoverage, type ReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ListAnswer, PageAnswer, SearchOutcome } from '#common/providers/read-answers.ts'
import type { PageAnswer as IntegrationPage } from '#backend/providers/integrations/reads/paging.ts'
import type { NormalizedRows } from '../records/model-fields.ts'
import { distinctWarnings, pageReadWarnings, warnedProviders } from '../records/warnings.ts'
import { coverageOfTarget, type ConnectionTarget } from './read-targets.ts'

/** A page of issues or of pull requests. Its rows have no common name yet. */
export interface RowPage<Row> extends PageAnswer, SearchOutcome {
  rows: Row[]
  /** How many items could not be made into rows. */
  dropped?: number
  /** Whether nothing was read, so that the same page must be requested again. */
  isRetried?: boolean
}

export const emptyRowPage = <Row>(currentPage = 1): RowPage<Row> => ({
  rows: [],
  warnings: [],
  page: { currentPage, itemsPerPage: 0 },
  hasMore: false,
})

/** The answer of a read that was overtaken. It counts as failed, so that nobody takes it for an empty list. */
export const staleList: ListAnswer = { warnings: [], fetchFailed: true, stale: true }

export const staleRowPage = <Row>(currentPage = 1): RowPage<Row> => ({
  ...emptyRowPage<Row>(currentPage),
  ...staleList,
})

export const failedRowPage = <Row>(
  target: ConnectionTarget,
  warning: ProviderWarning,
  currentPage = 1,
): RowPage<Row> => ({
  ...emptyRowPage<Row>(currentPage),
  warnings: [warning],
  ...coverageOfTarget(target, 'failed'),
  isRetried: true,
})

export function nameRows<Field extends string, Page extends RowPage<unknown>>(
  field: Field,
  { rows, dropped: _, isRetried: __, ...page }: Page,
) {
  return { ...({ [field]: rows } as Record<Field, Page['rows']>), ...page }
}

/** Makes a page of one connection's rows, with its warnings and its coverage. */
export function toRowPage<Row>(
  target: ConnectionTarget,
  read: IntegrationPage<unknown>,
  { rows, dropped }: NormalizedRows<Row>,
): RowPage<Row> {
  const warnings = pageReadWarnings(read, target.providerId, dropped)
  const hasGap =
    (read.fetchFailed || read.unexpectedGap || dropped > 0) && !warnedProviders(warnings).has(target.providerId)
  const outcome = !hasGap ? 'ok' : rows.length === 0 ? 'failed' : 'incomplete'
  const { limit, totalCount } =
    read.warnings.find(({ omission }) => omission?.kind === 'provider-limit')?.omission ?? {}
  return {
    rows,
    warnings,
    page: read.page,
    hasMore: read.hasMore,
    ...(read.cursor !== undefined && { cursor: read.cursor }),
    ...(limit !== undefined && { omissionLimit: limit }),
    ...(totalCount !== undefined && { omissionTotalCount: totalCount }),
    ...coverageOfTarget(target, outcome),
    dropped,
    isRetried: read.requestFailed === true && read.items.length === 0 && !read.hasMore,
  }
}

export function joinAnswers(answers: readonly ListAnswer[]): ReadCoverage & { warnings: ProviderWarning[] } {
  return { warnings: distinctWarnings(...answers.map(({ warnings }) => warnings)), ...mergeReadCoverage(answers) }
}
