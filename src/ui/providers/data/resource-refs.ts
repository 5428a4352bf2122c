/*
 * Converts between the text id of a repository, project or team and its parts, and derives such a
 * reference from the address of an issue or pull request. Both ways end in `refOf`, which puts the
 * id together, so the form of the id is decided there. The installation's address is part of a
 * reference only for self-hosted providers, where the label alone would not tell two installations
 * apart.
 */
import { normalizeBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { repoPathFromWebAddress } from '#common/providers/addresses/repository-pages.ts'
import { installationBaseUrlForItem } from '#common/providers/addresses/item-installation.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import {
  isProviderId,
  isSelfHostedProvider,
  isTrackerProvider,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type { SearchRepository } from '#common/providers/read-requests.ts'
import { joinOwnerAndProject } from '#common/providers/remotes/link-repos.ts'

const resourceKinds = ['repo', 'project', 'team'] as const
/**
 * Derived from the array, so that the type and the check at run time cannot drift apart.
 */
type ResourceKind = (typeof resourceKinds)[number]

/** A repository, project or team of a provider, as pages and addresses name it. */
export interface ProviderResourceRef {
  /** `PROVIDER:KIND:LABEL`, and of a self-hosted provider a colon and its base address. */
  id: string
  providerId: ProviderId
  kind: ResourceKind
  label: string
  /** The address of the installation. */
  address?: string
  repo?: SearchRepository
}

/**
 * Linear is asked for first, because its teams take the place that projects have at the other
 * trackers.
 */
const kindOf = (providerId: ProviderId): ResourceKind =>
  providerId === 'linear' ? 'team' : isTrackerProvider(providerId) ? 'project' : 'repo'

function refOf(providerId: ProviderId, kind: ResourceKind, label: string, address?: string): ProviderResourceRef {
  // An address given for a provider that is not self-hosted is dropped, so the same resource has
  // one id with or without it.
  const installation = address && isSelfHostedProvider(providerId) ? address : undefined
  // Splits at the last slash: `group/sub/app` gives the owner `group/sub` and the name `app`. A
  // label without a slash leaves the name empty, and the reference then has no `repo`.
  const [, owner = '', name = ''] = /^(.+)\/([^/]+)$/.exec(label) ?? []
  return {
    id: [providerId, kind, label, ...(installation ? [installation] : [])].join(':'),
    providerId,
    kind,
    label,
    ...(installation && { address: installation }),
    ...(kind === 'repo' && name && { repo: { owner, name, ...(installation && { installation }) } }),
  }
}

/** @uncalled */
export function parseProviderResourceRef(text: string): ProviderResourceRef | undefined {
  // Only the first two colons separate. What follows them may hold more, as the address of an
  // installation does.
  const [, providerId, kind, rest = ''] = /^([^:]+):([^:]*):(.*)$/s.exec(text) ?? []
  if (!isProviderId(providerId) || !isResourceKind(kind)) return undefined
  if (!isSelfHostedProvider(providerId)) return rest === '' ? undefined : refOf(providerId, kind, rest)
  // Here the label ends at the first colon and the remainder is the address. Without a usable
  // address there is no reference.
  const [, label = '', given] = /^([^:]*):?(.*)$/s.exec(rest) ?? []
  const address = normalizeBaseUrl(given)
  // The id stays as it was given, although the address in it may have been normalized, so it still
  // equals the text that the caller holds.
  return label && address ? { ...refOf(providerId, kind, label, address), id: text } : undefined
}

/**
 * The cast only satisfies `includes`, which takes members of the array. Other strings and
 * undefined give false.
 */
const isResourceKind = (kind: string | undefined): kind is ResourceKind => resourceKinds.includes(kind as ResourceKind)

/** Where an issue or pull request lies. @uncalled */
export function providerResourceRefFor(
  providerId: ProviderId,
  { url, identifier }: { url: string; identifier: string },
): ProviderResourceRef | undefined {
  const address = installationBaseUrlForItem(providerId, { url }, [])
  if (isSelfHostedProvider(providerId) && !address) return undefined
  const kind = kindOf(providerId)
  const { owner, project, repo } = parseItemLink(url, providerId) ?? {}
  const named = owner && repo && `${joinOwnerAndProject(owner, project)}/${repo}`
  // A repository is named by the parsed link or, failing that, by the path of its address.
  // Trackers go by the key: `web-12` gives `WEB`. An identifier that does not start with such a
  // key gives no label, and so no reference.
  const label = kind === 'repo' ? (named ?? repoPathFromWebAddress(url)) : issueKeyProject(identifier)
  return label ? refOf(providerId, kind, label, address) : undefined
}

/** The project in whose words an issue is numbered. */
export const issueKeyProject = (text: string): string | undefined => /^([a-z]\w*)-\d+/i.exec(text)?.[1]?.toUpperCase()
