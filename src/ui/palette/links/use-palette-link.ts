/*
 * Follows a typed link or path from its text to the palette's rows. The text is classified first;
 * its target then goes through the to-dos already at hand, a request to the provider or a search
 * on disk, depending on its kind. What these know at each render is merged into one resolved
 * target, from which the rows are worked out anew. Hooks run on every render whatever the target
 * is, so a lookup that isn't needed is given undefined instead of being skipped.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { useLocateFile } from '#ui/changes/files/disk/use-locate-file.ts'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/work/items/items.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { providerIssueQuery, providerPullRequestQuery } from '#ui/providers/data/item-queries.ts'
import { useProviderAccess } from '#ui/work/hosts/provider-access.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { todoEntryOf } from '../files/palette-todos.ts'
import { rankPaletteTasks, type PaletteTaskItem } from '#common/task-query/rank-tasks.ts'
import type { TodoEntry } from '../ranking/rank-todos.ts'
import { classifyPaletteLink, type PaletteLinkTarget } from './classify-link.ts'
import { paletteLinkRows, type PaletteLinkRows, type ResolvedLinkTarget } from './link-rows.ts'

export interface PaletteLink extends PaletteLinkRows {
  /** Where it leads is still looked up. */
  pending: boolean
}

export interface TypedLink {
  target: ReturnType<typeof classifyPaletteLink>
  /** The key of a linked issue or pull request: tasks that hold it come first, and to-dos aren't searched for it. */
  linkedKey: string | undefined
}

/** The link or path that was pasted. */
export function useTypedLink(query: string): TypedLink {
  const { data: providers = [] } = useProvidersQuery()
  // Access that isn't known yet counts as none, since anything but true is passed on as false.
  const target = classifyPaletteLink(query, providers, useProviderAccess() === true)
  const linkedKey = target?.kind === 'provider' ? linkUrlKey(target.url, target.pasted.kind) : undefined
  return { target, linkedKey }
}

/** Where it leads. */
export function usePaletteLink(
  { target, linkedKey }: TypedLink,
  todos: readonly TodoEntry[],
  tasks: readonly PaletteTaskItem[],
): PaletteLink {
  const cached = target?.kind === 'provider' ? todos.find((entry) => isSameItem(entry, target.url)) : undefined
  // A to-do found in the list spares the request: its target is withheld, which disables the
  // query.
  const lookup = useItemLookup(target?.kind === 'provider' && !cached ? target : undefined)
  const { location, error: locateError } = useLocateFile(target?.kind === 'path' ? target.path : undefined)

  const resolve = (): ResolvedLinkTarget | undefined => {
    if (target?.kind === 'provider') return { ...target, ...(cached && { cached }), ...(lookup && { lookup }) }
    if (target?.kind !== 'path') return target
    // Without a location, be it still sought or failed, the kind falls back to 'other' and so to
    // 'unknown', which gives no rows. The cast merely satisfies the type, for the value may be any
    // of the three.
    const status = { file: 'file', directory: 'folder', other: 'unknown' }[location?.kind ?? 'other'] as 'file'
    return {
      ...target,
      status,
      resolvedPath: location?.path ?? target.path,
      insideKnownRoot: location?.container !== undefined,
    }
  }
  return {
    ...paletteLinkRows(resolve(), {
      hasLocalTask: target?.kind === 'orvane' && rankPaletteTasks(target.url, tasks).length > 0,
      linkedTask: linkedKey !== undefined && tasks.some(({ linkKeys }) => linkKeys.includes(linkedKey)),
    }),
    pending: target?.kind === 'path' ? location === undefined && !locateError : lookup?.status === 'loading',
  }
}

/**
 * Both addresses are reduced to keys with the entry's own kind, so different spellings of one item
 * can match.
 */
const isSameItem = ({ url, item }: TodoEntry, link: string) =>
  url !== undefined && linkUrlKey(url, item.kind) === linkUrlKey(link, item.kind)

type ProviderTarget = Extract<PaletteLinkTarget, { kind: 'provider' }>

/** Asks its host for an item that no list holds. */
function useItemLookup(target: ProviderTarget | undefined) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const pasted = target?.pasted
  const { data, isError } = useQuery({
    queryKey: ['paletteLink', target?.url],
    // Null stands for an item that wasn't found. It must not be undefined, which the query library
    // refuses as a result and which means "no answer yet" below.
    async queryFn(): Promise<DashboardItem | null> {
      if (pasted?.kind === 'issue' && pasted.lookup) {
        const issue = await queryClient.fetchQuery(providerIssueQuery(client, pasted.lookup))
        return issue && dashboardItemFromIssue({ providerId: pasted.lookup.providerId, issue }, [])
      }
      if (pasted?.kind !== 'pr' || !pasted.lookup) return null
      const pullRequest = await queryClient.fetchQuery(providerPullRequestQuery(client, pasted.lookup))
      return pullRequest && dashboardItemFromPullRequest(pullRequest, [])
    },
    enabled: pasted?.lookup !== undefined,
    retry: false,
  })
  if (!pasted?.lookup) return undefined
  // Must come before the check of data, which is still undefined after a failed first request and
  // would read as loading for good.
  if (isError) return { status: 'failed' as const }
  if (data === undefined) return { status: 'loading' as const }
  return { status: 'resolved' as const, item: data && todoEntryOf(data) }
}
