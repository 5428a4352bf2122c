/*
 * Runs the shared controls in a real browser, because focus, computed styles, layout and the way
 * events travel decide whether they work. Rendered controls are mostly found by role and name, as
 * assistive technology finds them, while plain functions are called with values. Where a result
 * comes later, as after a transition, the assertion retries until it holds. The theme's base
 * stylesheet is loaded once for all the tests.
 */
import { useRef } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { Button } from './button/button.tsx'
import { PinToggle, RefreshButton } from './button/icon-button.tsx'
import { mergeClassNames } from './class-names.ts'
import { copyTextToClipboard, copyWithHiddenTextarea, readClipboardImages } from './clipboard/clipboard.ts'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from './collapsible/collapsible.tsx'
import { Dialog, DialogContent, DialogTitle } from './dialog/dialog.tsx'
import { ListDialog } from './dialog/list-dialog.tsx'
import { trapTabFocus } from './layers/focusable.ts'
import { probeColour } from './probe-colour.ts'
import { scrollEdges } from './scroll-edges.ts'
import { AppSpinner } from '../uncalled/app-spinner.tsx'
import { setBootStatusLine } from '../uncalled/boot-status-line.ts'
import { PathLabel } from './text/path-label.tsx'
import { GhostInsetRow } from './toolbar/ghost-inset-row.tsx'

// Spies sit on the page's own clipboard and document, which the tests share, so one left in place
// would change those that follow.
afterEach(() => vi.restoreAllMocks())

