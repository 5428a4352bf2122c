/*
 * Maps a stored link to a preview from the data at hand, without a request: some facts are copied
 * from the resource, owner and repository are read from its address, and fields it can't supply
 * are null.
 */
import { parseProviderItemUrl } from '#common/providers/addresses/item-urls.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'

/** The known facts of a linked pull request or issue, shown while the rest is read. */
export interface LinkPreview {
  id: string
  kind: 'issue' | 'pr'
  url: string
  /** `#12`, or the address of an item without a number. */
  ref: string
  identifier: string | null
  title: string | null
  status: string | null
  /** Only for issues. */
  statusCategory?: string
  repo: { owner?: string; name?: string } | null
  providerId: string
  headBranch: string | null
  review: null
  updatedAt: null
  labels: null
  author: null
  baseBranch: null
  resolving: false
}

/**
 * An identifier made only of digits gets a hash, so `12` becomes `#12`, while `ABC-12` stays as it
 * is; a null or empty one gives way to the address.
 */
export function linkResourceToPreview(resource: LinkResource & { linkKind: 'issue' | 'pr' }): LinkPreview {
  const { linkKind: kind, url, identifier, title, provider, headBranch, merged, draft, providerState = {} } = resource
  // `new URL` throws on an address it can't parse, hence the check before it. Without a provider
  // or a valid address both names stay undefined, and `repo` becomes null.
  const { owner, repo } = provider && URL.canParse(url) ? parseProviderItemUrl(new URL(url), provider) : {}
  const { category: statusCategory } = providerState
  return {
    id: `${kind}:${url}`,
    kind,
    url,
    ref: identifier ? identifier.replace(/^(?=\d+$)/, '#') : url,
    identifier,
    title,
    status: kind === 'pr' ? pullRequestStatus({ state: resource.status, merged, draft }) : resource.status,
    ...(kind === 'issue' && typeof statusCategory === 'string' && { statusCategory }),
    repo: owner || repo ? { ...(owner && { owner }), ...(repo && { name: repo }) } : null,
    providerId: provider ?? '',
    headBranch,
    review: null,
    updatedAt: null,
    labels: null,
    author: null,
    baseBranch: null,
    resolving: false,
  }
}
