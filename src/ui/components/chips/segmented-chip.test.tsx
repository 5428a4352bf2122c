/*
 * Two switch segments are drawn that differ in `aria-checked` and in name, and their computed
 * backgrounds must differ too, so the state shows without any particular colour being demanded.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { ChipButton, SegmentedChip } from './segmented-chip.tsx'

test('a switch in a chip shows whether it is on', async () => {
  await render(
    <SegmentedChip>
      <ChipButton role="switch" aria-checked aria-label="On" />
      <ChipButton role="switch" aria-checked={false} aria-label="Off" />
    </SegmentedChip>,
  )
  const fill = (name: string) =>
    getComputedStyle(page.getByRole('switch', { name, exact: true }).element()).backgroundColor
  expect(fill('On')).not.toBe(fill('Off'))
})
