/*
 * Mounts the grouped virtual list and the task board in a browser, drives them by pointer,
 * keyboard and scrolling, and reads the focus and pixel positions back from the page. `List` and
 * `Board` supply the state that a caller would hold, such as folds and the keyboard lease, and
 * draw each row as a plain button named after its id. So rows are found by name, and the focus is
 * compared by text. Checks that depend on a later redraw poll.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { use, useState, type ComponentType, type ReactNode } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import '#ui/shell/theme/base.css'
import type { DashboardSection } from '../model/grouping/sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { useStoredFlags } from '#ui/shell/panels/stored-flags.ts'
import { TaskBoard } from './board/task-board.tsx'
import { AttendedRowContext } from './navigation/attended-row.ts'
import { DashboardVirtualList } from './navigation/dashboard-virtual-list.tsx'
import { createKeyboardLease } from '#ui/shell/panels/keyboard-lease.ts'
import { listRowsOf } from './navigation/list-rows.ts'
import { RowTitle } from './rows/row-parts.tsx'
import { TaskRowMeta } from './rows/task-row-body.tsx'

beforeEach(() => page.viewport(900, 600))

/**
 * `to` is left out: 5000 to 5003 gives three tasks, the last being Task 5002.
 */
const range = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => ({ id: `Task ${from + index}` }))
type Sections = readonly DashboardSection<{ id: string }>[]

/**
 * Stands outside the components so that it stays the same function: the list measures all its rows
 * anew when it gets another one.
 */
const heightOf = (row: { kind: string }) => (row.kind === 'header' ? 30 : 40)
/**
 * The list looks for `data-row-focus` to find what takes a row's focus. Without it, the arrow keys
 * would have nothing to move to.
 */
const Row = ({ name, isTabStop }: { name: string; isTabStop: boolean }) => (
  <button type="button" data-row-focus="" tabIndex={isTabStop ? 0 : -1}>
    {name}
  </button>
)

interface ListProps {
  sections: Sections
  /** Beside the name of each row. */
  Tools?: ComponentType<{ name: string }>
}

function List({ sections, Tools }: ListProps) {
  // State and not a ref, so that the list is drawn again once the scroller exists.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [lease] = useState(createKeyboardLease)
  const [folded, setFolded] = useState<readonly string[]>([])
  const rows = listRowsOf(sections, {
    isCollapsed: (key) => folded.includes(key),
    openIds: new Set(),
    hasHeaders: true,
  })
  return (
    <div ref={setScroller} data-testid="scroller" style={{ height: 400, overflow: 'auto' }}>
      <p style={{ height: 50 }}>Something above the list</p>
      <DashboardVirtualList
        aria-label="Tasks"
        rows={rows}
        scroller={scroller}
        heightOf={heightOf}
        lease={lease}
        renderRow={(row, { isTabStop }) => (
          <>
            <Row name={row.kind === 'header' ? row.groupKey : row.id} isTabStop={isTabStop} />
            {Tools && row.kind === 'item' && <Tools name={row.id} />}
          </>
        )}
        onToggle={(key) => setFolded(folded.includes(key) ? folded.filter((other) => other !== key) : [...folded, key])}
        onFocusRow={() => {}}
        isListedElsewhere={() => false}
        memoryKey={undefined}
        landing={null}
        onLanded={() => {}}
      />
    </div>
  )
}

/**
 * Exact, or Task 1 would also match Task 10.
 */
const row = (name: string) => page.getByRole('button', { name, exact: true })
const focused = () => document.activeElement?.textContent
const topOf = (name: string) => row(name).element().getBoundingClientRect().top
const scroller = () => page.getByTestId('scroller').element()

test('a row that has the focus keeps it and its place while others move around it', async () => {
  const before = [
    { key: 'Running', items: range(0, 100) },
    { key: 'Recent', items: range(100, 2000) },
  ]
  const screen = await render(<List sections={before} />)
  // Task 200 begins near 8,110: 50 above the list, two headings of 30, and 200 rows of 40. It is
  // thus in view, about 110 below the top.
  scroller().scrollTop = 8000
  await row('Task 200').click()
  const top = topOf('Task 200')

  const moved = new Set(range(110, 130).map(({ id }) => id))
  // Above Task 200, 23 rows join Running and 20 leave Recent. It begins 3 rows or 120 pixels
  // further down, so the list has to scroll by as much to keep it in place.
  const after = [
    { key: 'Running', items: [...range(0, 100), ...range(110, 130), ...range(5000, 5003)] },
    { key: 'Recent', items: range(100, 2000).filter(({ id }) => !moved.has(id)) },
  ]
  await screen.rerender(<List sections={after} />)
  expect(focused()).toBe('Task 200')
  expect(Math.abs(topOf('Task 200') - top)).toBeLessThanOrEqual(1)

  // Now the focused row itself goes. Task 201 takes over its index and its start, so it gets the
  // focus at the same height on screen.
  const without = after.map(({ key, items }) => ({ key, items: items.filter(({ id }) => id !== 'Task 200') }))
  await screen.rerender(<List sections={without} />)
  await expect.poll(focused).toBe('Task 201')
  expect(Math.abs(topOf('Task 201') - top)).toBeLessThanOrEqual(1)
})

