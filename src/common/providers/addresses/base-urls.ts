import { isPathPrefixedProvider } from '../provider-ids.ts'
import { normalizeHost, parseDomain } from './hosts.ts'

/** What tells where a connection's installation lies. */
export interface ConnectionAddress {
  domain?: string
  baseUrl?: string
}

export const trimTrailingSlashes = (path: string): string => path.replace(/(?<!\/)\/+$/, '')

/** The address of an installation: origin and context path, without a closing slash. Nothing for what can't be one. */
export function normalizeBaseUrl(text: string | undefined): string | undefined {
  const url = text?.trim() && !/[?#\\\p{Cc}]/u.test(text.trim()) ? parseDomain(text) : undefined
  return url && `${url.protocol}//${normalizeHost(url.host)}${trimTrailingSlashes(url.pathname)}`
}

export const connectionBaseUrl = ({ baseUrl, domain }: ConnectionAddress): string | undefined =>
  normalizeBaseUrl(baseUrl) ?? normalizeBaseUrl(domain)

/** The form in which a provider's paths are compared. Azure DevOps Server and Bitbucket Data Center ignore case. */
export function normalizeContextPath(providerId: string, path: string): string {
  const spelt = trimTrailingSlashes(path).replace(/%[\da-f]{2}/gi, (escape) => escape.toUpperCase())
  return isPathPrefixedProvider(providerId) ? spelt.toLowerCase() : spelt
}

/** Two connections with the same key are one installation. The key is itself a base URL. */
export function installationKey(providerId: string, baseUrl: string | undefined): string | undefined {
  const normal = normalizeBaseUrl(baseUrl)
  if (!normal) return undefined
  const { origin, pathname } = new URL(normal)
  return origin + normalizeContextPath(providerId, pathname)
}

export const installationOf = (providerId: string, connection: ConnectionAddress): string | undefined =>
  installationKey(providerId, connectionBaseUrl(connection))

/** Names one installation among those of all providers. */
export const connectionKey = (providerId: string, baseUrl: string): string =>
  `${providerId}|${installationKey(providerId, baseUrl) ?? baseUrl}`

/** Compares by the text alone. `base` has no closing slash. */
export const startsWithPath = (path: string, base: string): boolean =>
  base === '' || path === base || path.startsWith(`${base}/`)

/** Whether a path lies within the base. Refuses one that would leave it once a server has decoded and resolved it. */
export function pathIsWithinBase(path: string, basePath: string): boolean {
  const base = trimTrailingSlashes(basePath)
  if (!startsWithPath(path, base)) return false
  const [decodedBase, rest] = [decodeSegment(base), decodeSegment(path.slice(base.length))]
  if (decodedBase === undefined || rest === undefined || /%[\da-f]{2}/i.test(rest)) return false
  return startsWithPath(resolvePath(decodedBase + rest), trimTrailingSlashes(resolvePath(decodedBase)))
}

function resolvePath(path: string): string {
  const url = new URL('https://host.invalid')
  url.pathname = path.replaceAll('\\', '/')
  return url.pathname
}

/** The decoded segment; undefined for a text with a broken escape. */
export function decodeSegment(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment)
  } catch {
    return undefined
  }
}

export const rawSegments = (path: string): string[] => path.split('/').filter(Boolean)

/** A decoded segment that would change the shape of a path that it is put into. */
export const isRefusedSegment = (segment: string): boolean =>
  segment === '.' || segment === '..' || /[/\\\p{Cc}]/u.test(segment)

/** The decoded, non-empty segments of a path; nothing when one can't be decoded or is refused. */
export function pathSegments(path: string): string[] | undefined {
  const segments = rawSegments(path).map(decodeSegment)
  return segments.every((segment) => segment !== undefined && !isRefusedSegment(segment))
    ? (segments as string[])
    : undefined
}
