/*
 * Runs the tab strip and the grouped tab layout in a real browser and checks what they draw,
 * report and focus. Two small stateful hosts, one for each component, play the page: they hold
 * tabs or groups in React state, pass them down and write reported changes back, so a test sees
 * the whole round from gesture to callback to redraw. Tests find tabs by their accessible names
 * and compare the order of ids. Rendering and focus may settle late, so most changes are awaited
 * by polling before a later step relies on them.
 */
import { useState } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#ui/components/menus/context-menu.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { GroupedTabLayout, type GroupedTabLayoutProps } from './grouped-tab-layout.tsx'
import { sessionPreviewTabChrome } from './session-preview-tab.tsx'
import type { TabDefinition, TabGroupModel } from './tab-definition.ts'
import { TabLabel } from './tab-labels.tsx'
import { TabStrip, type TabStripProps } from './tab-strip.tsx'

// How far tabs shrink depends on the width of the viewport, and one test changes it, so each test
// starts again from 1000 by 600.
beforeEach(() => page.viewport(1000, 600))

/**
 * The textarea is uncontrolled: what is typed lives in the DOM alone and is lost once the content
 * is unmounted. The tests use this to tell hidden content from removed content.
 */
const tabOf = (id: string, more: Partial<TabDefinition> = {}): TabDefinition => ({
  id,
  name: `Tab ${id}`,
  content: <textarea aria-label={`Text of ${id}`} />,
  ...more,
})
const tab = (id: string) => page.getByRole('tab', { name: `Tab ${id}`, exact: true })
const text = (id: string) => page.getByRole('textbox', { name: `Text of ${id}` })
/**
 * Cuts the four characters of "Tab " from the accessible name, so "Tab new" gives "new".
 */
const names = (tabs: Element[]) => tabs.map((element) => element.ariaLabel?.slice(4))
const tabNames = () => names(page.getByRole('tab').elements())

/**
 * The given props are spread after the host's own handlers, so a test can replace those. Only
 * onSelect comes after the spread: it must keep the host's active id up to date and then forwards
 * to the test's handler.
 */
function Strip({ initial, ...props }: { initial: TabDefinition[] } & Partial<TabStripProps>) {
  const [tabs, setTabs] = useState(initial)
  const [activeId, setActive] = useState<string | undefined>(initial[0]?.id)
  return (
    <TooltipProvider>
      <button type="button" onClick={() => setTabs([tabs[0]!, tabOf('new'), ...tabs.slice(1)])}>
        Add
      </button>
      <button type="button" onClick={() => setActive('c')}>
        Show c
      </button>
      <div style={{ height: 400 }}>
        <TabStrip
          tabs={tabs}
          activeId={activeId}
          onReorder={(ids) => setTabs(ids.map((id) => tabs.find((known) => known.id === id)!))}
          onClose={(id) => setTabs(tabs.filter((known) => known.id !== id))}
          {...props}
          onSelect={(id) => {
            setActive(id)
            props.onSelect?.(id)
          }}
        />
      </div>
    </TooltipProvider>
  )
}

test('a strip follows its definitions, and tells only what the person chose', async () => {
  const onSelect = vi.fn<(id: string) => void>()
  await render(<Strip initial={['a', 'b', 'c'].map((id) => tabOf(id))} onSelect={onSelect} />)
  await expect.element(tab('a')).toHaveAttribute('aria-selected', 'true')
  // Puts the new tab in second place and leaves the active id alone, so the selection has to stay
  // on a.
  await page.getByRole('button', { name: 'Add' }).click()
  await expect.poll(tabNames).toEqual(['a', 'new', 'b', 'c'])
  await expect.element(tab('a')).toHaveAttribute('aria-selected', 'true')
  await page.getByRole('button', { name: 'Show c' }).click()
  await expect.element(text('c')).toBeVisible()
  // Both changes so far came from the page, so neither may be reported as a choice.
  expect(onSelect).not.toHaveBeenCalled()
  await tab('b').click()
  await expect.poll(() => onSelect.mock.calls).toEqual([['b']])
  // A drop 4 pixels from the left edge of a places c before it. The new order goes out through
  // onReorder into the host's state and comes back as definitions.
  await userEvent.dragAndDrop(tab('c'), tab('a'), { targetPosition: { x: 4, y: 10 } })
  await expect.poll(tabNames).toEqual(['c', 'a', 'new', 'b'])
})

