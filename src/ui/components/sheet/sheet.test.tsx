/*
 * Drives a rendered sheet in the browser by finger and mouse, and checks where it comes to rest,
 * what was pressed and what its owner was asked. `openSheet` sets the scene for the gesture tests:
 * a 300px sheet in a window 700px high, so that its top rests at 400. Positions are polled after a
 * release, because the sheet may still be moving. The last two tests do without it and check the
 * dismissal timing and the keyboard's viewport variables.
 */
import { useState } from 'react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { DialogTitle } from '../primitives/dialog/dialog.tsx'
import { pageAtRest } from '../testing/page-at-rest.ts'
import { centreOf, emulateReducedMotion, finger, mouse } from '../testing/real-input.ts'
import { installKeyboardViewportVariables } from './keyboard-viewport.ts'
import { dismissalShare } from './sheet-physics.ts'
import { Sheet, SheetBody, SheetContent, SheetGrabber, SheetHeader } from './sheet.tsx'

beforeEach(() => page.viewport(400, 700))

async function openSheet({ staysOpen = false, rows = 40 } = {}) {
  const pressed = vi.fn<() => void>()
  const asked = vi.fn<(open: boolean) => void>()
  function Tasks() {
    const [isOpen, setOpen] = useState(false)
    return (
      <Sheet
        open={isOpen}
        onOpenChange={(open) => {
          asked(open)
          // With `staysOpen` the owner refuses: it is asked to close and answers by staying open.
          setOpen(staysOpen)
        }}
      >
        <button onClick={() => setOpen(true)}>Tasks</button>
        <SheetContent height="300px" aria-describedby={undefined}>
          <SheetGrabber label="Close" />
          <SheetHeader>
            <DialogTitle>Switch task</DialogTitle>
            <button onClick={pressed}>New task</button>
          </SheetHeader>
          <SheetBody>
            {Array.from({ length: rows }, (_, index) => (
              <button key={index} style={{ display: 'block', width: '100%', height: 40 }} onClick={pressed}>
                Task {index}.
              </button>
            ))}
          </SheetBody>
        </SheetContent>
      </Sheet>
    )
  }
  await render(<Tasks />)
  await userEvent.click(page.getByText('Tasks'))
  await pageAtRest()
  const sheet = page.getByRole('dialog').element()
  // The bounding box includes the transform, so this follows the sheet during a drag as well as at
  // rest.
  const top = () => Math.round(sheet.getBoundingClientRect().top)
  return { sheet, top, pressed, asked, body: sheet.querySelector('[data-slot=sheet-body]')! }
}

const at = (text: string) => centreOf(page.getByText(text).element())
const grabber = () => centreOf(page.getByRole('button', { name: 'Close' }).element())

test.each([
  { name: 'its grabber', from: grabber },
  { name: 'a button of its header', from: () => at('New task') },
  { name: 'a row of its content', from: () => at('Task 0.') },
])('a finger drags the sheet shut by $name, and presses nothing', async ({ from }) => {
  const { sheet, top, pressed, asked } = await openSheet()
  await finger.down(from())
  // These 20 pixels pass the 6 needed for a claim but don't move the sheet. Only the next 140 do,
  // which takes its top from 400 to 540.
  await finger.moveBy({ y: 20 })
  await finger.moveBy({ y: 140 }, { steps: 4 })
  expect(top()).toBe(540)
  await finger.up()
  await expect.poll(() => sheet.isConnected).toBe(false)
  // No button was pressed, and the owner heard exactly one request to close.
  expect([pressed.mock.calls, asked.mock.calls]).toEqual([[], [[false]]])
  await expect.element(page.getByText('Tasks')).toHaveFocus()
})

test('a short slow drag comes back, the next tap counts, and a short flick closes', async () => {
  const { sheet, top, pressed } = await openSheet()
  await finger.down(at('Task 0.'))
  // The first step of 20 is spent on the claim, so the sheet is 40 down and shows 260 of its 300,
  // well above the 200 below which a slow release closes it.
  await finger.moveBy({ y: 60 }, { steps: 3 })
  await finger.up()
  await expect.poll(top).toBe(400)
  expect(pressed).not.toHaveBeenCalled()

  // This tap may come within the 300 ms of the click guard; its own pointerdown has to lift the
  // guard.
  await finger.down(at('Task 1.'))
  await finger.up()
  await expect.poll(() => pressed.mock.calls.length).toBe(1)

  await finger.down(grabber())
  // The same way as before, but at about 20 pixels in 10 ms, or 2 per ms. That is over the flick
  // limit of 0.5, so the short distance is enough.
  await finger.moveBy({ y: 60 }, { steps: 3, gapMs: 10 })
  await finger.up()
  await expect.poll(() => sheet.isConnected).toBe(false)
})

test('content scrolls when the finger goes up, and down again until it is at its top', async () => {
  const { top, body } = await openSheet()
  await finger.down(at('Task 4.'))
  await finger.moveBy({ y: -150 }, { steps: 5 })
  await finger.up()
  await expect.poll(() => body.scrollTop).toBeGreaterThan(100)
  // The content is scrolled by now, so this downward finger starts no session and the sheet must
  // stay at 400.
  await finger.down(centreOf(body))
  await finger.moveBy({ y: 80 }, { steps: 4 })
  expect(top()).toBe(400)
  await finger.up()
  await expect.poll(() => body.scrollTop).toBeLessThan(100)
})

