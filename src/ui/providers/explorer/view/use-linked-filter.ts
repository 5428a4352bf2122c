import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { useLinkedTaskHistories } from '#ui/work/tasks/linked-task-history.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import { useExplorerPanel } from './panel-context.ts'

/** The items that the person wants to see for the tasks that they are in. */
export function useLinkedFilter(candidates: readonly ExplorerCandidate[]): ExplorerCandidate[] {
  const { heldKeys, kind, linked } = useExplorerPanel()
  // Only these ask for other tasks than the one at hand.
  const asked = linked === 'none' || linked === 'archived' ? candidates : []
  const histories = useLinkedTaskHistories(
    kind,
    asked.map(({ url }) => url),
    asked.flatMap(({ preview }) => (preview.type === 'issue' ? preview.item : [])),
  )
  return candidates.filter(({ kind: itemKind, url }) => {
    const isHeld = heldKeys.has(linkUrlKey(url, itemKind))
    const tasks = histories[url] ?? []
    switch (linked) {
      case 'all':
        return true
      case 'no-current':
        return !isHeld
      case 'current':
        return isHeld
      case 'none':
        return !isHeld && tasks.length === 0
      case 'archived':
        return tasks.some(({ status }) => status === 'archived')
    }
  })
}
