import { isRecord, recordOf } from '#common/json/read.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { addressOfItem } from './todo-item.ts'

/** Where an item lies that was opened beside the list. Its id alone doesn't tell, and the lists may have lost it. */
export interface OpenItemLink {
  kind: 'pr' | 'issue'
  url: string
  providerId: ProviderId
  title: string
  identifier: string
}

const mostKept = 100

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

function readLink(value: unknown): OpenItemLink | undefined {
  if (!isRecord(value)) return undefined
  const { kind, url, providerId, title, identifier } = value
  if ((kind !== 'pr' && kind !== 'issue') || typeof url !== 'string' || !isProviderId(providerId)) return undefined
  return { kind, url, providerId, title: textOf(title), identifier: textOf(identifier) }
}

/** The link that was opened last for each item, by its id; the newest at the end. */
export const openItemLinks = createStoredValue<Readonly<Record<string, OpenItemLink>>>('dashboardItems', (stored) =>
  Object.fromEntries(
    Object.entries(recordOf(stored) ?? {}).flatMap(([id, value]) => {
      const link = readLink(value)
      return link ? [[id, link]] : []
    }),
  ),
)

export function rememberOpenItem(item: DashboardItem): void {
  const { id, kind, title, provider: providerId } = item
  const identifier = item.kind === 'pr' ? String(item.pr.pullRequest.number) : item.issue.issue.identifier
  const link = { kind, url: addressOfItem(item), providerId, title, identifier }
  openItemLinks.update((stored) => {
    const others = Object.entries(stored).filter(([known]) => known !== id)
    return Object.fromEntries([...others, [id, link] as const].slice(-mostKept))
  })
}
