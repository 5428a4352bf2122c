import type { Fetch } from '#backend/account/account-http.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'
import { createModelEndpoints, type ModelEndpoints } from '#backend/sync/ai/model-endpoints.ts'
import { recordAiQuotaNotice } from '#backend/tasks/naming/ai-quota-notice.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours {
  events: BackendEventEmitter
  accounts: ReturnType<typeof createAccountServices>
  fetch: Fetch
}

/** Where Orvane's own model calls go. Without an endpoint, none is made. */
export function createModelServices(
  { db, logger, makerServices, secrets }: ServiceContext,
  { events, accounts, fetch }: Neighbours,
): ModelEndpoints {
  const log = logger.child('model')
  const getOrgId = () => accounts.activeOrganization.orgId()
  const settings = createSettingsWriter({ db, events })
  const quotaNotice = recordAiQuotaNotice({
    db,
    events,
    settings,
    logger: log,
    aiCredits: accounts.aiCredits,
    getOrgId,
  })
  return createModelEndpoints({
    db,
    secrets,
    makerServices,
    fetch,
    log,
    getOrgId,
    getAccessToken: () => accounts.holders.getAccessToken()?.reveal(),
    onError: quotaNotice.observe,
    onCall: (record) => log.debug('model call', { ...record }),
  })
}
