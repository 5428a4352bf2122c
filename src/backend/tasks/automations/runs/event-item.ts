import { parseProviderItemUrl } from '#common/providers/addresses/item-urls.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ActionableEvent } from '../records.ts'

/** The repository that an event's item lies in, as far as its address tells. */
export interface ItemRepository {
  repoName?: string
  repoOwner?: string
  repoHost?: string
  url?: string
  providerId: ProviderId
}

export const isRepositoryName = (name: string): boolean => /^[\w.-]+$/.test(name) && !/^\.\.?$/.test(name)

function addressOf({ provider, sourceUrl = '' }: ActionableEvent) {
  const url = provider === 'github' ? URL.parse(sourceUrl) : null
  return url && { host: url.host, ...parseProviderItemUrl(url, 'github') }
}

export function itemRepositoryOf(event: ActionableEvent): ItemRepository {
  const { host, owner = '', repo = '' } = addressOf(event) ?? {}
  const named = [owner, repo].every(isRepositoryName) && { repoName: repo, repoOwner: owner, repoHost: host }
  return { providerId: 'github', url: event.sourceUrl, ...named }
}

/** The repository of an event's item as `owner/name`. */
export function repositoryPathOf(event: ActionableEvent): string | undefined {
  const { repoOwner, repoName } = itemRepositoryOf(event)
  return repoName && `${repoOwner}/${repoName}`
}

/** Whether the automation names the folder to work in, and not the item. */
export const isFolderScoped = ({ provider, rootFolder }: ActionableEvent): boolean =>
  provider !== 'github' || rootFolder !== undefined

export function pullRequestNumberOf(event: ActionableEvent): number | undefined {
  const number = event.sourceKind === 'pr' ? Number(addressOf(event)?.identifier) : 0
  return Number.isSafeInteger(number) && number > 0 ? number : undefined
}

/**
 * Whether a query names the repository by `repo:`, `org:` or `user:`. Only such a repository may be cloned, because any
 * stranger can mention a person in theirs.
 */
export function queryNamesRepository(query: string, { repoOwner, repoName }: ItemRepository): boolean {
  const wanted = [`repo:${repoOwner}/${repoName}`, `org:${repoOwner}`, `user:${repoOwner}`].map((term) =>
    term.toLowerCase(),
  )
  const terms = query.toLowerCase().match(/(?:"[^"]*"|[^\s()"])+/g) ?? []
  return terms.some((term) => wanted.includes(term.replace(/:"(.*)"$/, ':$1')))
}
