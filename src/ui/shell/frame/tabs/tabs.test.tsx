/*
 * Runs the tab hooks and the key handler together in a real browser, on a small strip of three
 * tabs, and then the seeding of the starter tabs by itself. The strip puts its measured overflow
 * into its accessible name, so the first test can wait for a measurement by looking for a name.
 * Its steps build on each other: each starts from the tab, scroll position and focus that the one
 * before left.
 */
import { useRouter } from '@tanstack/react-router'
import { useRef, useState, type ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
// The page asks for these texts in 140 files, which takes the busy server of the tests longer than a test waits.
import '#contract/messages/spanish.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import tabRow from './dashboard-tabs.top-bar.tsx'
import { DashboardTabsContext } from './segment-buttons.tsx'
import { useSeedStarterDashboardTabs } from './starter-tabs.ts'
import { handleStripKeyDown } from './strip-keys.ts'
import { useStripOverflow } from './strip-overflow.ts'
import { useDashboardTabCommands } from './tab-commands.ts'
import { TabNameEditor } from './tab-name-editor.tsx'
import { useDashboardTabSelection } from './tab-selection.ts'

const tabs = ['a', 'b', 'c'].map((id) => ({ id, type: 'tasks' as const }))
/**
 * Made once, outside `Strip`: a new map on each render would make `useStripOverflow` set up its
 * observers again each time. `a` has no status and so never counts as hidden.
 */
const statuses = new Map([
  ['b', 'working'],
  ['c', 'answer'],
] as const)
const zone = { name: 'tabs' }
const [move, onEnd] = [vi.fn<() => void>(), vi.fn<() => void>()]

function Strip() {
  const router = useRouter()
  const strip = useRef<HTMLDivElement>(null)
  const [renamed, setRenamed] = useState<string>()
  const select = (id: string) => void router.navigate({ href: `/dashboard?tab=${id}` })
  useDashboardTabCommands({ ...useDashboardTabSelection(tabs), tabs, select, actions: { move }, zone })
  const { overflow, hidden } = useStripOverflow(strip, 'horizontal', statuses)
  return (
    <>
      <div
        ref={strip}
        role="tablist"
        tabIndex={-1}
        aria-label={[overflow.start, hidden.start ?? '-', overflow.end, hidden.end ?? '-'].join(' ')}
        style={{ display: 'flex', width: 100, overflow: 'hidden' }}
        onKeyDown={(event) =>
          handleStripKeyDown(event, { orientation: 'horizontal', onRename: setRenamed, onOpenMenu() {} })
        }
      >
        {tabs.map(({ id }) => (
          <button key={id} role="tab" data-tab-id={id} style={{ flex: '0 0 100px' }}>
            {id}
          </button>
        ))}
      </div>
      {renamed && <TabNameEditor name={renamed} onEnd={onEnd} />}
    </>
  )
}

const facts = { tabStyle: 'folder', inTopBar: true, automationBadges: { needsYou: 3, unread: 5 } } as const
const Facts = ({ children }: { children: ReactNode }) => (
  <DashboardTabsContext value={facts}>{children}</DashboardTabsContext>
)

test('keys step through the tabs, move and rename them, and the strip tells of those out of sight', async () => {
  await page.viewport(1000, 600)
  const { router } = await openTestWindow({
    topBar: [tabRow],
    providers: [{ order: 0, Component: Facts }],
    flows: { 'dashboard-tab-strip': Strip, automations: () => null },
    native: {},
  })
  // Unscrolled, `b` and `c` both lie beyond the end. `answer` is more urgent than `working`, so it
  // is the one told.
  await expect.element(page.getByRole('tablist', { name: 'false - true answer' })).toBeVisible()
  // Previous wraps to `c`, (0 - 1 + 3) % 3 = 2; next wraps to `a`, (2 + 1 + 3) % 3 = 0, and then
  // goes on to `b`.
  for (const [key, tab] of [
    ['PageUp', 'c'],
    ['PageDown', 'a'],
    ['PageDown', 'b'],
  ]) {
    await userEvent.keyboard(`{Control>}{${key}}{/Control}`)
    await expect.poll(() => router.state.resolvedLocation?.searchStr).toBe(`?tab=${tab}`)
  }
  // `b` is shown, at index 1, so there is room to move it left.
  await userEvent.keyboard('{Control>}{Shift>}{PageUp}{/Shift}{/Control}')
  expect(move.mock.calls).toEqual([[tabs[1], -1]])

  await page.getByRole('tab', { name: 'a' }).click()
  // From `a` the focus wraps to `c`, and the browser scrolls it into view. Now `b` lies before the
  // start, and nothing is left beyond the end.
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(page.getByRole('tablist', { name: 'true working false -' })).toBeVisible()
  // The editor opens with the name selected, so typing replaces it.
  await userEvent.keyboard('{F2}new{Escape}')
  const segment = page.getByRole('button', { name: 'Automations, 3 runs need you' })
  await segment.click()
  await expect.element(segment).toHaveAttribute('aria-pressed', 'true')
  // `onEnd` is a mock, so the editor is still there when the click takes its focus. That blur must
  // not add a second call.
  expect(onEnd.mock.calls).toEqual([['new', 'escape']])
  expect(page.getByRole('button', { name: 'Insights' }).query()).toBeNull()
})

// `wasAsked` lasts as long as its module, so another test of the hook after this one in the same
// file would see no call.
test('the starter tabs wait for the language of their names', async () => {
  const ensureDashboardViews = vi.fn<() => Promise<never[]>>(async () => [])
  const agentGraph = { name: 'Graph', state: {} }
  function Dashboard() {
    useSeedStarterDashboardTabs({ readEarlierStates: () => ({ tasks: { sort: 'name' } }), agentGraph })
    return null
  }
  const app = { getSettings: async () => [{ key: 'locale', value: '"es"' }], ensureDashboardViews }
  await openTestWindow({ pages: { dashboard: Dashboard }, client: { app } })
  await expect
    .poll(() => ensureDashboardViews.mock.calls)
    .toEqual([
      [{ todo: { name: 'Pendientes', state: {} }, tasks: { name: 'Tareas', state: { sort: 'name' } }, agentGraph }],
    ])
})
