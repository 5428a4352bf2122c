/*
 * Tries a newly entered token at its provider and sorts the result into verified, rejected,
 * unreachable or unexpected-response. The token is first put into the form of a cloud token, from
 * which a temporary session is made for the integration's own check. The same conversion serves
 * stored tokens when their credential is read.
 */
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import type { TokenVerification } from '#common/providers/provider-summary.ts'
import {
  classifyProviderFailure,
  isTransientProviderFailure,
} from '#backend/providers/clients/core/classify-failure.ts'
import { AuthenticationError, UnexpectedResponseBodyError } from '#backend/providers/clients/core/errors.ts'
import type { CheckedToken } from '../frame/integration-base.ts'
import type { IntegrationService } from '../frame/integration-service.ts'
import { sessionFromCloudToken, type CloudProviderToken } from '../frame/session.ts'
import type { PendingRegistration } from './records.ts'

type EnteredToken = Pick<PendingRegistration, 'providerId' | 'domain' | 'pat' | 'scopes'>

export type TokenCheck = (token: EnteredToken) => Promise<CheckedToken & { verification: TokenVerification }>

/**
 * Ten years of 365 days, or 315,360,000 seconds, given as expiresIn for tokens entered by hand.
 */
const lifetimeSeconds = 10 * 365 * 24 * 3600

export function toCloudToken({ providerId, pat, scopes }: EnteredToken): CloudProviderToken {
  // Trello needs two values, joined by a colon: k1:t1 becomes the app key k1 and the access token
  // t1. The first colon separates them, so later ones stay in the access token.
  const colon = pat.indexOf(':')
  const secret =
    providerId === 'trello' ? { appKey: pat.slice(0, colon), accessToken: pat.slice(colon + 1) } : { accessToken: pat }
  return { ...secret, type: 'pat', expiresIn: lifetimeSeconds, scopes: scopes?.join(',') }
}

/** The site or organization of a token. Jira's integration finds the site's id while it checks the token. */
function resourceOf({ providerId, domain }: EnteredToken) {
  // The domain must be an absolute URL, or the constructor throws. For Azure the path names the
  // organization, so /acme gives acme as id and name.
  const { host, pathname } = new URL(domain)
  if (providerId === 'jira') return { id: '', name: host, url: domain }
  return providerId === 'azure' ? { id: pathname.slice(1), name: pathname.slice(1), url: domain } : undefined
}

export async function checkToken(
  service: Pick<IntegrationService, 'checkToken'>,
  token: EnteredToken,
): ReturnType<TokenCheck> {
  const id = integrationIdOf(token.providerId)!
  const connection = {
    id: 'token-check',
    provider: token.providerId,
    domain: token.domain,
    resource: resourceOf(token),
  }
  try {
    const { accountId, accountName, scopes, resource } = await service.checkToken(
      id,
      sessionFromCloudToken(id, connection, toCloudToken(token)),
    )
    // A resource found during the check wins over the one derived from the domain.
    return { accountId, accountName, scopes, resource: resource ?? connection.resource, verification: 'verified' }
  } catch (err) {
    const failure = classifyProviderFailure(err)
    // A web page is what any wrong address answers. Only Azure DevOps means a refused token by it.
    const original = AuthenticationError.is(err) ? err.original : err
    const isWrongAddress = original instanceof UnexpectedResponseBodyError && !token.providerId.startsWith('azure')
    // A web page in place of data, met outside Azure, does not condemn the token, even when the
    // failure was classed as authentication.
    if (failure === 'authentication' && !isWrongAddress) return { verification: 'rejected' }
    // Unreachable means that a later check may succeed, so a cloud-bound token can wait. Anything
    // else is reported as unexpected.
    const isAway = failure === 'network' || failure === 'rate-limit' || isTransientProviderFailure(err)
    return { verification: isAway ? 'unreachable' : 'unexpected-response' }
  }
}