test('a person walks through 2,000 rows by keyboard', async () => {
  await render(
    <List
      sections={[
        { key: 'Running', items: range(0, 3) },
        { key: 'Recent', items: range(3, 2000) },
      ]}
    />,
  )
  await row('Running').click()
  // Each step starts where the last one ended. Left goes from a task to its heading, and on a
  // heading folds the group. That is why Down then leads straight from Running to Recent. After
  // Home, the first Right unfolds Running and the second enters it.
  for (const [keys, name] of [
    ['{ArrowDown}{ArrowDown}', 'Task 1'],
    ['{ArrowLeft}', 'Running'],
    ['{ArrowLeft}{ArrowDown}', 'Recent'],
    ['{End}', 'Task 1999'],
    ['{ArrowUp}', 'Task 1998'],
    ['{ArrowLeft}', 'Recent'],
    ['{Home}{ArrowRight}{ArrowRight}', 'Task 0'],
  ] as const) {
    await userEvent.keyboard(keys)
    await expect.poll(focused).toBe(name)
    const { top, bottom } = document.activeElement!.getBoundingClientRect()
    const area = scroller().getBoundingClientRect()
    expect(top).toBeGreaterThanOrEqual(area.top)
    expect(bottom).toBeLessThanOrEqual(area.bottom)
  }
  // What floats above the end of the list doesn't lie over them.
  scroller().setAttribute('style', `${scroller().getAttribute('style')}; scroll-padding-bottom: 60px`)
  // Twelve presses from Task 0 end at Task 11 and not at Task 12, as the heading of Recent takes
  // one of them.
  await userEvent.keyboard('{ArrowDown}'.repeat(12))
  await expect.poll(focused).toBe('Task 11')
  const { bottom: lastBottom } = document.activeElement!.getBoundingClientRect()
  expect(lastBottom).toBeLessThanOrEqual(scroller().getBoundingClientRect().bottom - 60)
  // One press of Tab leaves the list.
  await userEvent.keyboard('{Tab}')
  expect(page.getByRole('list').element().contains(document.activeElement)).toBe(false)
})

test('what only a hover or the focus shows is built for the row to which the person comes', async () => {
  const Tools = ({ name }: { name: string }) => use(AttendedRowContext) && <button type="button">Star {name}</button>
  await render(<List sections={[{ key: 'Recent', items: range(0, 2000) }]} Tools={Tools} />)
  const tools = page.getByRole('button', { name: /^Star/ })
  await row('Task 2').hover()
  await expect.poll(() => tools.elements().map(({ textContent }) => textContent)).toEqual(['Star Task 2'])

  // The rows that pass below the pointer get none, and the one that comes to rest there does.
  const seen = new Set<string>()
  const watch = new MutationObserver(() => tools.elements().forEach(({ textContent }) => seen.add(textContent)))
  watch.observe(scroller(), { childList: true, subtree: true })
  for (let step = 0; step < 20; step++) {
    // One row's height for each frame. After 20 steps the pointer, which hasn't moved, is over
    // Task 22 in place of Task 2.
    scroller().scrollTop += 40
    await new Promise(requestAnimationFrame)
  }
  await expect.element(row('Star Task 22')).toBeInTheDocument()
  watch.disconnect()
  // The list hears of the first step when the next row lies below the pointer already.
  expect(seen.size).toBeLessThanOrEqual(3)

  await userEvent.click(row('Task 20'))
  // The star is the next tab stop after its row's name, and it exists only because the focus has
  // come to Task 21.
  await userEvent.keyboard('{ArrowDown}{Tab}')
  expect(focused()).toBe('Star Task 21')
})

test('a press goes on while its row gets what only a hover shows', async () => {
  const long = 'The total of a cart is off by a cent when there is a discount'
  const Title = () => (
    <TooltipProvider>
      <div style={{ display: 'flex', width: 120 }}>
        <RowTitle>{long}</RowTitle>
      </div>
    </TooltipProvider>
  )
  await render(<List sections={[{ key: 'Recent', items: range(0, 1) }]} Tools={Title} />)
  // Taken before the hover. If the tooltip's arrival put a new element in its place, a press begun
  // on the old one would be lost.
  const pressed = page.getByText(long).element()
  await page.getByText(long).hover()
  await expect.element(page.getByRole('tooltip')).toHaveTextContent(long)
  expect(pressed.isConnected).toBe(true)
})

test('the heading that stays on top never covers that of the next group', async () => {
  await render(
    <List
      sections={[
        { key: 'Later', items: range(0, 5) },
        { key: 'Done', items: range(5, 50) },
      ]}
    />,
  )
  await expect.element(row('Done')).toBeVisible()
  const area = scroller().getBoundingClientRect()
  // Leaves Done 3 pixels below the upper edge. The heading of Later is 30 high, so it must be
  // pushed about 27 pixels out of view, or it would lie over Done.
  scroller().scrollTop += topOf('Done') - area.top - 3
  const shownOnTop = () => document.elementFromPoint(area.left + 10, topOf('Done') + 3)?.textContent
  await expect.poll(() => [topOf('Later') < area.top, shownOnTop()]).toEqual([true, 'Done'])
})

