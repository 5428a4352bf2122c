/*
 * Renders grouped hits in a real browser, inside a command list that is too low for them. It first
 * opens a hit with the keyboard, then scrolls to the last option and waits for the sentinel behind
 * it to ask for more.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { FoundSession } from '#common/transcript-search/records.ts'
import { LoadMoreSentinel } from '#ui/components/primitives/status/load-more-sentinel.tsx'
import { CommandInput, CommandItems, CommandList } from '#ui/components/surfaces/command-list.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'
import '#ui/shell/theme/base.css'
import { groupTranscriptHits, type TranscriptHitRow } from './hit-groups.ts'
import { TranscriptHitGroups } from './transcript-hit-groups.tsx'

/**
 * The snippet mixes code, a shell prompt and matches, so rendering passes through each kind of
 * run.
 */
const sessions = Array.from({ length: 12 }, (_, index): FoundSession => {
  const snippet = 'Run `npm \u0001test\u0002` first.\n$ npm \u0001test\u0002'
  const anchor = { kind: 'acp' as const, logId: 'log', rowId: 1, seq: 1 }
  return {
    sessionId: `${index}`,
    taskId: null,
    adapterId: 'one',
    hitCount: 4,
    hits: [{ role: 'user', snippet, at: null, anchor }],
  }
})

test('hits are chosen with the keys, and the end of the list asks for more', async () => {
  const groups = groupTranscriptHits(sessions, translate, ({ sessionId }) => ({
    label: `Session ${sessionId}`,
    agentName: 'One',
  }))
  const onOpen = vi.fn<(row: TranscriptHitRow) => void>()
  const onMore = vi.fn<() => void>()
  await render(
    <CommandList filtersItself>
      <CommandInput aria-label="Search" />
      <CommandItems aria-label="Found" style={{ height: 200, overflow: 'auto' }}>
        <TranscriptHitGroups groups={groups} onOpen={onOpen} />
        <LoadMoreSentinel hasMore onMore={onMore} />
      </CommandItems>
    </CommandList>,
  )
  await page
    .getByRole('textbox', { name: 'Search' })
    .or(page.getByRole('combobox', { name: 'Search' }))
    .click()
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(onOpen.mock.calls[0]![0].sessionId).toBe('1')
  // The sentinel must still be below the visible 200 pixels here, which is why there are twelve
  // sessions.
  expect(onMore).not.toHaveBeenCalled()
  page.getByRole('option').last().element().scrollIntoView()
  // An IntersectionObserver reports asynchronously, so the call is polled for. `onMore` stays the
  // same function, so one arrival gives one call.
  await expect.poll(() => onMore.mock.calls.length).toBe(1)
})
