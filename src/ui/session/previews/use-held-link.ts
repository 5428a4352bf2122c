/*
 * Turns what a task's item holds, either a link resource or a pull request found by its branch,
 * into the one link shape that previews take. The hook then lets that link through only if a
 * preview lookup exists for it and its provider is connected.
 */
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { linkLabel } from '#ui/work/rows/resource-label.ts'
import type { HeldItem } from '../tips/item-tip.tsx'
import type { FoundPullRequest } from '#ui/work/rows/resource-rows.tsx'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import type { ShownLink } from '#ui/providers/previews/link-binding.ts'
import { previewLookupOf } from '#ui/providers/previews/preview-lookup.ts'

/** The link of a task's item, when a connected host can tell more about it. */
export function useHeldLink(item: HeldItem | undefined): ShownLink | undefined {
  const { data: providers } = useProvidersQuery()
  const link =
    item && 'resource' in item && item.resource.kind === 'link'
      ? toShownLink(item.resource)
      : item && 'branchPr' in item
        ? toFoundLink(item.branchPr)
        : undefined
  if (!link || !previewLookupOf(link)) return undefined
  // Until the providers are loaded the answer is undefined, so a link can appear with a later
  // render.
  return providers?.some(({ id, connected }) => connected && id === link.providerId) ? link : undefined
}

export function toShownLink(link: LinkResource): ShownLink {
  const { headBranch, identifier, linkKind: kind, provider: providerId, status, url } = link
  return { url, kind, title: linkLabel(link), identifier, headBranch, providerId, status }
}

/**
 * The fields not named here gather in `marks`, from which the status is worked out.
 */
function toFoundLink({ providerId, url, title, number, headBranch, ...marks }: FoundPullRequest): ShownLink {
  const facts = { title, identifier: String(number), headBranch, status: pullRequestStatus(marks), foundByBranch: true }
  return { url, kind: 'pr', providerId, ...facts }
}
