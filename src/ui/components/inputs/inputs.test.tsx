/*
 * Checks in a real browser what inputs, page headers and the text overlay take from their
 * surroundings: a field's context, a header's host, the frame's slot and a control's computed box.
 * The contexts are provided by hand, so each case sets just the values it needs. Sizes are
 * compared as exact pixels, which depends on the imported base styles.
 */
import { beforeAll, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { alignOverlayToContentBox } from '../uncalled/align-overlay.ts'
import { FieldContext } from './field-context.ts'
import { offerHeaderIconSlot } from './header-icon-slot.ts'
import { HeaderHostContext, PageHeader, PageHeaderIcon } from './page-header.tsx'
import { Input } from './text-inputs.tsx'

beforeAll(() => page.viewport(900, 600))

test('a control takes its description and errors from its own field alone', async () => {
  await render(
    <FieldContext value={{ controlId: 'name', helpId: 'name-help', messageId: 'name-message', tone: 'error' }}>
      <Input id="name" aria-describedby="hint" />
      <Input id="name" aria-invalid={false} />
      <Input id="other" />
    </FieldContext>,
  )
  const controls = page.getByRole('textbox').elements()
  // The first input keeps its own hint ahead of the field's ids. The second shows that an explicit
  // `aria-invalid` wins over the field's tone. The third has another id and takes nothing.
  expect(controls.map((input) => [input.getAttribute('aria-invalid'), input.getAttribute('aria-describedby')])).toEqual(
    [
      ['true', 'hint name-help name-message'],
      ['false', 'name-help name-message'],
      [null, null],
    ],
  )
})

test('a press on the status leaves the caret in the field', async () => {
  await render(
    <FieldContext value={{ controlId: 'name', messageId: 'm', tone: 'error' }}>
      <Input id="name" defaultValue="abc" />
    </FieldContext>,
  )
  const input = page.getByRole('textbox').element() as HTMLInputElement
  input.focus()
  // Selects the b of abc, so that both a lost focus and a moved caret would show.
  input.setSelectionRange(1, 2)
  await userEvent.click(document.querySelector('[data-slot="field-status"]')!)
  expect([document.activeElement, input.selectionStart, input.selectionEnd]).toEqual([input, 1, 2])
})

// The headers are empty, so their least height decides. It is given in units of `--spacing`, here
// 4 pixels: 7.5 units make 30, and 11 units make 44.
test.each([
  { edgeAbove: false, divider: false, height: 30 },
  { edgeAbove: false, divider: true, height: 34 },
  { edgeAbove: true, divider: false, height: 40 },
  { edgeAbove: true, divider: true, height: 44 },
])('a header is as high as its place asks for: %o', async ({ edgeAbove, divider, height }) => {
  await render(
    <HeaderHostContext value={{ edgeAbove }}>
      <PageHeader divider={divider} />
    </HeaderHostContext>,
  )
  expect(page.getByRole('banner').element().getBoundingClientRect().height).toBe(height)
})

test('the frame shows the back button of the header that came last', async () => {
  // Without the `nav`, React calls its ref with null, which empties the slot.
  const Frame = ({ headers, hasSlot = true }: { headers: string[]; hasSlot?: boolean }) => (
    <>
      {hasSlot && <nav ref={offerHeaderIconSlot} />}
      <HeaderHostContext value={{ edgeAbove: true }}>
        {headers.map((name) => (
          <PageHeader key={name}>
            <PageHeaderIcon label={name} />
          </PageHeader>
        ))}
      </HeaderHostContext>
    </>
  )
  const inSlot = () =>
    page
      .getByRole('navigation')
      .getByRole('button')
      .elements()
      .map((button) => button.ariaLabel)
  const { rerender } = await render(<Frame headers={['list', 'detail']} />)
  expect(inSlot()).toEqual(['detail'])
  // Unmounting the detail header takes its id off the stack, so the list's is last again.
  await rerender(<Frame headers={['list']} />)
  expect(inSlot()).toEqual(['list'])
  await rerender(<Frame headers={['list', 'detail']} hasSlot={false} />)
  // With no slot, each button is drawn in its own header.
  expect(page.getByRole('banner').getByRole('button').elements()).toHaveLength(2)
})

test('an overlay lies over the text of a control, however narrow that is', async () => {
  const { container } = await render(
    <div style={{ position: 'relative', padding: 10 }}>
      <textarea style={{ width: 200, height: 50, padding: '3px 7px', border: '2px solid', letterSpacing: 3 }} />
      <div style={{ position: 'absolute' }} />
    </div>,
  )
  const source = container.querySelector('textarea')!
  // The container is itself a div, so the overlay is the third level.
  const overlay = container.querySelector<HTMLElement>('div > div > div')!
  const measure = () => {
    alignOverlayToContentBox(source, overlay)
    const { left, top, width, height, letterSpacing } = overlay.style
    return [left, top, width, height, letterSpacing]
  }
  // Left is 10 of padding around, 2 of border and 7 of inner padding; top is 10 + 2 + 3. Width is
  // 200 − 4 − 14, and height 50 − 4 − 6.
  expect(measure()).toEqual(['19px', '15px', '182px', '40px', '3px'])
  source.style.width = '10px'
  // Border and padding alone take 18 pixels, so no width is left for text, and it must not turn
  // negative.
  expect(measure()[2]).toBe('0px')
})
