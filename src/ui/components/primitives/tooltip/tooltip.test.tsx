/*
 * Drives tooltips, truncation tooltips and a hover card in a browser page with pointer and keys.
 * Each test renders its own tree, acts on it, and lets retrying assertions wait until the page
 * shows the expected state. Pointer and focus belong to the page and outlive a test, so a click in
 * an empty corner comes before each one. Where a tooltip must stay away, the test first lets the
 * page come to rest, because an absence would also be true too early.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import '#ui/shell/theme/base.css'
import { IconButton } from '../button/icon-button.tsx'
import { Dialog, DialogContent, DialogTitle } from '../dialog/dialog.tsx'
import { HoverCard, HoverCardAnchor, HoverCardPanel } from '../hover-cards/hover-card.tsx'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from './tooltip.tsx'
import { TruncationTooltip } from './truncation-tooltip.tsx'

/**
 * Without `exact`, a name would also match any button whose longer name contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const tooltip = page.getByRole('tooltip')
/** Timers fire in the order of their times, so every shorter delay of a component has run by then. */
const outlastDelays = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

// The viewport comes first: the click at 790, 590 has to lie inside the 800 by 600 page.
beforeEach(async () => {
  await page.viewport(800, 600)
  // Out of the way of whatever the next test draws.
  await userEvent.click(document.documentElement, { position: { x: 790, y: 590 } })
})

test('Tab shows the tooltip of a button, code that moves the focus doesn’t', async () => {
  await render(
    <TooltipProvider>
      <IconButton label="First">1</IconButton>
      <IconButton label="Second">2</IconButton>
    </TooltipProvider>,
  )
  const [first, second] = [button('First').element() as HTMLElement, button('Second').element() as HTMLElement]
  // This also sets the starting point for the Tab below, which moves from the first button to the
  // second.
  first.focus()
  await pageAtRest()
  await expect.element(tooltip).not.toBeInTheDocument()

  await userEvent.keyboard('{Tab}')
  await expect.element(tooltip).toHaveTextContent('Second')
  // The id reaches the button by way of the trigger's relayed attributes, so this fails when the
  // relay is not connected to the real element.
  expect(second.getAttribute('aria-describedby')).toBe(tooltip.element().id)
  await userEvent.keyboard('{Escape}')
  await expect.element(tooltip).not.toBeInTheDocument()
  expect(document.activeElement).toBe(second)
})

// The dialog is controlled and the mock changes nothing, so it stays open after Escape. The
// tooltip therefore has to go by itself and not because its dialog was removed.
test('one Escape closes a tooltip and the dialog below it', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>()
  await render(
    <TooltipProvider delayDuration={0}>
      <Dialog open onOpenChange={onOpenChange}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Send</DialogTitle>
          <IconButton label="Attach a file">1</IconButton>
        </DialogContent>
      </Dialog>
    </TooltipProvider>,
  )
  await userEvent.hover(button('Attach a file'))
  await expect.element(tooltip).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Checked without waiting: the dialog gets the very key press that closed the tooltip, and gets
  // it once.
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false)
  await expect.element(tooltip).not.toBeInTheDocument()
})

test('after one tooltip the next ones show at once', async () => {
  await render(
    <TooltipProvider delayDuration={300}>
      <IconButton label="First">1</IconButton>
      <IconButton label="Second">2</IconButton>
    </TooltipProvider>,
  )
  await userEvent.hover(button('First'))
  await expect.element(tooltip).toHaveTextContent('First')
  await userEvent.hover(button('Second'))
  // The toolkit gives this state to a tooltip that skipped its delay; one that had waited the 300
  // ms would read `delayed-open`.
  await expect.element(page.getByText('Second')).toHaveAttribute('data-state', 'instant-open')
  expect(tooltip.elements()).toHaveLength(1)
})

test('a text shows in full only where it is cut off, and is measured once for each hover', async () => {
  const onForceClose = vi.fn<() => void>()
  const label = (width: number, forceOpen = false) => (
    <TooltipProvider delayDuration={0}>
      <TruncationTooltip content="A long name" forceOpen={forceOpen} onForceClose={onForceClose}>
        <button type="button" style={{ width, overflow: 'hidden', whiteSpace: 'nowrap' }}>
          A long name
        </button>
      </TruncationTooltip>
    </TooltipProvider>
  )
  // At 200 pixels the text fits, so `willOpen` answers false and the hover doesn't even call for
  // the toolkit's root.
  const screen = await render(label(200))
  await userEvent.hover(button('A long name'))
  await pageAtRest()
  await expect.element(tooltip).not.toBeInTheDocument()
  await userEvent.unhover(button('A long name'))

  await screen.rerender(label(30))
  // The spy sits on this one element, which the new width leaves in place. It is set before the
  // hover, so the first measurement counts too.
  const measure = vi.spyOn(button('A long name').element(), 'scrollWidth', 'get')
  await userEvent.hover(button('A long name'))
  await expect.element(tooltip).toBeVisible()
  // Taken once the tooltip is visible, so it includes the measurement for the hover and the one
  // made on opening. The three movements that follow must be answered from memory.
  const measurements = measure.mock.calls.length
  for (const x of [3, 6, 9]) await userEvent.hover(button('A long name'), { position: { x, y: 5 } })
  expect(measure.mock.calls.length).toBe(measurements)

  await userEvent.keyboard('{Escape}')
  // This tooltip was open because of the hover, so its closing is no business of `onForceClose`.
  expect(onForceClose).not.toHaveBeenCalled()
  await screen.rerender(label(30, true))
  await expect.element(tooltip).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(onForceClose).toHaveBeenCalledOnce()
})

test('a hover card peeks out, a press keeps it, and the focus stays with who is typing', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>()
  await render(
    <TooltipProvider delayDuration={0} exclusiveCards>
      <input aria-label="Prompt" />
      <HoverCard pinOnClick openDelay={50} closeDelay={50} onOpenChange={onOpenChange}>
        <HoverCardAnchor>
          <button type="button">Usage</button>
        </HoverCardAnchor>
        <HoverCardPanel aria-label="Usage details">
          <IconButton label="Details">i</IconButton>
        </HoverCardPanel>
      </HoverCard>
      <Tooltip>
        <TooltipTrigger>Model</TooltipTrigger>
        <TooltipContent>Its name</TooltipContent>
      </Tooltip>
    </TooltipProvider>,
  )
  const card = page.getByRole('dialog')
  // The focus goes to the text field first, so that the card would have something to steal when it
  // peeks out.
  await userEvent.click(page.getByRole('textbox'))
  await userEvent.hover(button('Usage'))
  await expect.element(card).toBeVisible()
  await expect.element(page.getByRole('textbox')).toHaveFocus()

  // A tooltip in the card leaves the card alone; one beside it takes its place.
  await userEvent.hover(button('Details'))
  await expect.element(tooltip).toHaveTextContent('Details')
  await expect.element(card).toBeVisible()
  await userEvent.hover(button('Model'))
  await expect.element(card).not.toBeInTheDocument()

  await userEvent.click(button('Usage'))
  await userEvent.unhover(button('Usage'))
  // 120 ms is well past the `closeDelay` of 50 ms, so a card that the press had not pinned would
  // be gone by now.
  await outlastDelays(120)
  await expect.element(card).toBeVisible()
  await userEvent.click(button('Usage'))
  await expect.element(card).not.toBeInTheDocument()
  // Opened by the hover, closed by the tooltip of Model, opened by the press, closed by the second
  // press. Leaving the pinned card adds no call.
  expect(onOpenChange.mock.calls.flat()).toEqual([true, false, true, false])
})
