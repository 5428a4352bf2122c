/*
 * Turns a git remote and an account number into an Authorization header and the address it is
 * limited to. The token source supplies connections and tokens, while the catalogue supplies
 * account and organization names and helps choose the first candidate. Candidates are narrowed by
 * host, then by organization, and only the chosen one has its token read. A remote that fails at
 * any of these steps yields undefined.
 */
import { normalizeBaseUrl, rawSegments } from '#common/providers/addresses/base-urls.ts'
import { azureOrganizationOfHost } from '#common/providers/addresses/hosts.ts'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderCatalogue } from '../connections/catalogue.ts'
import { pickTokenCandidate, selectProviderCandidatesForHost } from './token-choice.ts'
import type { CloudProviderTokenSource } from './token-source.ts'

export interface ProviderGitCredential {
  /** The complete header line. */
  header: string
  /** The address below which git sends the header. */
  urlScope: string
}

const gitUserNames: Partial<Record<ProviderId, string>> = {
  github: 'x-access-token',
  githubEnterprise: 'x-access-token',
  gitlab: 'oauth2',
  gitlabSelfHosted: 'oauth2',
  bitbucket: 'x-token-auth',
  bitbucketServer: 'x-token-auth',
  azure: 'pat',
  azureDevopsServer: 'pat',
}

interface Neighbours {
  source: CloudProviderTokenSource
  catalogue: Pick<ProviderCatalogue, 'listProviders' | 'listedConnections' | 'readConnectionFor'>
  logger: ScopedLogger
}

export function createProviderGitCredentialLookup({ source, catalogue, logger }: Neighbours) {
  return async (remote: string, account: number): Promise<ProviderGitCredential | undefined> => {
    const url = URL.parse(remote.includes('://') ? remote : `https://${remote}`)
    const list = url?.protocol === 'https:' ? await source.listConnections() : undefined
    if (!url || list?.kind !== 'ok') return undefined
    const found = selectProviderCandidatesForHost(url.host, list.connections, Object.keys(gitUserNames), {
      requireSingleInstallation: true,
      accepts: (domain, provider) =>
        !domain || matchRemoteUrlToConnections([{ domain }], url.href, provider).length > 0,
    })
    if (!found?.candidates.length) return undefined
    const { providerId } = found
    // The result is dropped. The call comes first because `connectionOf` and `pickTokenCandidate`
    // then use the catalogue without waiting.
    await catalogue.listProviders()
    const connectionOf = (tokenId: string) =>
      catalogue.listedConnections(providerId).find((each) => each.tokenId === tokenId)

    // A personal token of Azure DevOps holds for one organization.
    const organization =
      providerId === 'azure'
        ? (azureOrganizationOfHost(url.host) ?? rawSegments(url.pathname)[0]?.toLowerCase())
        : undefined
    // A connection whose organization isn't known stays in; only a known, different one rules it
    // out.
    const candidates = found.candidates.filter(
      ({ tokenId }) => !organization || (connectionOf(tokenId)?.resourceName ?? organization) === organization,
    )
    const first = pickTokenCandidate(providerId, candidates, catalogue)
    const ordered = first ? [first, ...candidates.filter((each) => each !== first)] : []
    // With two candidates, account 0 gets the preferred one, and 1, 2 and above get the other. An
    // empty list gives undefined.
    const candidate = ordered[account] ?? ordered.at(-1)
    const token = candidate && (await source.readToken(candidate.tokenId))
    const base = candidate?.domain ? normalizeBaseUrl(candidate.domain) : url.origin
    if (!candidate || !token || !base?.startsWith('https://')) return undefined

    logger
      .child('provider-git-credential')
      .debug('resolved provider credential for clone', { host: url.host, provider: providerId })
    const pair = userAndToken(providerId, token, connectionOf(candidate.tokenId)?.accountName)
    // In the remote's own spelling, since git compares paths exactly.
    const basePath = url.pathname.slice(0, base.length - new URL(base).origin.length)
    return {
      header: `Authorization: Basic ${Buffer.from(pair).toString('base64')}`,
      urlScope: `${url.origin}${basePath}/`,
    }
  }
}

function userAndToken(
  providerId: ProviderId,
  { accessToken, type }: { accessToken: string; type?: string },
  accountName: string | undefined,
) {
  // A Bitbucket personal token may be stored as name and token together. `ada:t1` is cut at the
  // first colon, and `t1` is sent under the fixed user name.
  if (providerId === 'bitbucket' && type === 'pat' && accessToken.includes(':')) {
    return `x-bitbucket-api-token-auth:${accessToken.slice(accessToken.indexOf(':') + 1)}`
  }
  // Bitbucket Data Center takes a person's token only with that person's name.
  return `${(providerId === 'bitbucketServer' ? accountName : undefined) ?? gitUserNames[providerId]}:${accessToken}`
}