test('what a tab shows stays while it is hidden only where it shall', async () => {
  await render(<Strip initial={[tabOf('a', { keepAlive: true }), tabOf('b'), tabOf('c', { keepAlive: true })]} />)
  await text('a').fill('one')
  await tab('b').click()
  await text('b').fill('two')
  // Nobody has selected c yet, so its text box must not be found, although it has keepAlive.
  expect(text('c').query()).toBeNull()
  await tab('a').click()
  await expect.element(text('a')).toHaveValue('one')
  await tab('b').click()
  // The textarea of b was unmounted while a was shown and starts empty again, whereas a still had
  // its text.
  await expect.element(text('b')).toHaveValue('')
})

test('keys close tabs, choose them and open their menus, and the pointer closes any', async () => {
  // openTabContextMenuFromKeyboard looks for a context menu trigger inside the focused tab, and c
  // is the only tab here that has one.
  const withMenu = tabOf('c', {
    chrome: {
      wrapTab: (element) => (
        <ContextMenu>
          <ContextMenuTrigger asChild>{element}</ContextMenuTrigger>
          <ContextMenuContent>
            <ContextMenuItem>Rename</ContextMenuItem>
          </ContextMenuContent>
        </ContextMenu>
      ),
    },
  })
  await render(<Strip initial={[tabOf('a'), tabOf('b'), withMenu, tabOf('d', { closable: false })]} />)
  await tab('b').click()
  // Who comes back to a tab writes on there, and doesn't close it by Backspace.
  await tab('b').click()
  // The letters reach the text only if the click before has moved the focus there. On the tab
  // itself, Backspace is a closing key.
  await userEvent.keyboard('typo{Backspace}')
  await expect.element(text('b')).toHaveValue('typ')
  tab('b').element().focus()
  await userEvent.keyboard('{Delete}')
  // After b is gone, the focus goes to the tab that took its place, so work with the keyboard can
  // go on.
  await expect.element(tab('c')).toHaveFocus()
  expect(tabNames()).toEqual(['a', 'c', 'd'])
  // Shift+F10 is a menu key only without Control, Alt or Meta.
  await userEvent.keyboard('{Control>}{Shift>}{F10}{/Shift}{/Control}')
  expect(page.getByRole('menu').query()).toBeNull()
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await expect.element(page.getByRole('menuitem', { name: 'Rename' })).toBeVisible()
  const [menu, opener] = [page.getByRole('menu'), tab('c')].map((locator) => locator.element().getBoundingClientRect())
  // Adds up the horizontal and vertical distance between the menu's top left corner and the tab's
  // bottom left corner, which is where the keyboard handler places its event.
  expect(Math.abs(menu!.left - opener!.left) + Math.abs(menu!.top - opener!.bottom)).toBeLessThan(20)
  await userEvent.keyboard('{Escape}')
  await expect.element(tab('c')).toHaveFocus()
  // The arrow leads to d, which isn't closable, so Delete changes nothing.
  await userEvent.keyboard('{ArrowRight}{Delete}')
  expect(tabNames()).toEqual(['a', 'c', 'd'])
  await userEvent.keyboard('{Enter}')
  await expect.element(text('d')).toHaveFocus()
  // The first close button belongs to a. As d is the selected tab, closing a must leave the focus
  // in the text of d.
  await page.getByTitle('Close tab').first().click()
  await expect.poll(tabNames).toEqual(['c', 'd'])
  await expect.element(text('d')).toHaveFocus()
})

test('tabs give way before they are cut off', async () => {
  // Each label has a long name and a qualifier, so there are two things to save: the qualifier is
  // hidden from stage 2 on, and the name gets its smallest width at stage 3.
  const labelled = ['a', 'b', 'c', 'd'].map((id) =>
    tabOf(id, { chrome: { label: <TabLabel label={`A rather long name of ${id}`} qualifier="(preview)" /> } }),
  )
  await render(<Strip initial={labelled} />)
  const stage = () => page.getByRole('tablist').element().getAttribute('data-fit-stage')
  await expect.poll(stage).toBe('0')
  await page.screenshot({ path: '../../../../../.cache/screenshots/workspace-strip.png' })
  // At this width the strip must stop at stage 2, before the names have their smallest width; at
  // 420 it needs stage 3.
  await page.viewport(780, 600)
  await expect.poll(stage).toBe('2')
  await page.viewport(420, 600)
  await expect.poll(stage).toBe('3')
  await page.screenshot({ path: '../../../../../.cache/screenshots/workspace-strip-narrow.png' })
  // The reduction has to be undone when there is room again.
  await page.viewport(1000, 600)
  await expect.poll(stage).toBe('0')
})