test('a second finger puts the sheet back', async () => {
  const { top, asked } = await openSheet()
  await finger.down(at('Task 0.'))
  await finger.moveBy({ y: 160 }, { steps: 8 })
  expect(top()).toBeGreaterThan(500)
  // Some 160 of the 300 pixels are showing, which would close the sheet on a normal release. That
  // nobody is asked to close shows that the drag was cancelled.
  await finger.addSecond()
  await finger.up()
  await expect.poll(top).toBe(400)
  expect(asked).not.toHaveBeenCalled()
})

test('a mouse expands the sheet by its grabber, without a click and without losing the place; content is no handle', async () => {
  const { top, body, asked, pressed } = await openSheet()
  await mouse.down(at('Task 0.'))
  await mouse.moveBy({ y: 150 }, { steps: 3 })
  expect(top()).toBe(400)
  await mouse.up()

  // Measuring the sheet lets it grow for a moment, which can reset the scroll position; 200 must
  // survive that.
  body.scrollTop = 200
  await mouse.down(grabber())
  // After the claiming step of 50 the sheet has grown by 250, to 550. That is past 488, the
  // midpoint between 300 and the full 676, so it expands and its top ends at 24.
  await mouse.moveBy({ y: -300 }, { steps: 6 })
  await mouse.up()
  await expect.poll(top).toBe(24)
  expect(body.scrollTop).toBe(200)
  await mouse.down(at('New task'))
  // 300 pixels down from 676 leave 376: below the midpoint, but above the resting height, so one
  // drag brings the sheet back to rest and doesn't close it.
  await mouse.moveBy({ y: 350 }, { steps: 7 })
  await mouse.up()
  await expect.poll(top).toBe(400)
  expect([asked.mock.calls, pressed.mock.calls]).toEqual([[], []])
})

test('a sheet whose content fits resists, and stays as high as it was', async () => {
  const { top } = await openSheet({ rows: 2 })
  await finger.down(grabber())
  await finger.moveBy({ y: -300 }, { steps: 6 })
  // The sheet can't expand, so the 250 pixels beyond its limit shrink to 24 × 250 / (250 + 96),
  // about 17, and the top is near 383. The overstretch stays below 24 however far the drag goes.
  expect(top()).toBeGreaterThan(375)
  await finger.up()
  await expect.poll(top).toBe(400)
})

test.each([false, true])('a sheet that its owner keeps open comes back (reduced motion: %s)', async (isReduced) => {
  await emulateReducedMotion(isReduced)
  onTestFinished(() => emulateReducedMotion(false))
  const { sheet, top, asked } = await openSheet({ staysOpen: true })
  // The spy starts after the opening, so it counts just the way out and the way back; reduced
  // motion skips both.
  const animate = vi.spyOn(sheet, 'animate')
  await finger.down(grabber())
  await finger.moveBy({ y: 200 }, { steps: 5 })
  await finger.up()
  await expect.poll(() => [asked.mock.calls.length, top()]).toEqual([1, 400])
  expect(animate).toHaveBeenCalledTimes(isReduced ? 0 : 2)
})

test('a dismissal takes the share of the time that is left of the way', () => {
  // At 290 of 300 only a thirtieth of the way is left, but the share never falls below 0.4.
  expect([0, 150, 290].map((offset) => dismissalShare(offset, 300))).toEqual([1, 0.5, 0.4])
})

test('the viewport variables follow an on-screen keyboard, and make room for one that is expected', async () => {
  // No desktop browser has such a keyboard.
  const viewport = Object.assign(new EventTarget(), { height: 700, pageTop: 0, scale: 1 })
  vi.stubGlobal('visualViewport', viewport)
  onTestFinished(() => void vi.unstubAllGlobals())
  const resize = (change: Partial<typeof viewport>) =>
    Object.assign(viewport, change).dispatchEvent(new Event('resize'))
  // Two unset properties join to a lone comma, which is what the expectations below mean by no
  // variables.
  const frame = () =>
    ['height', 'top']
      .map((name) => document.documentElement.style.getPropertyValue(`--keyboard-viewport-${name}`))
      .join()
  await render(
    <>
      <input type="checkbox" />
      <input />
    </>,
  )
  const dispose = installKeyboardViewportVariables()
  const field = page.getByRole('textbox').element()

  // A checkbox brings up no keyboard, so a smaller viewport must not count as one.
  page.getByRole('checkbox').element().focus()
  resize({ height: 400 })
  expect(frame()).toBe(',')
  // Zooming in shrinks the viewport too; at scale 2 even a focused text field sets nothing.
  resize({ height: 350, scale: 2 })
  field.focus()
  expect(frame()).toBe(',')
  resize({ height: 400, scale: 1, pageTop: 30 })
  expect(frame()).toBe('400px,30px')
  field.blur()
  resize({ height: 700, pageTop: 0 })
  expect(frame()).toBe(',')

  // The viewport still reports 700 here. The 400px expected after a touch and focus is the height
  // seen with the keyboard earlier in this test.
  field.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch', bubbles: true }))
  field.focus()
  expect(frame()).toBe('400px,0px')
  field.blur()
  field.focus()
  // Disposed of while the field has the focus, so the variables have to be cleared without waiting
  // for a blur.
  dispose()
  expect(frame()).toBe(',')
})
