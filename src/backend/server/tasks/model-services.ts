import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createHttpClient } from '#backend/providers/clients/core/http-client.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'
import { createModelEndpoints, type ModelEndpoints } from '#backend/sync/ai/model-endpoints.ts'
import { recordAiQuotaNotice } from '#backend/tasks/naming/ai-quota-notice.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours {
  events: BackendEventEmitter
  accounts: ReturnType<typeof createAccountServices>
}

/** The limit for an answer of a model, which may think about a large change for minutes. */
const answerLimitMs = 10 * 60_000

/** Creates the service through which Orvane itself asks models. Without an endpoint, none is asked. */
export function createModelServices(
  { db, logger, makerServices, secrets, onRelease }: ServiceContext,
  { events, accounts }: Neighbours,
): ModelEndpoints {
  const log = logger.child('model')
  const httpClient = createHttpClient({ env: process.env, timeoutMs: answerLimitMs })
  onRelease(() => httpClient[Symbol.asyncDispose]())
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
    fetch: httpClient.fetch,
    log,
    getOrgId,
    getAccessToken: () => accounts.holders.getAccessToken()?.reveal(),
    onError: quotaNotice.observe,
    onCall: (record) => log.debug('model call', { ...record }),
  })
}
