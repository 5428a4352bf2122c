import type { ToolCallContent } from '#common/session/acp.ts'

type DiffContent = Extract<ToolCallContent, { type: 'diff' }>

export interface DiffItem {
  diff: DiffContent
  /** The line of the file, from 1, at which the diff's text begins; absent when that isn't known. */
  startLine?: number
}

interface ToolLocation {
  path: string
  line?: number | null | undefined
}

const lineOf = (location: ToolLocation | undefined, path: string): number | undefined => {
  const line = location?.path === path ? location.line : undefined
  return typeof line === 'number' && Number.isFinite(line) && line > 0 ? line : undefined
}

/** Lists the diffs of a tool call in order, with their lines. Agents report those lines apart from the diffs. */
export function listDiffItems(
  content: readonly ToolCallContent[] = [],
  locations: readonly ToolLocation[] | null = [],
): readonly DiffItem[] {
  const places = locations ?? []
  const diffs = content.filter((entry) => entry.type === 'diff')
  return content.flatMap((entry, index) => {
    if (entry.type !== 'diff') return []
    const { path } = entry
    const located = places.flatMap((location) => lineOf(location, path) ?? [])
    const isOnly = located.length === 1 && diffs.filter((diff) => diff.path === path).length === 1
    const startLine = lineOf(places[index], path) ?? (isOnly ? located[0] : undefined)
    return [{ diff: entry, ...(startLine !== undefined && { startLine }) }]
  })
}
