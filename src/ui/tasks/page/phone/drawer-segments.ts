/*
 * Turns a section of the rail into a drawer segment, marking which items wait, which are blocked
 * and since when.
 */
import { isBlockedTerminal } from '#common/attention/attention-model.ts'
import { sessionBucket } from '#common/attention/session-buckets.ts'
import type { DrawerSegment } from '#ui/session/workspace/switcher/task-switcher.ts'
import type { RailItem, RailSection } from '../rail/rail-sections.ts'

/** What waits for an answer goes before what has failed. */
function drawerItemOf(item: RailItem): DrawerSegment['items'][number] {
  const { id } = item.selection
  if ('session' in item) {
    const bucket = sessionBucket(item.session)
    const blocked = bucket === 'blocked'
    // A failed session counts as waiting but not as blocked, which lets it rank behind one that
    // needs an answer.
    return { id, waiting: blocked || bucket === 'failed', blocked, since: item.session.lastStateChangeAt }
  }
  if (!('terminal' in item) || !isBlockedTerminal(item.terminal)) return { id }
  const { headline } = item.terminal.programStatus
  // Without a readable time Date.parse gives NaN, which becomes undefined here.
  return { id, waiting: true, blocked: true, since: Date.parse(headline?.updatedAt ?? '') || undefined }
}

/**
 * Rows without an item are left out.
 */
export const segmentOf = ({ id, rows }: RailSection): DrawerSegment => ({
  id: id === 'chat' ? 'sessions' : id,
  items: rows.flatMap(({ item }) => (item ? [drawerItemOf(item)] : [])),
  showsWhenEmpty: id === 'chat',
  startsOnTap: id === 'terminal',
  addAction: {},
})
