import { cloudTrackerOfHost } from '#common/providers/addresses/hosts.ts'
import { gitHubApiUrl } from '#backend/providers/clients/github/model/github-service.ts'
import type { HostClocks } from '../metering/host-clocks.ts'
import { createApiRequest } from '../comments/api-requests.ts'
import type { ItemReadNeighbours } from '../comments/issue-comments.ts'
import type { ChangeAuthor } from './change-author.ts'
import { searchGitHubPage, splitByScope } from './github-query.ts'
import { searchJiraPage } from './jira-query.ts'

export interface FoundItem {
  kind: 'issue' | 'pr'
  /** `owner/name#12`, or the key in a tracker. */
  ref: string
  url: string
  /** An ISO time in UTC, by the host's clock; `updatedAt` is one, too. */
  createdAt: string
  changedAt: string
  /** Asks the host who has changed the item after that time: only the connection's own login, or others, too. */
  findChangeAuthor: (since: string) => Promise<ChangeAuthor>
}

export interface ItemPage {
  items: FoundItem[]
  next: string | undefined
}

type ItemQuery = { provider: 'github'; query: string } | { provider: 'jira'; query: string; site: URL }

/** Runs a query that a person wrote, through their connection. The item that was changed last comes first. */
export type ItemSearch = (query: ItemQuery) => Promise<FoundItems>

export interface FoundItems {
  items: FoundItem[]
  isWhole: boolean
  /** Converts a time of ours to the host's clock. */
  toHostTime: (at: string) => string
}

/** The most results that GitHub gives. */
const maxItems = 1000

export function createItemSearch({
  fetch,
  resolveToken,
  jiraApiBase,
  hostClocks,
}: Omit<ItemReadNeighbours, 'logger'> & { hostClocks: Pick<HostClocks, 'toHostTime'> }): ItemSearch {
  interface Query {
    api: string
    readPage: (cursor?: string) => Promise<ItemPage>
  }
  async function openQuery(asked: ItemQuery): Promise<Query> {
    if (asked.provider === 'github') {
      const token = await resolveToken('github', new URL('https://github.com'))
      if (!token) throw new Error('GitHub is not connected.')
      const request = createApiRequest(fetch, gitHubApiUrl, token)
      return { api: gitHubApiUrl, readPage: (cursor) => searchGitHubPage(request, asked.query, cursor) }
    }
    const { site, query } = asked
    const providerId = cloudTrackerOfHost(site.host) === 'jira' ? 'jira' : 'jiraServer'
    const token = await resolveToken(providerId, site)
    const webUrl = token?.domain ?? site.origin
    const base = token && (await jiraApiBase({ url: site, base: webUrl }, providerId, token))
    if (!token || !base) throw new Error(`The Jira site ${site.host} is not connected.`)
    const request = createApiRequest(fetch, `${base}/rest/api/2`, token)
    const jira = { request, webUrl, isCloud: providerId === 'jira' }
    return { api: base, readPage: (cursor) => searchJiraPage(jira, query, cursor) }
  }

  const search: ItemSearch = async (asked) => {
    const { api, readPage } = await openQuery(asked)
    // An item that changes between two pages is on both.
    const found = new Map<string, FoundItem>()
    let cursor: string | undefined
    for (let hasMore = true; hasMore && found.size < maxItems;) {
      const { items, next } = await readPage(cursor)
      const before = found.size
      for (const item of items) found.getOrInsert(item.ref, item)
      cursor = next
      hasMore = next !== undefined && found.size > before
    }
    return {
      items: [...found.values()],
      isWhole: cursor === undefined && found.size < maxItems,
      toHostTime: (at) => hostClocks.toHostTime(api, at),
    }
  }

  return async (asked) => {
    const found = await search(asked)
    const apart = asked.provider === 'github' && found.items.length === 0 ? splitByScope(asked.query) : []
    if (apart.length === 0) return found
    const parts = await Promise.all(apart.map((query) => search({ provider: 'github', query })))
    // An owner may be named beside one of their repositories.
    const items = new Map(parts.flatMap((part) => part.items.map((item) => [item.ref, item])))
    return {
      ...found,
      items: [...items.values()].sort((a, b) => b.changedAt.localeCompare(a.changedAt)),
      isWhole: parts.every(({ isWhole }) => isWhole),
    }
  }
}
