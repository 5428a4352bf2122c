import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import type { ExplorerCandidate } from '../candidate.ts'

const textOf = ({ identifier, preview, title }: ExplorerCandidate): string => {
  const { description } = preview.type === 'issue' ? preview.item.issue : preview.item.pullRequest
  return `${title}\n${identifier}\n${description}`.toLowerCase()
}

/** Looks through the rows that are here, for providers that can't search. An address finds its own item. */
export function filterRows(rows: readonly ExplorerCandidate[], text: string): ExplorerCandidate[] {
  const wanted = text.trim().toLowerCase()
  if (wanted === '') return [...rows]
  if (parseWebUrl(text)) return rows.filter(({ kind, url }) => linkUrlKey(url, kind) === linkUrlKey(text.trim(), kind))
  return rows.filter((row) => textOf(row).includes(wanted))
}

/** What is called so comes before what only mentions it. */
export const rankRows = (rows: readonly ExplorerCandidate[], text: string): ExplorerCandidate[] => {
  const wanted = text.trim().toLowerCase()
  const isNamedSo = ({ identifier, title }: ExplorerCandidate) =>
    `${identifier} ${title}`.toLowerCase().includes(wanted)
  return [...rows.filter(isNamedSo), ...rows.filter((row) => !isNamedSo(row))]
}
