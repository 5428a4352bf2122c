/*
 * Checks the surfaces in a real browser, since the results depend on layout, focus and real key
 * events. Meters are tested for clamping and drawn size, the group for its forced state, and the
 * command list for search and choice by keyboard. The base styles are loaded for their effect on
 * the page.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { CommandInput, CommandItem, CommandItems, CommandList } from './command-list.tsx'
import { CollapsibleGroup } from './groups.tsx'
import { ProgressBar, UsageRing } from './meters.tsx'

// Values outside 0 to 100 are clamped: -5 becomes 0 and draws no arc, while 250 becomes 100 and
// gives `100 0`.
test.each([
  { percent: 0, arcs: [] },
  { percent: -5, arcs: [] },
  { percent: 30, arcs: ['30 70'] },
  { percent: 250, arcs: ['100 0'] },
])('a ring shows $percent per cent', async ({ percent, arcs }) => {
  const { container } = await render(<UsageRing percent={percent} />)
  const circles = [...container.querySelectorAll('circle')]
  // The first circle is the track, which is there at any value. What follows it is the arc.
  expect(circles.slice(1).map((circle) => circle.getAttribute('stroke-dasharray'))).toEqual(arcs)
})

test('a bar fills as far as it says', async () => {
  await render(
    <div style={{ width: 200 }}>
      <ProgressBar percent={50} label="Upload" />
    </div>,
  )
  const bar = page.getByRole('progressbar', { name: 'Upload' })
  await expect.element(bar).toHaveAttribute('aria-valuenow', '50')
  // The fill is scaled by a transform, which this measurement includes: 200 px times 0.5 is 100.
  // `offsetWidth` would ignore the scale.
  expect(bar.element().firstElementChild!.getBoundingClientRect().width).toBe(100)
})

test('a group that is forced open can’t be closed, and stays open afterwards', async () => {
  const Group = ({ forceOpen = false }) => (
    <CollapsibleGroup label="Advanced" summary="2 changed" forceOpen={forceOpen}>
      Options
    </CollapsibleGroup>
  )
  const { rerender } = await render(<Group />)
  const trigger = page.getByRole('button', { name: 'Advanced' })
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'false')
  await rerender(<Group forceOpen />)
  // The click asks to close, but `next || forceOpen` gives `false || true`, so the state stays
  // open.
  await userEvent.click(trigger)
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'true')
  await expect.element(trigger).toHaveAccessibleDescription('2 changed')
  await rerender(<Group />)
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'true')
  await userEvent.click(trigger)
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'false')
})

test('a command list is searched and chosen from without leaving its field', async () => {
  const onSelect = vi.fn<(name: string) => void>()
  const onKeyAround = vi.fn<() => void>()
  await render(
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- stands for a menu around the list
    <div onKeyDown={onKeyAround}>
      <CommandList>
        <CommandInput aria-label="Find" />
        <CommandItems aria-label="Branches">
          {['main', 'fix/login', 'fix/logout', 'old'].map((name) => (
            <CommandItem key={name} disabled={name === 'main'} onSelect={() => onSelect(name)}>
              {name}
            </CommandItem>
          ))}
        </CommandItems>
      </CommandList>
    </div>,
  )
  const highlighted = () => page.getByRole('option', { selected: true }).element().textContent
  await userEvent.click(page.getByRole('combobox'))
  // `main` is disabled and can't be highlighted, so the first choosable item is the second in the
  // list.
  expect(highlighted()).toBe('fix/login')
  await userEvent.keyboard('{ArrowUp}')
  // From the first item, up wraps around to the last.
  expect(highlighted()).toBe('old')
  // Arrow keys do bubble to the element around the list, so the calls so far are dropped before
  // typing.
  onKeyAround.mockClear()
  await userEvent.keyboard('log fix')
  expect(onKeyAround).not.toHaveBeenCalled()
  // At `lo` the highlighted `old` no longer fits and the highlight falls back to the first match.
  // Word order doesn't matter: both `fix/login` and `fix/logout` contain `log` and `fix`.
  expect(highlighted()).toBe('fix/login')
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(onSelect.mock.calls).toEqual([['fix/logout']])
})
