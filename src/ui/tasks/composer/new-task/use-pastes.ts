/*
 * Turns pasted text into staged links and completes them in the background. `paste` stages a
 * recognised link at once, using only what the query cache already holds. Two effects then watch
 * the staged content: one reads where the work for a link belongs, the other fetches a title that
 * is missing. Results are written through `change` with a function of the current content, so a
 * late answer doesn't overwrite what was edited meanwhile. Both effects share the set `begun`,
 * which keeps a read from starting again on a later render.
 */
import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { isGitHostProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { CatalogRemotes, RepoRecord } from '#common/repositories/catalog.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { providerIssueQuery, providerPullRequestQuery } from '#ui/providers/data/item-queries.ts'
import { recognizePastedLink } from '#ui/providers/data/pasted-link.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import type { LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'
import { readPastedLinkWithTimeout } from '#ui/tasks/launch/links/read-pasted-link.ts'
import type { Paste, PasteRecord } from '#ui/work/composer/paste-record.ts'
import type { RepoStrategyValue, StagedResources } from '#ui/work/composer/staged-resources.ts'
import { settlePaste, stagePaste } from '../staged/stage-paste.ts'
import type { TaskComposition } from './composition.ts'

/**
 * Fifteen seconds, in milliseconds, for the read of one pasted link.
 */
const linkReadTimeoutMs = 15_000

/** What the task will be called by, when its prompt says no more than the address. */
async function readTitle(client: BackendClient, queryClient: QueryClient, paste: Paste): Promise<string | undefined> {
  // Without a lookup there is nothing to query. A failed query rejects, and `nameLink` deals with
  // that.
  if (!paste.lookup) return undefined
  if (paste.kind === 'pr') {
    return (await queryClient.fetchQuery(providerPullRequestQuery(client, paste.lookup)))?.pullRequest.title
  }
  return (await queryClient.fetchQuery(providerIssueQuery(client, paste.lookup)))?.title
}

/** The repositories and their remotes, as far as the page has read them. */
function knownRepoState(queryClient: QueryClient): LaunchRepoState {
  // `getQueryData` looks only into the cache and starts no request, so a paste can be staged
  // without waiting.
  const repos = queryClient.getQueryData<readonly RepoRecord[]>(queryKeys.repos())
  const remotes = queryClient.getQueryData<readonly CatalogRemotes[]>(queryKeys.catalogRemotes())
  const providers = queryClient.getQueryData<readonly ProviderSummary[]>(queryKeys.providers()) ?? []
  const remotesOf = (id: string) => remotes?.find(({ repoId }) => repoId === id)?.remotes
  // With three repositories and remotes known for two, the third gets an empty list and
  // `reposLoading` is true, which tells "not read yet" from "has none". A repository whose remotes
  // were read as an empty list counts as loaded.
  return {
    repos: (repos ?? []).map(({ id, path }) => ({ id, path, remotes: remotesOf(id) ?? [] })),
    reposLoading: !repos || repos.some(({ id }) => !remotesOf(id)),
    hasCodeHostingProvider: providers.some(({ id, connected }) => connected && isGitHostProvider(id)),
  }
}

export interface ComposerPastes {
  /** Takes the address of an issue or pull request; answers nothing for any other text. */
  paste: (text: string) => Paste | undefined
  /** The records whose links can't be read now. */
  unread: ReadonlySet<string>
}

/** Finds out where the work for pasted links is to happen, while the person goes on writing. */
export function usePastes(
  { change }: TaskComposition,
  staged: StagedResources | undefined,
  defaultValue: RepoStrategyValue,
): ComposerPastes {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { data: providers = [] } = useProvidersQuery()
  // Holds the ids of paste records and the addresses of links side by side. It is a ref because
  // adding to it must not cause a render, and nothing is taken out, so each key is begun once
  // while the component is mounted.
  const begun = useRef(new Set<string>())
  const [unread, setUnread] = useState<ReadonlySet<string>>(new Set())

  // As an effect event it sees the latest `change` and clients without making them dependencies of
  // the effect that calls it.
  const read = useEffectEvent(async (record: PasteRecord) => {
    try {
      const deps = { ...client, queryClient }
      const target = await readPastedLinkWithTimeout(record, deps, undefined, linkReadTimeoutMs)
      change((content) => {
        // Without a target the record is dropped, which ends its pending state; the other staged
        // resources stay as they are.
        const next = target
          ? settlePaste(content.staged, record.id, target)
          : { ...content.staged, pasteRecords: content.staged.pasteRecords.filter(({ id }) => id !== record.id) }
        return { ...content, staged: next }
      })
    } catch {
      // It is read once more when the task starts.
      setUnread((before) => new Set([...before, record.id]))
    }
  })
  // `filter` makes a new array on each render, so the effect below runs again each time. The check
  // against `begun` is what prevents a second read.
  const open = staged?.pasteRecords.filter(({ state }) => state === 'reading')
  useEffect(() => {
    for (const record of open ?? []) {
      if (begun.current.has(record.id)) continue
      // Noted before the read starts, so that a render during the wait finds it already there.
      begun.current.add(record.id)
      void read(record)
    }
  }, [open])

  const nameLink = useEffectEvent(async (paste: Paste) => {
    const { url } = paste.link
    // A title is only an extra: if it can't be read, the link stays staged without one and no
    // error is shown.
    const title = await readTitle(client, queryClient, paste).catch(() => undefined)
    if (!title) return
    change((content) => {
      // Matched by address when the answer arrives. If the link was removed in the meantime,
      // nothing matches and nothing comes back.
      const links = content.staged.links.map((link) => (link.url === url ? { ...link, title } : link))
      return { ...content, staged: { ...content.staged, links } }
    })
  })
  const pasted = staged?.pastedLinks
  useEffect(() => {
    for (const { paste } of pasted ?? []) {
      const { title, url } = paste.link
      if (title || begun.current.has(url)) continue
      begun.current.add(url)
      void nameLink(paste)
    }
  }, [pasted])

  return {
    unread,
    paste(text) {
      const paste = recognizePastedLink(text, providers)
      if (!paste) return undefined
      // Only pull requests have a cached row to look up; for an issue this is false and `row`
      // stays undefined.
      const lookup = paste.kind === 'pr' && paste.lookup
      const row = lookup
        ? queryClient.getQueryData<ProviderPullRequestRow | null>(queryKeys.providerPullRequest(lookup))
        : undefined
      const state = knownRepoState(queryClient)
      const context = { state, pullRequest: row?.pullRequest, strategy: defaultValue }
      change((content) => ({ ...content, staged: stagePaste(content.staged, paste, context) }))
      // The answer tells the caller that the text was taken as a link. The link's place and title
      // may still be on their way.
      return paste
    },
  }
}
