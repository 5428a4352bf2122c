import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'

/** An address as a page shows it, before it is known whether the task holds it. */
export interface ShownLink {
  url: string
  kind: LinkResource['linkKind']
  title?: string | null | undefined
  identifier?: string | null | undefined
  headBranch?: string | null | undefined
  providerId?: string | null | undefined
  /** The state of a pull request, as far as it is known. */
  status?: string | null | undefined
  /** The link belongs to a branch of the task, whether or not somebody has added it. */
  foundByBranch?: boolean | undefined
  /** It isn't known yet what the link leads to. */
  kindResolving?: boolean | undefined
}

export type LinkBinding =
  | {
      kind: 'unbound'
      url: string
      linkKind: LinkResource['linkKind']
      title: string | null
      identifier: string | null
      headBranch: string | null
      provider: string | null
    }
  | {
      kind: 'bound'
      resource: LinkResource
      /** The task holds the item under other addresses too. */
      equivalents?: LinkResource[]
      foundByBranch?: true
      pending?: true
    }

/** What the task holds of a link. */
export function bindLink(link: ShownLink, resources: readonly TaskResourceRecord[]): LinkBinding {
  const { foundByBranch, headBranch, identifier, kind: linkKind, kindResolving, providerId, title, url } = link
  const key = linkUrlKey(url, linkKind)
  const [resource, ...equivalents] = resources.filter(
    (each): each is LinkResource => each.kind === 'link' && linkUrlKey(each.url, each.linkKind) === key,
  )
  if (!resource) {
    const names = { title: title ?? null, identifier: identifier ?? null, headBranch: headBranch ?? null }
    return { kind: 'unbound', url, linkKind, ...names, provider: providerId ?? null }
  }
  return {
    kind: 'bound',
    resource: {
      ...resource,
      url: url || resource.url,
      title: title ?? resource.title,
      identifier: identifier ?? resource.identifier,
      headBranch: headBranch ?? resource.headBranch,
      provider: providerId || resource.provider,
    },
    ...(equivalents.length > 0 && { equivalents }),
    ...(foundByBranch && { foundByBranch }),
    ...(kindResolving && { pending: true }),
  }
}