/**
 * Without `exact`, a name also matches as a part of a longer one, and in any case.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('class names come from texts, lists and conditions', () => {
  // The nested list is flattened, and the map gives `c` but not `d`, as 0 is falsy. Dropped values
  // leave no extra spaces behind.
  expect(mergeClassNames('a', [false, ['b', null]], { c: true, d: 0 }, undefined, '')).toBe('a b c')
})

test('a button that is busy or explains why it is off does nothing, and keeps the focus', async () => {
  const onClick = vi.fn<() => void>()
  await render(
    <>
      <Button loading onClick={onClick}>
        Save
      </Button>
      <RefreshButton label="Refresh" disabled onClick={onClick} />
    </>,
  )
  // Save is inert through `loading`, Refresh through `aria-disabled`. Neither has the native
  // `disabled`, with which `focus()` would do nothing. Enter still makes a click, which the button
  // swallows.
  for (const name of ['Save', 'Refresh']) {
    const element = button(name).element() as HTMLElement
    element.focus()
    await userEvent.keyboard('{Enter}')
    expect(document.activeElement).toBe(element)
  }
  expect(onClick).not.toHaveBeenCalled()
})

test('a pin toggles without running the row that it stands in', async () => {
  const onRow = vi.fn<() => void>()
  const onToggle = vi.fn<() => void>()
  await render(
    <div role="presentation" onClick={onRow}>
      <PinToggle isPinned={false} onToggle={onToggle} setLabel="Pin" unsetLabel="Unpin" />
    </div>,
  )
  // The click would bubble up to the surrounding `div`, so a count of 0 there shows that the pin
  // stops it.
  await userEvent.click(button('Pin'))
  expect([onToggle.mock.calls.length, onRow.mock.calls.length]).toEqual([1, 0])
})

test('without a clipboard a text is copied all the same, even out of a dialog', async () => {
  await render(
    <Dialog open>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Share</DialogTitle>
        <input aria-label="Link" defaultValue="https://example.org" />
      </DialogContent>
    </Dialog>,
  )
  const field = page.getByRole('textbox').element() as HTMLInputElement
  field.focus()
  const onFocusChange = vi.fn<() => void>()
  // Added after the field took the focus, so that it would hear just the changes that the copying
  // makes.
  field.addEventListener('blur', onFocusChange)
  let copied = ''
  // The event fires during `execCommand`, while the hidden textarea is still selected, so this
  // sees the text that is being copied.
  document.addEventListener('copy', () => (copied = document.getSelection()?.toString() ?? ''), { once: true })

  // Browsers let a page copy only in the seconds after a press.
  let isCopied = false
  field.addEventListener('click', () => {
    // A partial selection shows that the field gets back its own range, and not just the focus.
    field.setSelectionRange(2, 5)
    isCopied = copyWithHiddenTextarea('the text')
  })
  await page.getByRole('textbox').click()
  expect([isCopied, copied]).toEqual([true, 'the text'])
  expect(document.activeElement).toBe(field)
  expect([field.selectionStart, field.selectionEnd]).toEqual([2, 5])
  // The focus does leave the field for a moment. Capturing listeners on the window stop the event
  // before it gets here.
  expect(onFocusChange).not.toHaveBeenCalled()
})

test('a refused clipboard is a failure, and images keep their kind', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('refused'))
  const execCommand = vi.spyOn(document, 'execCommand')
  expect(await copyTextToClipboard('x')).toBe(false)
  // The textarea is the way out when there is no clipboard at all. A refusal is final and isn't
  // worked around.
  expect(execCommand).not.toHaveBeenCalled()

  const item = (type: string) => new ClipboardItem({ [type]: new Blob(['x'], { type }) })
  vi.spyOn(navigator.clipboard, 'read').mockResolvedValue([item('text/plain'), item('image/svg+xml')])
  const images = await readClipboardImages()
  // The text item has no image type and drops out. The file's ending is all that follows `image/`,
  // hence `svg+xml`.
  expect(images.map(({ name, type }) => [name, type])).toEqual([['pasted-image.svg+xml', 'image/svg+xml']])
})

// Half red over white leaves green and blue at 127.5, which may round to 7f or 80. With nothing
// given to lie over, the half blue comes out as its full colour.
test.each([
  { colour: 'transparent', expected: /^null$/ },
  { colour: 'no colour', expected: /^null$/ },
  { colour: 'oklch(0.6 0.2 30)', expected: /^#[0-9a-f]{6}$/ },
  { colour: 'rgb(255 0 0 / 0.5)', over: 'white', expected: /^#ff(?:7f|80)(?:7f|80)$/ },
  { colour: 'rgb(0 0 255 / 0.5)', expected: /^#0000ff$/ },
])('$colour over $over is $expected', ({ colour, over, expected }) => {
  // `String` turns a null answer into the text "null", so that one kind of pattern serves every
  // row.
  expect(String(probeColour(colour, { over }))).toMatch(expected)
})

// The numbers are the position, the visible length and the whole length. In the first row all
// fits; in the second, one pixel from the start doesn't count as scrolled; in the third, 200 + 100
// reaches the end at 300.
test.each([
  { at: [0, 100, 100], expected: { start: false, end: false } },
  { at: [1, 100, 300], expected: { start: false, end: true } },
  { at: [200, 100, 300], expected: { start: true, end: false } },
] as const)('scrolled to $at the edges are $expected', ({ at: [position, client, scroll], expected }) => {
  expect(scrollEdges(position, client, scroll)).toEqual(expected)
})

test('the glyph of a ghost button stands on the edge of the content, as far as there is room', async () => {
  const row = (gutter: number) => (
    <GhostInsetRow key={gutter} bleed="start" gutter={gutter} data-testid={`gutter ${gutter}`}>
      <Button variant="ghost" size="xs" iconOnly aria-label="x" />
      <Button variant="ghost" size="xs" aria-pressed>
        On
      </Button>
      <Button variant="ghost" size="xs" aria-expanded aria-haspopup>
        Menu
      </Button>
    </GhostInsetRow>
  )
  await render([1, 2, 5].map(row))
  const marginsOf = (gutter: number) =>
    [...page.getByTestId(`gutter ${gutter}`).element().children].map((child) => getComputedStyle(child).marginLeft)
  // A negative margin pulls the first button out over the gutter. A gutter of 1 leaves no room for
  // that, and from 2 to 5 the shift grows by just one pixel.
  expect([1, 2, 5].map((gutter) => marginsOf(gutter)[0])).toEqual(['0px', '-4px', '-5px'])
  // Buttons after the first aren't pulled out, however wide the gutter is.
  expect(marginsOf(5).slice(1)).toEqual(['1px', '0px'])
})

test('the end of a path stays in sight, and only its last part stands out', async () => {
  await render(
    <div style={{ width: 90 }}>
      <PathLabel path="/src/button/src/" emphasizeBasename tooltip={false} />
    </div>,
  )
  const run = document.querySelector('bdi')
  // `src` stands in the path twice, and the path ends in a slash. Just the last name may be
  // marked, without that slash. A missing element fails here, before the zeros below could hide
  // it.
  expect(run?.innerHTML).toBe('/src/button/<strong>src</strong>/')
  const end = run?.getBoundingClientRect().right ?? 0
  // The box is too narrow for the path, so the right edges show which end gets cut off.
  expect(end).toBeLessThanOrEqual(run?.parentElement?.getBoundingClientRect().right ?? 0)
})

test('Tab stays inside a trap, and comes back into it', async () => {
  await render(
    <>
      <button type="button">Outside</button>
      <div data-testid="trap">
        <button type="button">One</button>
        <button type="button" style={{ display: 'none' }}>
          Hidden
        </button>
        <button type="button">Two</button>
      </div>
      <div data-testid="empty" />
    </>,
  )
  const press = (container: string, from: string, shiftKey = false) => {
    const element = button(from).element() as HTMLElement
    element.focus()
    const preventDefault = vi.fn<() => void>()
    trapTabFocus(page.getByTestId(container).element() as HTMLElement, { shiftKey, preventDefault })
    return preventDefault.mock.calls.length ? document.activeElement?.textContent : 'left to the browser'
  }
  // From outside, Tab enters at the first button and Shift+Tab at the last. Inside, the trap steps
  // in just at the ends, where the focus wraps around.
  expect(press('trap', 'Outside')).toBe('One')
  expect(press('trap', 'Outside', true)).toBe('Two')
  expect(press('trap', 'Two')).toBe('One')
  expect(press('trap', 'One', true)).toBe('Two')
  expect(press('trap', 'One')).toBe('left to the browser')
  // With nothing in it to focus, the container must not swallow the key.
  expect(press('empty', 'One')).toBe('left to the browser')
})

test('a list dialog keeps its height while its list gets shorter, and its field the focus', async () => {
  function Picker({ rows, open = true }: { rows: number; open?: boolean }) {
    const row = useRef<HTMLButtonElement>(null)
    const input = useRef<HTMLInputElement>(null)
    return (
      <>
        <button ref={row} type="button">
          Row
        </button>
        <ListDialog open={open} heading="Pick one" rowRef={row} inputRef={input} onClose={() => {}}>
          <input ref={input} />
          {Array.from({ length: rows }, (_, index) => (
            <button key={index} type="button">
              Choice {index}
            </button>
          ))}
        </ListDialog>
      </>
    )
  }
  const screen = await render(<Picker rows={12} />)
  const dialog = page.getByRole('dialog')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  // The least height is set some time after opening, so the height is read once it is there.
  await expect.poll(() => dialog.element().getAttribute('style')).toContain('min-height')
  const height = (dialog.element() as HTMLElement).offsetHeight

  await screen.rerender(<Picker rows={1} />)
  expect((dialog.element() as HTMLElement).offsetHeight).toBe(height)
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(button('Choice 0')).toHaveFocus()
  await userEvent.hover(button('Choice 0'))
  // Hovering a choice hands the focus back to the field, so that typing goes on there.
  await expect.element(page.getByRole('textbox')).toHaveFocus()

  await screen.rerender(<Picker rows={1} open={false} />)
  // Closing returns the focus to the element in `rowRef`.
  await expect.element(button('Row')).toHaveFocus()
})

test('a section keeps what is in it after it closed, out of reach', async () => {
  await render(
    <Collapsible>
      <CollapsibleTrigger>Details</CollapsibleTrigger>
      <CollapsibleContent>
        <input aria-label="Note" />
      </CollapsibleContent>
    </Collapsible>,
  )
  // The content isn't drawn before the first opening.
  expect(document.querySelector('input')).toBeNull()
  await userEvent.click(button('Details'))
  await userEvent.fill(page.getByRole('textbox'), 'kept')
  await userEvent.click(button('Details'))
  // A search by role passes over what is hidden from assistive technology, while `querySelector`
  // still finds it. Together they show that the input is out of reach but not unmounted. Its text
  // lives in the element alone, so a new one would be empty.
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  expect(document.querySelector('input')?.value).toBe('kept')
})

test('several spinners have gradients of their own', async () => {
  await render([<AppSpinner key="a" />, <AppSpinner key="b" />])
  const ids = [...document.querySelectorAll('.orvane-spinner [id]')].map(({ id }) => id)
  // An id that two spinners shared would lead both to the first one's gradient.
  expect(new Set(ids).size).toBe(6)
  // Takes the id out of a fill such as `url(#x)`, quoted or not. Without a match `fill` is
  // undefined, and the check below fails.
  const [, fill] =
    /url\(["']?#(.+?)["']?\)/.exec(document.querySelector('.orvane-spinner circle')?.getAttribute('fill') ?? '') ?? []
  expect(ids).toContain(fill)
})

test('a new status line takes the place of the one before it', async () => {
  const container = document.body.appendChild(document.createElement('div'))
  setBootStatusLine(container, 'Starting')
  setBootStatusLine(container, 'Starting')
  setBootStatusLine(container, 'Reading', 'rtl')
  // The repeated text added no line of its own: one leaves and one enters.
  expect([...container.children].map(({ className }) => className)).toEqual([
    'boot-line boot-line--leave',
    'boot-line boot-line--enter',
  ])
  // The old line stays while it leaves, and then goes by itself.
  await expect.poll(() => container.childElementCount).toBe(1)
  expect(container.querySelector<HTMLElement>('.boot-line__sweep')?.dataset.heading).toBe('rtl')
  // The test put this container into the page by hand, so it has to take it out as well.
  container.remove()
})
