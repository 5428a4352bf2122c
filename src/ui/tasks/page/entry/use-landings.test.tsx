/*
 * Checks, for slot tabs and for free tabs, that a session landing after its page was unmounted
 * takes the place of its draft preview. Three pages of one task follow each other, each with a
 * layout store and tabs of its own, so they meet only through what is kept per task id. The
 * landing goes in through the callback of the first page while the second is mounted, and the
 * third reads the outcome.
 */
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { slotOfSelection } from '../data/slot-of.ts'
import { createLayoutStore } from '../layout/page-layout.ts'
import { createPaneTabs, createSlotTabs } from '../layout/task-tabs.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { selectionKey } from '#ui/work/tasks/selection.ts'
import { useLandings } from './use-landings.ts'

const session = { kind: 'session', sessionId: 's' } as const

/**
 * The session list is empty rather than undefined, so a mounted page never finds the session and
 * keeps its landing waiting.
 */
async function openPage(taskId: string, tabsEnabled: boolean) {
  const store = createLayoutStore(taskId)
  const tabs = tabsEnabled ? createPaneTabs(store, true) : createSlotTabs(store, slotOfSelection)
  const { result, unmount } = await renderHook(() => useLandings({ taskId, tabs, tabsEnabled, sessions: [] }))
  return { tabs, land: result.current, leave: unmount }
}

test.each([
  ['fixed slots', false],
  ['free tabs', true],
])(
  'a session that comes after its page was left stands in the place of its draft, among %s',
  async (_what, hasTabs) => {
    const taskId = crypto.randomUUID()
    const previewId = previewIdOf({ kind: 'draft', taskId })
    const draft = { kind: 'session-preview', previewId } as const
    const begun = await openPage(taskId, hasTabs)
    begun.tabs.open(draft, 'permanent')
    // The empty draftId matches the key that landing derives from a preview id without a draftId.
    // With another key the attempt would not count as starting, and the landing would be dropped.
    const attempt = draftStarts.begin({ taskId, draftId: '' })
    if (!attempt) throw new Error('Another test starts this draft')
    await begun.leave()

    // The page is open again, and knows nothing of the session yet.
    const again = await openPage(taskId, hasTabs)
    // The first page is unmounted, so its callback hands the landing to the second page, which is
    // now registered for the task.
    begun.land({ previewId, sessionId: 's', attempt })
    expect(again.tabs.isOpen(selectionKey(draft))).toBe(true)
    // Leaving flushes the waiting landing into tabs newly built from the stored layout.
    await again.leave()
    expect((await openPage(taskId, hasTabs)).tabs.activeKey()).toBe(selectionKey(session))
  },
)
