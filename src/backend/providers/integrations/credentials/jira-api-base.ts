import { PromiseCache } from '#common/collections/promise-cache.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { cloudTrackerOfHost } from '#common/providers/addresses/hosts.ts'
import { isPersonalToken, type TokenInfo } from '#backend/providers/clients/core/token.ts'

const atlassianApiUrl = 'https://api.atlassian.com'
const cloudIdLifetimeMs = 3_600_000

interface JiraApiBaseServices<Token> {
  authedGet(url: string, token: Token): Promise<Response>
  /** Sends a request without a token. */
  get(url: string): Promise<Response>
}

/**
 * Finds the base address of a Jira site's REST API. Jira Cloud is reached through Atlassian's API host, with the site's
 * cloud id.
 */
export function createJiraApiBaseResolver<Token extends Pick<TokenInfo, 'type'>>(services: JiraApiBaseServices<Token>) {
  const cloudIds = new PromiseCache<string, string | undefined>({ createTTL: cloudIdLifetimeMs, capacity: 64 })

  async function findAmongResources(origin: string, token: Token): Promise<string | undefined> {
    const response = await services.authedGet(`${atlassianApiUrl}/oauth/token/accessible-resources`, token)
    const resources = await readJson(response)
    if (response.status === 401 || response.status === 403) return undefined
    if (!response.ok) throw new Error(`accessible-resources answered ${response.status}`)
    if (!Array.isArray(resources)) throw new Error('accessible-resources answered no list')
    const isSite = (resource: unknown) => URL.parse(textOf(recordOf(resource)?.url) ?? '')?.origin === origin
    return resources
      .filter(isSite)
      .map((resource) => textOf(recordOf(resource)?.id))
      .find(Boolean)
  }

  /** Asks a site for its id, which it tells anybody. Needed because a personal token can't list its resources. */
  async function askSite(site: URL): Promise<string | undefined> {
    if (site.protocol !== 'https:' || cloudTrackerOfHost(site.host) !== 'jira') return undefined
    const response = await services.get(`${site.origin}/_edge/tenant_info`)
    const tenant = await readJson(response)
    if (!response.ok && response.status !== 404) throw new Error(`tenant_info answered ${response.status}`)
    return textOf(recordOf(tenant)?.cloudId)
  }

  return async (
    site: { url: string | URL; base: string },
    providerId: 'jira' | 'jiraServer',
    token: Token,
  ): Promise<string | undefined> => {
    if (providerId === 'jiraServer') return site.base
    const url = URL.parse(site.url)
    if (!url) return undefined
    const cloudId = await cloudIds.getOrCreate(url.origin, async (entry) => {
      const found = await (isPersonalToken(token) ? askSite(url) : findAmongResources(url.origin, token))
      // Another token may well see the site.
      if (!found) entry.invalidate()
      return found
    })
    return cloudId && `${atlassianApiUrl}/ex/jira/${encodeURIComponent(cloudId)}`
  }
}

const readJson = (response: Response): Promise<unknown> => response.json().catch(() => undefined)