test('a preview says so, and a draft goes by what is written in it', async () => {
  const draftKey = 'task\0draft'
  const options = { t: translate, closable: true, draftMenu: () => ({}), content: null }
  // The title is the first line that has text, without the blanks around it: "Mend the cart".
  taskDrafts.local.write(draftKey, { text: '\n  Mend the cart  \nand more', attachments: [] })
  await render(
    <Strip
      initial={[
        sessionPreviewTabChrome({ id: 'found', label: 'Found' }, options),
        sessionPreviewTabChrome({ id: 'draft', label: 'New session', draftKey }, options),
      ]}
    />,
  )
  await expect.element(page.getByText('(preview)')).toBeVisible()
  await expect.element(page.getByText('Mend the cart')).toBeVisible()
  // Nothing else redraws the strip here, so the label has to notice the change through its
  // subscription to the drafts. With no text left it shows its fallback.
  taskDrafts.local.write(draftKey, undefined)
  await expect.element(page.getByText('New session', { exact: true })).toBeVisible()
})

/**
 * The first tab becomes the active one; a group without tabs has null.
 */
const groupOf = (id: string, tabs: string[], pinned: string[] = []): TabGroupModel => ({
  id,
  activeId: tabs[0] ?? null,
  tabs: tabs.map((tabId) => ({ id: tabId, pinned: pinned.includes(tabId) })),
})

type Calls = Pick<GroupedTabLayoutProps, 'onSaveLayout' | 'onMoveTab' | 'onActivateTab' | 'onActivateGroup'>

/**
 * Records the calls and then changes its state as a page would. Closing or moving a tab doesn't
 * choose another active tab for the group that loses it, so activeId may name a tab that has left,
 * and the layout has to cope with that.
 */
function Groups({ savedLayout, calls }: { savedLayout?: unknown; calls: Calls }) {
  const [groups, setGroups] = useState([groupOf('left', ['a', 'b', 'c'], ['a']), groupOf('right', ['d', 'e'])])
  const [activeGroupId, setActiveGroup] = useState('left')
  // Works on the held state, so that several changes within one event build on each other.
  const change = (id: string, next: (group: TabGroupModel) => Partial<TabGroupModel>) =>
    setGroups((held) => held.map((group) => (group.id === id ? { ...group, ...next(group) } : group)))
  const without = (tabId: string) => (group: TabGroupModel) => ({
    ...group,
    tabs: group.tabs.filter(({ id }) => id !== tabId),
  })
  return (
    <TooltipProvider>
      <div style={{ height: 400 }}>
        <GroupedTabLayout
          savedLayout={savedLayout}
          onSaveLayout={calls.onSaveLayout}
          groups={groups}
          activeGroupId={activeGroupId}
          tabs={['a', 'b', 'c', 'd', 'e'].map((id) => tabOf(id))}
          onActivateTab={(groupId, tabId) => {
            calls.onActivateTab(groupId, tabId)
            change(groupId, () => ({ activeId: tabId }))
          }}
          onActivateGroup={(groupId) => {
            calls.onActivateGroup(groupId)
            setActiveGroup(groupId)
          }}
          onMoveTab={(tabId, groupId, index, order) => {
            calls.onMoveTab(tabId, groupId, index, order)
            const moved = { id: tabId, pinned: false }
            // The tab is taken out of every group before it is inserted, so the index counts
            // places without it. Moving b to index 0 of d, e gives b, d, e.
            setGroups((held) =>
              held
                .map(without(tabId))
                .map((group) =>
                  group.id === groupId
                    ? { ...group, activeId: tabId, tabs: group.tabs.toSpliced(index, 0, moved) }
                    : group,
                ),
            )
          }}
          onCloseTab={(tabId) => setGroups((held) => held.map(without(tabId)))}
        />
      </div>
    </TooltipProvider>
  )
}

