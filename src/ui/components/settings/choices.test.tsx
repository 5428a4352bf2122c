/*
 * Checks in a real browser that tabbing to a `ChoiceCards` radio brings it into view within a
 * scrolling container.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ChoiceCards } from './choices.tsx'

test('the choice that gets the focus scrolls into view', async () => {
  const options = [{ value: 'row', label: 'In a row', preview: null }]
  const screen = await render(
    <div style={{ height: 200, overflow: 'auto' }} data-testid="page">
      <input aria-label="Before" />
      <div style={{ height: 900 }} />
      <ChoiceCards ariaLabel="Placement" value="row" options={options} onChange={() => {}} />
    </div>,
  )
  await screen.getByLabelText('Before').click()
  await userEvent.keyboard('{Tab}')
  await expect.element(screen.getByRole('radio')).toHaveFocus()
  // The filler alone is 900px in a 200px box, so a card below it shows only past about 700;
  // polling allows for a scroll that takes time.
  await expect.poll(() => screen.getByTestId('page').element().scrollTop).toBeGreaterThan(600)
})
