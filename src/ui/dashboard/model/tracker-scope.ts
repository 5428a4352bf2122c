/*
 * Derives from an issue's address a key for the place it belongs to, so that issues of one site or
 * organization share a key. Each provider has its own rule, and an address that doesn't fit it
 * gives undefined.
 */
import {
  azureOrganizationOfHost,
  cloudTrackerOfHost,
  isAzureCloudHost,
  isAzureSshHost,
} from '#common/providers/addresses/hosts.ts'
import { isJiraProvider, type ProviderId } from '#common/providers/provider-ids.ts'

/** The site or organization that an issue's address belongs to, as a key. */
export function issueTrackerScopeFromUrl(provider: ProviderId, text: string): string | undefined {
  const url = URL.parse(text)
  if (!url || !/^https?:$/.test(url.protocol)) return undefined
  const { origin, hostname } = url
  // Decoded only after the split, so an encoded slash stays inside its segment.
  const segments = url.pathname.split('/').filter(Boolean).map(decode)
  if (provider === 'jira') {
    if (!hostname.includes('.')) return undefined
    if (cloudTrackerOfHost(hostname) === 'jira') return origin
  }
  if (isJiraProvider(provider)) return jiraSite(origin, segments)

  const first = segments[0]?.trim().toLowerCase()
  if (provider === 'linear') {
    return cloudTrackerOfHost(hostname) === 'linear' && first ? `${origin}:${first}` : undefined
  }
  if (provider !== 'azure' || !isAzureCloudHost(hostname) || isAzureSshHost(hostname)) return undefined
  return azureOrganizationOfHost(hostname) ?? (first || undefined)
}

/** A server may stand below a path, which ends where Jira's own begins. */
function jiraSite(origin: string, segments: readonly string[]): string | undefined {
  const words = segments.map((segment) => segment.toLowerCase())
  // The path /tools/browse/AB-1 ends at index 1, so the key is the origin with /tools. "core" and
  // "software" count only when "projects" follows later, since a server's own path may contain
  // these words.
  const end = words.findIndex(
    (word, index) =>
      word === 'browse' || ((word === 'core' || word === 'software') && words.indexOf('projects', index + 1) > index),
  )
  if (end < 0) return undefined
  return [origin, ...segments.slice(0, end)].join('/')
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}
