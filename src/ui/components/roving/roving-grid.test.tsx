/*
 * Presses real keys in a browser against rows built with `useRovingGrid`, and reads back where the
 * focus lands. The rows stand between two plain buttons in most tests, so that leaving a row on
 * either side has a visible result. `walk` joins the names of the visited elements into one
 * string, so a whole journey is checked in one line. Between them the tests cover the path of Tab,
 * the focus after a redraw, rows that share a group, and the keys left to fields and menus.
 */
import { useRef, type ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../menus/dropdown-menu.tsx'
import { createRovingGroup } from './roving-group.ts'
import { useRovingGrid, type RovingGridOptions } from './use-roving-grid.ts'

function Grid({ children, ...options }: Partial<RovingGridOptions> & { children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  return (
    <div ref={ref} aria-label="row" {...useRovingGrid(ref, { zones: ['main', 'actions'], ...options })}>
      {children}
    </div>
  )
}

/** One button for each word; one that ends with `!` is a default. */
const Zone = ({ name, items, revision = 0 }: { name: string; items: string; revision?: number }) => (
  <span data-roving-zone={name}>
    {items.match(/\S+/g)?.map((item) => (
      <button
        key={item + revision}
        data-roving-item
        data-roving-key={item}
        data-roving-default={item.endsWith('!') || undefined}
      >
        {item}
      </button>
    ))}
  </span>
)

const Page = ({ children }: { children: ReactNode }) => (
  <>
    <button>before</button>
    {children}
    <button>after</button>
  </>
)

/**
 * The label wins over the text, so the container reads as `row` and the input as `field`, while
 * the buttons give their text.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent
const focus = (text: string) => page.getByText(text, { exact: true }).element().focus()

/** Where the focus is after each of the keys. */
async function walk(keys: string) {
  const visited = []
  for (const key of keys.split(' ')) {
    // `Back` stands for Shift+Tab; other words go to the browser as key names.
    await userEvent.keyboard(key === 'Back' ? '{Shift>}{Tab}{/Shift}' : `{${key}}`)
    visited.push(focused())
  }
  return visited.join(' ')
}

// The actions are drawn first, yet Tab enters `main`, because the order comes from `zones` and not
// from the document. It lands on the default `b!`; the second ArrowRight stays on `c`, as nothing
// wraps around. On the way back each zone offers the item it was left at, `y` and then `a`.
test('Tab crosses the zones in their own order, arrows move in one, and each remembers its item', async () => {
  await render(
    <Page>
      <Grid escapeToGrid>
        <Zone name="actions" items="x y" />
        <Zone name="main" items="a b! c" />
      </Grid>
    </Page>,
  )
  focus('before')
  expect(await walk('Tab ArrowRight ArrowRight Home Tab End Tab')).toBe('b! c c a x y after')
  expect(await walk('Back Back Back')).toBe('y a before')
  expect(await walk('Tab Escape Tab Escape Back')).toBe('a row a row before')
})

test('a redraw that drops the focused item puts the focus on the nearest, unless it has left', async () => {
  const Row = (props: { items: string; revision?: number }) => (
    <Page>
      <Grid>
        <Zone name="main" items="a b!" />
        <Zone name="actions" {...props} />
      </Grid>
    </Page>
  )
  const { rerender } = await render(<Row items="x y z" />)
  focus('y')
  // Each new revision changes the React keys, so even a button with the same text is a new
  // element. `y` is first found by its key, although it moved from index 1 to 2. Once it is gone,
  // index 2 is clamped to 1, which is `x`. With the zone empty, the default of the remaining items
  // is taken.
  for (const [items, expected] of [
    ['w x y', 'y'],
    ['w x', 'x'],
    ['', 'b!'],
  ] as const) {
    await rerender(<Row items={items} revision={items.length + 1} />)
    await expect.poll(focused).toBe(expected)
  }
  await rerender(<Row items="x" />)
  focus('x')
  // The click takes the focus away while `x` is still in the page, so removing `x` afterwards must
  // leave the focus on the body.
  await userEvent.click(document.documentElement, { position: { x: 300, y: 5 }, force: true })
  await rerender(<Row items="" />)
  expect(document.activeElement).toBe(document.body)
})

test('the rows of a group are one stop, at the row that had the focus last', async () => {
  const group = createRovingGroup()
  const List = ({ rows }: { rows: string[] }) => (
    <Page>
      {rows.map((row) => (
        <Grid key={row} group={group}>
          <Zone name="main" items={row} />
        </Grid>
      ))}
    </Page>
  )
  const { rerender } = await render(<List rows={['one', 'two', 'three']} />)
  focus('two')
  expect(await walk('Tab Back Back Tab Tab')).toBe('after two before two after')
  // Removing the row that held the group passes the tab stop to the first row left in the
  // document, `one`.
  await rerender(<List rows={['one', 'three']} />)
  expect(await walk('Back Back')).toBe('one before')
})

test('up and down go to the host, but fields and menu buttons keep their keys', async () => {
  const onVertical = vi.fn<NonNullable<RovingGridOptions['onVertical']>>()
  const onContextMenu = vi.fn<() => void>()
  await render(
    <Grid onVertical={onVertical} escapeToGrid contextMenuKeys>
      <span onContextMenu={onContextMenu}>
        <Zone name="main" items="a b" />
      </span>
      <DropdownMenu>
        <DropdownMenuTrigger data-roving-item>more</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem>rename</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <input data-roving-item aria-label="field" />
    </Grid>,
  )
  focus('b')
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  expect(onContextMenu).toHaveBeenCalledOnce()
  // The mock moves nothing, so ArrowDown leaves the focus on `b`. ArrowUp then comes from the
  // container and reports null.
  expect(await walk('ArrowDown Escape ArrowUp')).toBe('b row row')
  focus('more')
  await userEvent.keyboard('{ArrowDown}')
  await expect.poll(focused).toBe('rename')
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe('more')
  // Items outside a marked zone count as `main`, so End goes from `more` to the field, which then
  // keeps its arrows.
  expect(await walk('End ArrowLeft ArrowDown')).toBe('field field field')
  expect(onVertical.mock.calls).toEqual([
    [1, { key: 'b', zone: 'main', zoneIndex: 1 }],
    [-1, null],
  ])
})
