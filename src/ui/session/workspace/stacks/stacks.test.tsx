/*
 * Browser tests for the stack of panes, the return of the focus into a pane, and the mark on pane
 * cards. The stack runs in a wrapper that keeps the stored states as a page would and feeds them
 * back, so each step of the first test builds on the sizes the step before has left. The heights
 * are real pixels in a box of 600.
 */
import { useState } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import {
  PaneStack,
  usePaneCardAttribute,
  type PaneDefinition,
  type StoredPaneStates,
} from '#ui/session/uncalled/pane-stack.tsx'
import { restoreFocusInPane } from './restore-focus.ts'

beforeEach(() => page.viewport(500, 700))

const paneOf = (id: string, more: Partial<PaneDefinition> = {}): PaneDefinition => ({
  id,
  title: { label: `Pane ${id}` },
  content: <div>{`Body of ${id}`}</div>,
  ...more,
})
const header = (id: string) => page.getByRole('button', { name: `Pane ${id}` })
/**
 * Heights from top to bottom, with the header of each pane included.
 */
const heights = () =>
  [...document.querySelectorAll('.dv-pane')].map((pane) => Math.round(pane.getBoundingClientRect().height))

function Stack({
  panes,
  stored = {},
  onStore,
}: {
  panes: PaneDefinition[]
  stored?: StoredPaneStates
  onStore?: (states: StoredPaneStates) => void
}) {
  // `stored` counts only for the first render. After that the states come from `onStore`, so a
  // rerender without `stored` keeps them.
  const [states, setStates] = useState(stored)
  const [expandNext, setExpandNext] = useState<string | null>(null)
  return (
    <TooltipProvider>
      <button type="button" onClick={() => setExpandNext('a')}>
        Show a
      </button>
      <div style={{ height: 600 }}>
        <PaneStack
          panes={panes}
          states={states}
          onStore={(next) => {
            setStates(next)
            onStore?.(next)
          }}
          expandNext={expandNext}
          onExpandedNext={() => setExpandNext(null)}
        />
      </div>
    </TooltipProvider>
  )
}

test('panes open and fold, keep their heights, and follow their definitions', async () => {
  const onStore = vi.fn<(states: StoredPaneStates) => void>()
  const a = paneOf('a', { size: { initial: 120, min: 60 } })
  const fixed = paneOf('fixed', { collapsible: false, flexible: true })
  const b = paneOf('b', { size: { initial: 100 } })
  // Two entries don't fit the panes: `fixed` is stored as folded although it can't fold, and
  // `gone` has no pane.
  const stored = { fixed: { expanded: false }, b: { expanded: true, bodySize: 168 }, gone: { expanded: true } }
  const { rerender } = await render(<Stack panes={[a, fixed, b]} stored={stored} onStore={onStore} />)
  // A folded pane is its header of 32. `b` takes 168 + 32 = 200, and the flexible pane gets the
  // rest: 600 - 32 - 200 = 368, a body of 336.
  await expect.poll(heights).toEqual([32, 368, 200])
  expect(onStore.mock.lastCall?.[0]).toEqual({
    a: { expanded: false },
    fixed: { expanded: true, bodySize: 336 },
    b: { expanded: true, bodySize: 168 },
  })
  await page.getByRole('button', { name: 'Show a' }).click()
  await expect.element(page.getByText('Body of a')).toBeVisible()
  // `a` opens at its initial 120 + 32 = 152. The 120 come from the flexible pane, 368 - 120 = 248,
  // and `b` keeps its height.
  await expect.poll(heights).toEqual([152, 248, 200])
  await page.screenshot({ path: '../../../../../.cache/screenshots/workspace-stack.png' })
  header('b').element().focus()
  await userEvent.keyboard('{Enter}')
  // Folding `b` frees its body of 168, which goes to the flexible pane: 248 + 168 = 416.
  await expect.poll(heights).toEqual([152, 416, 32])
  await rerender(<Stack panes={[b, fixed]} onStore={onStore} />)
  await expect.poll(heights).toEqual([32, 568])
  await header('b').click()
  // `b` comes back with its stored body of 168, not with the initial 100 of its definition.
  await expect.poll(heights).toEqual([200, 400])
  expect(onStore.mock.lastCall?.[0]).not.toHaveProperty('a')
})

test('the focus goes into a pane, unless the person has moved it', async () => {
  document.body.innerHTML = `
    <button id="before">Before</button>
    <div id="full"><button>First</button><textarea></textarea></div>
    <div id="empty"><div role="tab" aria-selected="true" tabindex="-1">Tab</div></div>`
  const element = (id: string) => document.getElementById(id)!
  const blur = () => document.activeElement instanceof HTMLElement && document.activeElement.blur()
  // The button comes first in the pane, but a text field is preferred to it.
  restoreFocusInPane(element('full'), null, 3)
  await expect.poll(() => document.activeElement?.tagName).toBe('TEXTAREA')
  blur()
  // With a single attempt there is no later frame to wait for, so the tab must get the focus in
  // the first one.
  restoreFocusInPane(element('empty'), null, 1)
  await expect.poll(() => document.activeElement?.role).toBe('tab')
  element('before').focus()
  restoreFocusInPane(element('full'), null, 3)
  // The first frame runs the callback of the restore, which was queued earlier. The second would
  // show a wrongly repeated attempt.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  expect(document.activeElement?.id).toBe('before')
})

test('only cards outside of the dashboard carry the mark of their pane', async () => {
  const Marker = ({ id }: { id: string }) => {
    const [element, setElement] = useState<Element | null>(null)
    usePaneCardAttribute(element, 'data-wide', true)
    return <i ref={setElement} id={id} />
  }
  const { unmount } = await render(
    <>
      <div data-slot="pane-card" id="plain">
        <Marker id="one" />
      </div>
      <div className="dockspace-dashboard">
        <div data-slot="pane-card" id="dashboard">
          <Marker id="two" />
        </div>
      </div>
    </>,
  )
  // The card is held in a variable because it leaves the document on unmount. The last check then
  // proves that the attribute itself was taken off.
  const card = document.getElementById('plain')!
  expect([...document.querySelectorAll('[data-wide]')]).toEqual([card])
  await unmount()
  expect(card.hasAttribute('data-wide')).toBe(false)
})
