/*
 * Drives real popovers, dialogs and pointer shields in a browser, with presses at coordinates and
 * real keys. The tests check which layer reacts, what the page beneath gets to notice, and where
 * the focus ends up. Much of this settles after the event, so they wait for elements and poll the
 * focus before the next step.
 */
import { useState } from 'react'
import { beforeAll, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { announceText } from '../announce-text.ts'
import { Button } from '../button/button.tsx'
import { IconButton } from '../button/icon-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../dialog/dialog.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../popover/popover.tsx'
import { isBehindOpenLayer } from './focused-element.ts'
import { createPointerShield, pointerShieldMarker } from './pointer-shield.ts'

beforeAll(() => page.viewport(1000, 700))

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Clicks the point where the button lies, not the button: whatever is on top there gets the press,
 * such as a shield. `force` skips the check that the target can take it. The rectangle counts from
 * the window and the position from the root element, so the two agree only while the page isn't
 * scrolled.
 */
const pressAt = (name: string) => {
  const { left, top, width, height } = button(name).element().getBoundingClientRect()
  return userEvent.click(document.documentElement, {
    position: { x: left + width / 2, y: top + height / 2 },
    force: true,
  })
}

/**
 * The second popover stands in the content of the first, so `Inner` shows only while both are
 * open, and `More` while the outer one is.
 */
function Page({ onDelete }: { onDelete: () => void }) {
  return (
    <div style={{ padding: 200, display: 'flex', gap: 200 }}>
      <Popover>
        <PopoverTrigger asChild>
          <IconButton label="Filter">F</IconButton>
        </PopoverTrigger>
        <PopoverContent>
          <Popover>
            <PopoverTrigger asChild>
              <Button>More</Button>
            </PopoverTrigger>
            <PopoverContent>
              <Button>Inner</Button>
            </PopoverContent>
          </Popover>
        </PopoverContent>
      </Popover>
      <Button onClick={onDelete}>Delete</Button>
    </div>
  )
}

test('a press outside a popover closes it alone, and doesn’t press the button beneath', async () => {
  const onDelete = vi.fn<() => void>()
  await render(<Page onDelete={onDelete} />)
  await userEvent.click(button('Filter'))
  await userEvent.click(button('More'))
  await expect.element(button('Inner')).toBeVisible()

  // Closes the inner popover only. The outer one stays, and the focus is back on the button that
  // opened the inner one.
  await pressAt('Delete')
  await expect.element(button('Inner')).not.toBeInTheDocument()
  await expect.element(button('More')).toBeVisible()
  expect(document.activeElement).toBe(button('More').element())

  await pressAt('Delete')
  await expect.element(button('More')).not.toBeInTheDocument()
  expect(document.activeElement).toBe(button('Filter').element())
  expect(onDelete).not.toHaveBeenCalled()

  // With no popover left the same press arrives. That proves the point was right, and that the
  // earlier presses were really held back.
  await pressAt('Delete')
  expect(onDelete).toHaveBeenCalledOnce()
})

test('Escape closes only the layer on top, and the focus goes back step by step', async () => {
  // The dialog opens by a key in the field and has no trigger, so the field that had the focus is
  // the only place to go back to.
  function Editor() {
    const [open, setOpen] = useState(false)
    return (
      <>
        <input aria-label="Name" onKeyDown={(event) => event.key === 'F2' && setOpen(true)} />
        <Dialog open={open} onOpenChange={setOpen}>
          <DialogContent aria-describedby={undefined}>
            <DialogTitle>Options</DialogTitle>
            <Page onDelete={() => {}} />
          </DialogContent>
        </Dialog>
      </>
    )
  }
  await render(<Editor />)
  const name = page.getByRole('textbox')
  await userEvent.click(name)
  await userEvent.keyboard('{F2}')
  await userEvent.click(button('Filter'))
  await userEvent.click(button('More'))
  await expect.element(button('Inner')).toBeVisible()

  // What vanishes with each Escape, and the trigger that then has the focus. Had one Escape closed
  // two layers, `More` would be gone too early to take it.
  for (const [gone, focused] of [
    ['Inner', 'More'],
    ['More', 'Filter'],
  ] as const) {
    await userEvent.keyboard('{Escape}')
    await expect.element(button(gone)).not.toBeInTheDocument()
    await expect.poll(() => document.activeElement).toBe(button(focused).element())
  }
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.poll(() => document.activeElement).toBe(name.element())
})

test('the rest of a press is swallowed when the popover closes under it, and only then', async () => {
  const onClick = vi.fn<() => void>()
  await render(<Button onClick={onClick}>Beneath</Button>)
  // Gives a bare element the marker, under the attribute name that the module itself exports, and
  // answers the shield made for it, if any.
  const addShield = (options: { marked: boolean }) => {
    const content = document.body.appendChild(document.createElement('div'))
    if (options.marked) content.setAttribute(Object.keys(pointerShieldMarker).join(), '')
    return createPointerShield(content)
  }
  expect(addShield({ marked: false })).toBeUndefined()

  const closing = addShield({ marked: true })
  // The shield goes at `pointerdown`, so the rest of the same press would fall on the button under
  // it. That rest must not become a click, while the next press has to count again.
  closing?.addEventListener('pointerdown', () => closing.remove())
  await pressAt('Beneath')
  expect(onClick).not.toHaveBeenCalled()
  await pressAt('Beneath')
  expect(onClick).toHaveBeenCalledOnce()

  // A shield that outlasts the press gets its click as usual: nothing is swallowed here.
  const staying = addShield({ marked: true })
  const onShieldClick = vi.fn<() => void>()
  staying?.addEventListener('click', onShieldClick)
  await pressAt('Beneath')
  expect(onShieldClick).toHaveBeenCalledOnce()
  // Left in place, it would lie over the page in the tests that follow.
  staying?.remove()
})

test('the page is behind a modal dialog also while nothing in there has the focus', async () => {
  await render(
    <>
      <textarea aria-label="Page" />
      <Dialog open>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>New task</DialogTitle>
          <textarea aria-label="Task" />
        </DialogContent>
      </Dialog>
    </>,
  )
  const task = page.getByRole('textbox', { name: 'Task' }).element() as HTMLElement
  // The focus must have arrived first, or `blur` would have nothing to take away.
  await expect.element(task).toHaveFocus()
  // Now the body has the focus, so `isBehindOpenLayer` can't find the dialog from the active
  // element. Only the `aria-hidden` or `inert` around the page's field still tells that it is
  // behind.
  task.blur()
  expect([isBehindOpenLayer(document.querySelector('[aria-label=Page]')!), isBehindOpenLayer(task)]).toEqual([
    true,
    false,
  ])
})

test('a screen reader also speaks what is announced while a dialog is open', async () => {
  announceText('Before')
  await render(
    <Dialog open>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>Options</DialogTitle>
      </DialogContent>
    </Dialog>,
  )
  await expect.element(page.getByRole('dialog')).toBeVisible()
  announceText('Copied')
  // `getByRole` passes over what `aria-hidden` hides, so finding the status shows that the open
  // dialog hasn't hidden it from screen readers.
  await expect.element(page.getByRole('status').filter({ hasText: 'Copied' })).toBeInTheDocument()
})
