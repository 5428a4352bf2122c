/*
 * Drives the menus in a browser page by mouse, keyboard and finger, and checks what a user would
 * notice: what is on screen, where the focus is, and which presses got through. Each test renders
 * its own small tree and finds its parts by role or text. `Actions` is the menu that several tests
 * share, and `Renaming` puts it beside a dialog. The steps of a test build on the state the step
 * before left, so their order matters. Opening, closing and focus may settle late, so such checks
 * are often retried, while a plain `expect` must hold at that very moment.
 */
import { useState } from 'react'
import { beforeAll, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { Button } from '../primitives/button/button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../primitives/dialog/dialog.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuTrigger } from './context-menu.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './dropdown-menu.tsx'

import { centreOf, finger } from '../testing/real-input.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../primitives/tooltip/tooltip.tsx'
import { CommandInput, CommandItem, CommandItems, CommandList } from '../surfaces/command-list.tsx'
import { MenuConfirmPanel, PickerActionRow, PickerMenuContent } from './picker.tsx'

// The checks on position and size count on this window: a menu of 1200 pixels must not fit its
// width, and a picker that opens upwards needs its height.
beforeAll(() => page.viewport(900, 600))

/**
 * A locator looks the element up anew at each use, so the same call serves before the menu opens
 * and after it has closed.
 */
const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A function rather than a value, so that `expect.poll(focused)` reads the active element again on
 * each try.
 */
const focused = () => document.activeElement

/**
 * Without `onRename` the first item has no handler, and choosing it does no more than the menu
 * does by itself.
 */
function Actions({ onRename }: { onRename?: () => void }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button>Actions</Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem handsOffFocus onSelect={onRename}>
          Rename
        </DropdownMenuItem>
        <DropdownMenuSub>
          <DropdownMenuSubTrigger>Move to</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <DropdownMenuItem>Archive</DropdownMenuItem>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

test('Escape closes the sub-menu alone, which stays closed until somebody touches its trigger', async () => {
  await render(<Actions />)
  await userEvent.click(button('Actions'))
  await userEvent.hover(item('Move to'))
  await expect.element(item('Archive')).toBeVisible()

  // The pointer still rests on "Move to" here, so the sub-menu could open again without any new
  // input.
  await userEvent.keyboard('{Escape}')
  await expect.element(item('Archive')).not.toBeInTheDocument()
  expect(focused()).toBe(item('Move to').element())
  // An absence that is checked once would pass even if the sub-menu came back a moment later, so
  // the test waits 200 ms and looks again.
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(item('Archive').query()).toBeNull()

  await userEvent.keyboard('{ArrowRight}')
  await expect.element(item('Archive')).toBeVisible()
  // The first Escape takes the sub-menu that ArrowRight has just opened, the second the menu
  // around it.
  await userEvent.keyboard('{Escape}{Escape}')
  await expect.element(item('Rename')).not.toBeInTheDocument()
})

test('a tip on an item takes no Escape of its own, and a closed menu leaves nothing over the page', async () => {
  const onDelete = vi.fn<() => void>()
  await render(
    <div style={{ display: 'flex', gap: 500, padding: 20 }}>
      <DropdownMenu>
        <DropdownMenuTrigger>Options</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>Provider</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <Tooltip>
                <TooltipTrigger asChild>
                  <DropdownMenuItem>GitLab</DropdownMenuItem>
                </TooltipTrigger>
                <TooltipContent side="right">It can’t be reached</TooltipContent>
              </Tooltip>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
        </DropdownMenuContent>
      </DropdownMenu>
      <Button onClick={onDelete}>Delete</Button>
    </div>,
  )
  await userEvent.click(button('Options'))
  await userEvent.hover(item('Provider'))
  await userEvent.hover(item('GitLab'))
  // The tip has to be there before the key is pressed, or the next step would prove nothing about
  // who takes Escape.
  await expect.element(page.getByRole('tooltip')).toBeInTheDocument()

  // One press has to close the sub-menu although the tip is showing; the second press below is
  // then left for the outer menu.
  await userEvent.keyboard('{Escape}')
  await expect.element(item('GitLab')).not.toBeInTheDocument()
  expect(focused()).toBe(item('Provider').element())
  await userEvent.keyboard('{Escape}')
  await expect.element(item('Provider')).not.toBeInTheDocument()
  // An ordinary click, not a forced one as in the test of presses outside: it has to reach the
  // button itself, which a leftover layer over the page would prevent.
  await userEvent.click(button('Delete'))
  expect(onDelete).toHaveBeenCalledOnce()
})

test('a key opens the menu on its first item, and the focus goes back where it was', async () => {
  await render(<Actions />)
  // Focus is set directly because a click would open the menu by pointer, and it also gives the
  // menu a known place to return the focus to.
  button('Actions').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(focused).toBe(item('Rename').element())
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe(button('Actions').element())
})

test('a press outside closes the menu and presses nothing else', async () => {
  const onDelete = vi.fn<() => void>()
  await render(
    <div style={{ display: 'flex', gap: 300, padding: 20 }}>
      <Actions />
      <ContextMenu>
        <ContextMenuTrigger>Row</ContextMenuTrigger>
        <ContextMenuContent>
          <ContextMenuItem>Copy</ContextMenuItem>
        </ContextMenuContent>
      </ContextMenu>
      <Button onClick={onDelete}>Delete</Button>
    </div>,
  )
  // Presses a point of the window instead of the button, since an open menu may keep the button
  // from being a valid target. The position counts from the corner of the root element, so with
  // the page unscrolled a button at (400, 20) is pressed at (408, 28), just inside its edge. It is
  // measured anew on each call.
  const pressDelete = () => {
    const { left, top } = button('Delete').element().getBoundingClientRect()
    return userEvent.click(document.documentElement, { position: { x: left + 8, y: top + 8 }, force: true })
  }
  await userEvent.click(button('Actions'))
  await expect.element(item('Rename')).toBeVisible()
  await pressDelete()
  await expect.element(item('Rename')).not.toBeInTheDocument()

  await userEvent.click(page.getByText('Row'), { button: 'right' })
  await expect.element(item('Copy')).toBeVisible()
  await pressDelete()
  await expect.element(item('Copy')).not.toBeInTheDocument()
  expect(onDelete).not.toHaveBeenCalled()

  // With no menu open, the same press must arrive. This shows that the point does lie on the
  // button, and that closing a menu doesn't swallow later presses.
  await pressDelete()
  expect(onDelete).toHaveBeenCalledOnce()
})

test('a tap outside closes the menu of a long press and presses nothing else', async () => {
  const onPress = vi.fn<(name: string) => void>()
  await render(
    <div style={{ display: 'flex', gap: 200, padding: 20 }}>
      <ContextMenu>
        <ContextMenuTrigger>Row</ContextMenuTrigger>
        <ContextMenuContent>
          <ContextMenuItem>Copy</ContextMenuItem>
        </ContextMenuContent>
      </ContextMenu>
      {['Delete', 'Keep'].map((name) => (
        <Button key={name} onClick={() => onPress(name)}>
          {name}
        </Button>
      ))}
    </div>,
  )
  // Both halves of a tap are sent separately, as the press and its release can be treated
  // differently.
  const tap = async (name: string) => {
    await finger.down(centreOf(button(name).element()))
    await finger.up()
  }
  // The finger stays down until the menu shows, which makes this a long press; lifting it earlier
  // would be a plain tap.
  await finger.down(centreOf(page.getByText('Row').element()))
  await expect.element(item('Copy')).toBeVisible()
  await finger.up()
  await tap('Delete')
  await expect.element(item('Copy')).not.toBeInTheDocument()
  await tap('Keep')
  // The exact list covers both halves of the rule: the tap on Delete only closed the menu, and the
  // very next tap went through.
  await expect.poll(() => onPress.mock.calls).toEqual([['Keep']])
})

/** A menu whose dialog opens once `code` is there. */
function Renaming({ code }: { code?: Promise<void> }) {
  // The dialog has no trigger of its own, so on closing, the focus can only find its way back
  // through the menu that was used.
  const [isOpen, setOpen] = useState(false)
  // Without `code` this runs while the item is being selected; with it, only after the promise
  // resolves, when the menu may be long gone.
  const open = () => setOpen(true)
  return (
    <>
      <Actions onRename={() => (code ? void code.then(open) : open())} />
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Rename</DialogTitle>
          <input aria-label="Name" />
        </DialogContent>
      </Dialog>
    </>
  )
}

test('an item that opens a dialog hands the focus over to it', async () => {
  await render(<Renaming />)
  await userEvent.click(button('Actions'))
  await userEvent.click(item('Rename'))
  await expect.element(item('Move to')).not.toBeInTheDocument()
  // Until the dialog exists, `element()` throws, which the poll takes as a reason to try again.
  await expect.poll(() => page.getByRole('dialog').element().contains(focused())).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe(button('Actions').element())
})

test('a dialog that had to be loaded first also gives the focus back to the button of its menu', async () => {
  // The test holds the promise itself, so it decides when the loading ends.
  const code = Promise.withResolvers<void>()
  await render(<Renaming code={code.promise} />)
  await userEvent.click(button('Actions'))
  await userEvent.click(item('Rename'))
  // Waits until the menu is gone and nothing has the focus. Resolving earlier could open the
  // dialog while the menu is still closing, which is the case of the test before.
  await expect.poll(focused).toBe(document.body)
  code.resolve()
  await expect.poll(() => page.getByRole('dialog').element().contains(focused())).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe(button('Actions').element())
})

test('a context menu follows its owner, and opens where the press was', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>()
  const Row = ({ open }: { open?: boolean }) => (
    <ContextMenu open={open} onOpenChange={onOpenChange}>
      <ContextMenuTrigger asChild>
        <div style={{ width: 400, height: 200 }}>Row</div>
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem>Copy</ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
  const { rerender } = await render(<Row open={false} />)
  await userEvent.click(page.getByText('Row'), { button: 'right' })
  // The owner said `false`, so the press is reported as a wish to open and nothing appears.
  await expect.poll(() => onOpenChange.mock.calls).toEqual([[true]])
  expect(item('Copy').query()).toBeNull()

  // Leaving `open` out hands the state over to the menu, so the same kind of press now opens it.
  await rerender(<Row />)
  await userEvent.click(page.getByText('Row'), { button: 'right', position: { x: 150, y: 60 } })
  await expect.element(item('Copy')).toBeVisible()
  const row = page.getByText('Row').element().getBoundingClientRect()
  const menu = page.getByRole('menu').element().getBoundingClientRect()
  // A press at (150, 60) within the row gives (152, 60): the menu's left edge stands 2 pixels to
  // the right of the press, its top edge level with it. Rounding drops fractions of a pixel.
  expect([Math.round(menu.left - row.left), Math.round(menu.top - row.top)]).toEqual([152, 60])
})

test('a picker is searched at once, and stays small however much it holds', async () => {
  const onSelect = vi.fn<(name: string) => void>()
  const picker = page.getByRole('group', { name: 'Branch' })
  const names = Array.from({ length: 50 }, (_, index) => `branch-${index}`)
  // The picker opens above its trigger by default, so the padding makes room for it there.
  await render(
    <div style={{ paddingTop: 400 }}>
      <DropdownMenu>
        <DropdownMenuTrigger>Branch</DropdownMenuTrigger>
        <PickerMenuContent>
          <CommandList>
            <CommandInput aria-label="Find" />
            <CommandItems aria-label="Branches">
              {names.map((name) => (
                <CommandItem key={name} onSelect={() => onSelect(name)}>
                  {name}
                </CommandItem>
              ))}
              <PickerActionRow label="New branch" searchText="" onSelect={() => onSelect('new')} />
            </CommandItems>
          </CommandList>
        </PickerMenuContent>
      </DropdownMenu>
    </div>,
  )
  await userEvent.click(button('Branch'))
  // The focus gets here by way of the picker's content, which passes it on to the first input it
  // holds.
  await expect.poll(focused).toBe(page.getByRole('combobox').element())
  // `offsetHeight` ignores transforms, so an opening animation that scales the picker can't
  // disturb the figure.
  expect((picker.element() as HTMLElement).offsetHeight).toBe(260)
  // Of the names from branch-0 to branch-49, only branch-42 contains "h-42", so Enter has a single
  // branch to pick.
  await userEvent.keyboard('h-42{Enter}')
  expect(onSelect.mock.calls).toEqual([['branch-42']])
  await userEvent.keyboard('{Escape}')
  await expect.element(picker).not.toBeInTheDocument()
})

test('a menu asks before something is lost, and is answered with the keys', async () => {
  const onDelete = vi.fn<() => void>()
  function Deleting() {
    const [isAsking, setAsking] = useState(false)
    // Going back and closing both just clear `isAsking` here, which brings the item back in place
    // of the question.
    const confirm = {
      title: 'Delete the session?',
      render: (close: () => void, back: () => void) => (
        <>
          <Button onClick={back}>Keep</Button>
          <Button onClick={() => [onDelete(), close()]}>Delete</Button>
        </>
      ),
    }
    // Preventing the default of the select event keeps the menu open, so the question can take the
    // place of the item inside it.
    return (
      <DropdownMenu>
        <DropdownMenuTrigger>Session</DropdownMenuTrigger>
        <DropdownMenuContent>
          {isAsking ? (
            <MenuConfirmPanel confirm={confirm} onBack={() => setAsking(false)} onClose={() => setAsking(false)} />
          ) : (
            <DropdownMenuItem onSelect={(event) => [event.preventDefault(), setAsking(true)]}>Delete…</DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
    )
  }
  await render(<Deleting />)
  button('Session').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(focused).toBe(item('Delete…').element())
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('group', { name: 'Delete the session?' })).toBeVisible()
  // The panel focuses its first enabled button when it appears, so the harmless answer comes
  // first.
  await expect.poll(focused).toBe(button('Keep').element())
  // The panel handles Tab itself: from Keep, at 0 of two buttons, (0 + 1) % 2 gives 1, which is
  // Delete. Enter is left to the browser, which clicks the focused button.
  await userEvent.keyboard('{Tab}{Enter}')
  expect(onDelete).toHaveBeenCalledOnce()
})

test('a menu that is too wide begins at the left edge', async () => {
  await render(
    <DropdownMenu>
      <DropdownMenuTrigger style={{ marginLeft: 500 }}>Wide</DropdownMenuTrigger>
      <DropdownMenuContent style={{ width: 1200, maxWidth: 'none' }}>
        <DropdownMenuItem>Copy</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>,
  )
  await userEvent.click(button('Wide'))
  // At 1200 pixels in a window of 900 the menu can't fit on either side, so it must start 8 pixels
  // from the left edge, not at its trigger or off the screen.
  await expect.poll(() => page.getByRole('menu').element().getBoundingClientRect().left).toBe(8)
})

test('an item can be a link, which the keys follow too', async () => {
  await render(
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button>Licenses</Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem asChild>
          <a href="#license">MIT</a>
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>,
  )
  await userEvent.click(button('Licenses'))
  // The menu was opened by a click, so ArrowDown moves the focus to the link before Enter follows
  // it.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.element(item('MIT')).not.toBeInTheDocument()
  // A link to a fragment changes the address without loading a page, so the test can go on and
  // read it.
  expect(location.hash).toBe('#license')
})
