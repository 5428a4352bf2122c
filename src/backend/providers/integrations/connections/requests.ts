/*
 * Turns the untyped body of a request to add or move a provider connection into a typed value, or
 * into a refusal with a single reason. A body that isn't a record counts as an empty one, so it is
 * refused by the first check instead of causing an exception. The checks run in order and the
 * first that fails decides the reason. A new connection's address is normalised on the way, and
 * the value carries that form, not the text that was entered.
 */
import { isOptional, isText, isTextOrNull } from '#common/json/checks.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { normalizeBaseUrl, pathSegments } from '#common/providers/addresses/base-urls.ts'
import { azureOrganizationOfHost, cloudProviderOfHost, cloudTrackerOfHost } from '#common/providers/addresses/hosts.ts'
import { integrationIdOf, publicDomainOf } from '#common/providers/integration-ids.ts'
import { isProviderId, isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { MoveRequest, RegistrationRefusal, RegistrationRequest } from '#common/providers/registration.ts'

type Validated<Value> = { ok: true; value: Value } | RegistrationRefusal

export const refusal = (reason: RegistrationRefusal['reason']): RegistrationRefusal => ({ ok: false, reason })

const isStorage = (value: unknown) => value === 'cloud' || value === 'local'

/**
 * Checks the data of a new connection. Public services accept a personal token only where no account service signs in
 * to them.
 */
export function validateSelfHostedRegistration(
  body: unknown,
  takesPublicKinds = false,
): Validated<RegistrationRequest> {
  const { providerId, domain: address, pat, ...rest } = isRecord(body) ? body : {}
  const { expectedAccountId, reconnectTokenId, expectedExistingTokenId, storage } = rest
  if (!isProviderId(providerId) || !integrationIdOf(providerId)) return refusal('invalid-provider')
  if (!isSelfHostedProvider(providerId) && !takesPublicKinds) return refusal('invalid-provider')
  const domain = isText(address) ? registrationDomain(providerId, address) : undefined
  if (!domain) return refusal('invalid-url')
  if (!isText(pat) || pat.trim() === '') return refusal('missing-pat')
  // Only visible ASCII passes, so a token with a blank or line break around it is refused, not
  // trimmed. A Trello token needs text on both sides of its first colon: `a:b` passes, `:b` and
  // `a:` don't.
  if (/[^!-~]/.test(pat) || (providerId === 'trello' && !/^[^:]+:./.test(pat))) return refusal('invalid-pat')
  if (!textOf(expectedAccountId)) return refusal('account-changed')
  const isWellFormed =
    isOptional(reconnectTokenId, isText) &&
    isOptional(expectedExistingTokenId, isTextOrNull) &&
    isOptional(storage, isStorage)
  if (!isWellFormed) return refusal('invalid-provider')
  // Leaves out absent options but keeps a null `expectedExistingTokenId`, so that null and absent
  // stay distinct.
  const given = Object.entries({ reconnectTokenId, expectedExistingTokenId, storage }).filter(
    ([, v]) => v !== undefined,
  )
  const value = { providerId, domain, pat, expectedAccountId: String(expectedAccountId), ...Object.fromEntries(given) }
  return { ok: true, value }
}

/** The path that follows an installation's own address when somebody enters that of its API. */
const apiPath = /\/(?:api\/v[34]|rest\/api\/(?:[\d.]+|latest))$/

/**
 * The base address of a new connection. For a public service it must be that service's own, so that no request takes
 * its token elsewhere.
 */
function registrationDomain(providerId: ProviderId, address: string): string | undefined {
  const base = normalizeBaseUrl(address)
  // A self-hosted base ending in `/git/api/v4` is cut to `/git`. An address that can't be
  // normalised ends here as undefined.
  if (!base || isSelfHostedProvider(providerId)) return base?.replace(apiPath, '')
  const { host, pathname } = new URL(base)
  if ((cloudProviderOfHost(host) ?? cloudTrackerOfHost(host)) !== providerId) return undefined
  if (providerId === 'jira') return `https://${host}`
  // The assertion holds because the validator has already refused providers without an integration
  // id.
  const publicAddress = `https://${publicDomainOf(integrationIdOf(providerId)!)}`
  if (providerId !== 'azure') return publicAddress
  // The host's organization wins over the path. Otherwise `/MyOrg/app` yields `myorg`, and the
  // rest of the path is dropped.
  const organization = azureOrganizationOfHost(host) ?? pathSegments(pathname)?.[0]
  return organization && /^[a-z\d-]+$/i.test(organization)
    ? `${publicAddress}/${organization.toLowerCase()}`
    : undefined
}

export function validateSelfHostedMove(body: unknown): Validated<MoveRequest> {
  const { providerId, tokenId, storage, expectedAccountId } = isRecord(body) ? body : {}
  // Public services are refused here without exception, unlike at registration.
  if (!isSelfHostedProvider(providerId) || !isText(tokenId) || !tokenId || !isStorage(storage)) {
    return refusal('invalid-provider')
  }
  if (!isText(expectedAccountId) || !expectedAccountId) return refusal('account-changed')
  return { ok: true, value: { providerId, tokenId, storage, expectedAccountId } }
}