const strips = () =>
  page
    .getByRole('tablist')
    .elements()
    .map((list) => names([...list.querySelectorAll('[role=tab]')]))
const createCalls = () => ({
  onSaveLayout: vi.fn<(layout: unknown) => void>(),
  onMoveTab: vi.fn<(tabId: string, groupId: string, index: number, order: string[]) => void>(),
  onActivateTab: vi.fn<(groupId: string, tabId: string) => void>(),
  onActivateGroup: vi.fn<(groupId: string) => void>(),
})

test('several strips draw what the page holds, and report moves and choices', async () => {
  const calls = createCalls()
  const { unmount } = await render(<Groups calls={calls} />)
  await expect.poll(strips).toEqual([
    ['a', 'b', 'c'],
    ['d', 'e'],
  ])
  await expect.element(tab('a')).toHaveAttribute('aria-selected', 'true')
  await expect.element(tab('d')).toHaveAttribute('aria-selected', 'true')
  // Drawing what the page holds must not come back as a move or a choice.
  expect([calls.onMoveTab, calls.onActivateTab, calls.onActivateGroup].flatMap(({ mock }) => mock.calls)).toEqual([])

  const sash = page.getByRole('separator', { name: 'Resize Tab a and Tab d' })
  // The starting value depends on the space there is, so it is read first; one arrow key then
  // takes 16 from it.
  const width = Number(sash.element().getAttribute('aria-valuenow'))
  sash.element().focus()
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(sash).toHaveAttribute('aria-valuenow', String(width - 16))

  await tab('e').click()
  // The tab e lies in the group that wasn't active, so one click reports the tab and its group,
  // each once.
  await expect.poll(() => calls.onActivateTab.mock.calls).toEqual([['right', 'e']])
  expect(calls.onActivateGroup.mock.calls).toEqual([['right']])
  await userEvent.dragAndDrop(tab('b'), tab('d'), { targetPosition: { x: 4, y: 10 } })
  await expect.poll(strips).toEqual([
    ['a', 'c'],
    ['b', 'd', 'e'],
  ])
  // The reported order is the whole new order of the target group, with the moved tab in it.
  expect(calls.onMoveTab.mock.calls).toEqual([['b', 'right', 0, ['b', 'd', 'e']]])
  await page.screenshot({ path: '../../../../../.cache/screenshots/workspace-groups.png' })

  // In the left group a is pinned, so Delete must not close it.
  tab('a').element().focus()
  await userEvent.keyboard('{Delete}')
  expect(strips()).toEqual([
    ['a', 'c'],
    ['b', 'd', 'e'],
  ])
  // The arrow leads from a to c, which isn't pinned and does close. The focus then lands in the
  // content of a, the only tab left in that group.
  await userEvent.keyboard('{ArrowRight}{Delete}')
  await expect.poll(strips).toEqual([['a'], ['b', 'd', 'e']])
  await expect.element(text('a')).toHaveFocus()
  await expect.poll(() => calls.onSaveLayout.mock.calls.length).toBeGreaterThan(0)
  await unmount()
  // Checked after unmounting, so a save on the way out counts too. Only a part is compared: the
  // layout may hold more than these two panels.
  expect(calls.onSaveLayout.mock.lastCall?.[0]).toMatchObject({ panels: { a: {}, e: {} } })
})

// A stored layout arrives as an unknown value, so the cases run from no value at all to one that
// has a grid and panels but names a component that can't be drawn. The strips must then follow the
// page's groups.
test.each([
  { name: 'nothing', savedLayout: undefined },
  { name: 'no layout', savedLayout: { panels: 7 } },
  { name: 'a grid that is cut off', savedLayout: { grid: {}, panels: {} } },
  {
    name: 'a panel that nobody can draw',
    savedLayout: { grid: { root: { type: 'branch', data: [] } }, panels: { x: { id: 'x', contentComponent: 'gone' } } },
  },
])('a layout that was stored as $name gives the plain one', async ({ savedLayout }) => {
  await render(<Groups savedLayout={savedLayout} calls={createCalls()} />)
  await expect.poll(strips).toEqual([
    ['a', 'b', 'c'],
    ['d', 'e'],
  ])
  // The strips alone wouldn't show that the content is drawn as well.
  await expect.element(text('a')).toBeVisible()
})
