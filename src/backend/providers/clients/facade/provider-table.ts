import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { azureRows } from '../azure/table-rows.ts'
import { bitbucketRows } from '../bitbucket/table-rows.ts'
import { gitHubRows } from '../github/table-rows.ts'
import { gitLabRows } from '../gitlab/table-rows.ts'
import { trackerRows } from '../trackers/table-rows.ts'
import type { ProviderTableRow } from './table-row.ts'

/** What each provider supports. The rows are written beside the clients that must fulfil them. */
export const providerTable: Readonly<Record<IntegrationId, ProviderTableRow>> = {
  ...azureRows,
  ...bitbucketRows,
  ...gitHubRows,
  ...gitLabRows,
  ...trackerRows,
}
