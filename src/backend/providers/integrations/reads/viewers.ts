import { isCancellation } from '#common/async/cancellation.ts'
import { isAzureIntegration } from '#common/providers/integration-ids.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { Account } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { IntegrationBase } from '../frame/integration-base.ts'
import { setViewer } from '../git-host/pull-request-mapper.ts'

/**
 * Finds the current user. Undefined when that fails, because rows are useful without it. On Azure DevOps a person has
 * another id in every organization, so only its own hooks can tell.
 */
export async function findViewer(
  integration: IntegrationBase,
  connectionId: string | undefined,
): Promise<Account | undefined> {
  if (isAzureIntegration(integration.id)) return undefined
  try {
    return await integration.getCurrentAccount({ connectionId })
  } catch (error) {
    if (isCancellation(error)) throw error
    return undefined
  }
}

/** Adds the current user to rows that lack it. */
export async function addViewers(
  integration: IntegrationBase,
  connectionId: string | undefined,
  rows: readonly PullRequest[],
) {
  const unaware = rows.filter(({ viewer, viewerUnresolved }) => !viewer && !viewerUnresolved)
  const viewer = unaware.length > 0 ? await findViewer(integration, connectionId) : undefined
  if (viewer) for (const row of unaware) setViewer(row, viewer)
}

export function withViewer(issues: Issue[], account: Account | undefined): Issue[] {
  if (!account) return issues
  const { provider: _, ...viewer } = account
  return issues.map((issue) => (issue.viewer || issue.viewerUnresolved ? issue : { ...issue, viewer }))
}