function Board({ sections }: { sections: Sections }) {
  const [lease] = useState(createKeyboardLease)
  const folds = useStoredFlags('lists.test', 'board')
  return (
    <div style={{ height: 400 }}>
      <TaskBoard
        aria-label="Tasks"
        sections={sections as readonly DashboardSection<DashboardTaskRow>[]}
        groupBy="progress"
        folds={folds}
        labelOf={(key) => key}
        lease={lease}
        renderCard={({ id }, { isTabStop }) => <Row name={id} isTabStop={isTabStop} />}
        sectionActions={() => null}
        heightOf={heightOf}
        onFocusRow={() => {}}
        memoryKey="board"
        landing={null}
        onLanded={() => {}}
      />
    </div>
  )
}

/**
 * Each render makes its own query client, so no cached data passes from one test to the next.
 */
const Around = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={new QueryClient()}>
    <TooltipProvider>{children}</TooltipProvider>
  </QueryClientProvider>
)

test('the focus follows a card to another column', async () => {
  const columns = (moved: boolean) => [
    { key: 'Development', items: range(0, 50).filter(({ id }) => !moved || id !== 'Task 2') },
    { key: 'Review', items: [...range(100, 140), ...(moved ? [{ id: 'Task 2' }] : [])] },
  ]
  const board = (moved: boolean) => (
    <Around>
      <Board sections={columns(moved)} />
    </Around>
  )
  const screen = await render(board(false))
  await row('Task 1').click()
  await userEvent.keyboard('{ArrowDown}{ArrowRight}')
  // Sideways the focus keeps its place in the column: the third card of Development leads to the
  // third of Review.
  await expect.poll(focused).toBe('Task 102')
  await userEvent.keyboard('{ArrowLeft}')
  await expect.poll(focused).toBe('Task 2')
  // Task 2 is now behind 40 other cards, some 1,600 pixels down a board of 400. It has to be
  // scrolled into view as well as focused.
  await screen.rerender(board(true))
  await expect.poll(focused).toBe('Task 2')
  const { bottom } = document.activeElement!.getBoundingClientRect()
  expect(bottom).toBeLessThanOrEqual(400 + 8)
  expect(row('Task 2').element().closest('[data-drop-key]')?.getAttribute('data-drop-key')).toBe('Review')
})

test('a card names its repository, however long the reason is for which it needs the person', async () => {
  const row = { repoText: 'web-shop', task: {} } as DashboardTaskRow
  const needs = [{ kind: 'retry-wait', label: 'Approval needed for Edit src/checkout/total.ts', tip: '' }] as const
  await render(
    <Around>
      <div style={{ width: 220 }}>
        <TaskRowMeta isCard row={row} live={null} status="Running" places={null} needs={needs} />
      </div>
    </Around>,
  )
  const name = page.getByText('web-shop').element()
  const { left, right, top } = name.getBoundingClientRect()
  // The name is hit at its own middle only if nothing covers it, and the next check fails if its
  // text is cut off.
  expect(document.elementFromPoint((left + right) / 2, top + 4)).toBe(name)
  expect(name.scrollWidth).toBeLessThanOrEqual(name.clientWidth)
})

test('the arrow keys lead from the heading of a lane into its rows, and on to the next lane', async () => {
  // A lane is two sections: a heading that has members but no items, and one cell that holds the
  // items.
  const lane = (key: string, items: readonly { id: string }[]) => [
    { key, items: [], outer: { members: items } },
    { key: `${key} Review`, items, within: { outerKey: key, bucketKey: 'Review' } },
  ]
  await render(
    <Around>
      <Board sections={[...lane('Shop', range(0, 2)), ...lane('Tools', range(2, 3))]} />
    </Around>,
  )
  page.getByRole('button', { name: 'Shop 2', exact: true }).element().focus()
  // The names are text content, where label and count have no space between them. Up from a
  // heading leads to the heading before it, so Tools1 goes to Shop2 and not to Task 1.
  for (const [key, name] of [
    ['ArrowDown', 'Task 0'],
    ['ArrowDown', 'Task 1'],
    ['ArrowDown', 'Tools1'],
    ['ArrowRight', 'Task 2'],
    ['ArrowUp', 'Tools1'],
    ['ArrowUp', 'Shop2'],
  ] as const) {
    await userEvent.keyboard(`{${key}}`)
    await expect.poll(focused).toBe(name)
  }
})

test('who folds a column by keyboard can unfold it again with the same key', async () => {
  await render(
    <Around>
      <Board sections={[{ key: 'Review', items: range(0, 2) }]} />
    </Around>,
  )
  await page.getByRole('button', { name: 'Review 2', exact: true }).click()
  // Folding replaces the heading by another button. Unless that one takes the focus, the Enter
  // below reaches nothing that unfolds the column.
  await expect.element(page.getByRole('button', { name: 'Show Review (2 tasks)' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Review 2', exact: true })).toHaveFocus()
})
