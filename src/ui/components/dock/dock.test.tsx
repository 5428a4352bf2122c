/*
 * Plays keys, mouse drags and panel changes to a docking layout in the browser, and checks the
 * sizes, attributes and reports that follow. `openDock` renders a `Dock` 1000 pixels wide and
 * hands back its API with a reader of the widths; `sash` and `range` read what `useSashKeyboard`
 * has written to the markup. Attributes, renders and relayout reports can come later than the call
 * that causes them, so such expectations are polled.
 */
import { DockviewReact, type DockviewApi, type IDockviewPanelProps } from 'dockview-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { useIsClosed, useRelayoutSubscription } from '../panes/hidden-scope.tsx'
import { centreOf, mouse } from '../testing/real-input.ts'
import { DockRoot, dockTheme } from './dock-root.tsx'
import {
  computeDockSizes,
  rememberDockSizes,
  restoreDockSizes,
  type DockPanelDescriptor,
} from '../uncalled/dock-sizes.ts'
import { DockContentContext, DockPanelContent, MeasuredPanelContent } from './panel-content.tsx'
import { observeSashDrag } from './sash-drag.ts'
import { viewExtent } from './sash-metrics.ts'
import { useSashKeyboard } from './use-sash-keyboard.ts'

beforeEach(() => page.viewport(1000, 600))

/**
 * The content is a function in the panel's params, so its element is made when the panel renders.
 * A panel without one stays empty.
 */
const components = {
  pane: ({ api, containerApi, params }: IDockviewPanelProps<{ content?: () => ReactNode }>) => (
    <DockPanelContent panel={api} layout={containerApi}>
      {params.content?.()}
    </DockPanelContent>
  ),
}

/**
 * `layout` is undefined until `onReady`, which keeps the keyboard hook idle and the effect without
 * a subscription. The first sash gets `name` as its label; the others fall back to the hook's own
 * text, found below as 'Resize panels'.
 */
function Dock({ name, fill }: { name: string; fill: (layout: DockviewApi) => void }) {
  const root = useRef<HTMLDivElement>(null)
  const [layout, setLayout] = useState<DockviewApi>()
  const sync = useSashKeyboard(
    root,
    layout !== undefined,
    (view, _, axis) => layout && viewExtent(layout, view, axis),
    (index) => (index === 0 ? name : undefined),
  )
  useEffect(() => {
    const subscription = layout?.onDidLayoutChange(sync)
    return () => subscription?.dispose()
  }, [layout, sync])
  return (
    <DockRoot ref={root}>
      <DockviewReact
        theme={dockTheme}
        components={components}
        onReady={({ api }) => {
          // The panels are added before the layout goes into state, so the hook's first `sync`
          // already has sashes to describe.
          fill(api)
          setLayout(api)
        }}
      />
    </DockRoot>
  )
}

/** Panels a, b and c of 200, 300 and 500 pixels; a and b may have 100 to 400. */
async function openDock(contents: Record<string, () => ReactNode> = {}) {
  // The layout is handed over inside the component; the promise carries it out to the test.
  const { promise, resolve } = Promise.withResolvers<DockviewApi>()
  const fill = (layout: DockviewApi) => {
    for (const id of ['a', 'b', 'c']) {
      // c has no maximum, as it must take up what a and b leave: at their largest those two fill
      // 800 of the 1000 pixels.
      const limits = { minimumWidth: 100, ...(id !== 'c' && { maximumWidth: 400 }) }
      layout.addPanel({
        id,
        component: 'pane',
        params: { content: contents[id] },
        position: { direction: 'right' },
        ...limits,
      })
    }
    // Sized after all three are in, since each added panel takes room from the earlier ones. c is
    // left with 1000 - 200 - 300 = 500.
    layout.getPanel('a')!.group.api.setSize({ width: 200 })
    layout.getPanel('b')!.group.api.setSize({ width: 300 })
    resolve(layout)
  }
  await render(
    <div style={{ width: 1000, height: 500 }}>
      <Dock name="Outer" fill={fill} />
    </div>,
  )
  const layout = await promise
  const widths = () => ['a', 'b', 'c'].map((id) => layout.getPanel(id)!.group.api.width)
  await expect.poll(widths).toEqual([200, 300, 500])
  return { layout, widths }
}

const sash = (name: string) => page.getByRole('separator', { name })
/**
 * Minimum, position and maximum, in this order. A missing attribute reads as 0, so the first
 * values have to be polled for.
 */
const range = (name: string) =>
  ['min', 'now', 'max'].map((part) => Number(sash(name).element().getAttribute(`aria-value${part}`)))

test('keys move a sash as far as the panels allow, and it says where it is', async () => {
  const { widths, layout } = await openDock()
  // For the first sash a allows 100 to 400, while b and c, which need 200 together, would allow
  // 800: the tighter 400 counts. For the second, a and b together allow 200 to 800.
  await expect.poll(() => range('Outer')).toEqual([100, 200, 400])
  expect(range('Resize panels')).toEqual([200, 500, 800])

  sash('Outer').element().focus()
  // Steps of 16 and 64 take a from 200 to 280. Ctrl with an arrow is left alone, and ArrowDown
  // runs across this sash's axis.
  await userEvent.keyboard('{ArrowRight}{Shift>}{ArrowRight}{/Shift}{Control>}{ArrowRight}{/Control}{ArrowDown}')
  expect(widths()).toEqual([280, 220, 500])
  await expect.element(sash('Outer')).toHaveAttribute('aria-valuetext', '280 pixels')
  // End reaches 400, ArrowLeft goes back to 384, and the step of 64 from there is cut to 16.
  await userEvent.keyboard('{End}{ArrowLeft}{Shift>}{ArrowRight}{/Shift}')
  expect(widths()[0]).toBe(400)
  // The second sash goes from 500 to its minimum of 200. b is already at 100, so a gives up the
  // 300 pixels.
  await userEvent.keyboard('{Tab}{Home}')
  expect(widths()).toEqual([100, 100, 800])

  for (const locked of [true, false]) {
    layout.updateOptions({ locked })
    // The attributes are written anew when the layout reports a change. The title differs in each
    // round to cause one.
    layout.getPanel('a')!.setTitle(String(locked))
    const state = () => [sash('Outer').element().ariaDisabled, sash('Outer').element().getAttribute('tabindex')]
    await expect.poll(state).toEqual(locked ? ['true', null] : [null, '0'])
  }
})

const fillInner = (layout: DockviewApi) => {
  for (const id of ['x', 'y']) layout.addPanel({ id, component: 'pane', position: { direction: 'below' } })
}

test('stacked groups bound their column together, and a layout inside a panel has its own sashes', async () => {
  const { layout, widths } = await openDock({ c: () => <Dock name="Inner" fill={fillInner} /> })
  const position = { direction: 'below', referencePanel: 'b' } as const
  // b and d share a column, whose width must suit both: 150 to 350. With a's 100 to 400 the second
  // sash may go from 250 to 750.
  layout.addPanel({ id: 'd', component: 'pane', position, minimumWidth: 150, maximumWidth: 350 })
  await expect.poll(() => range('Resize panels')).toEqual([250, 500, 750])

  await expect.element(sash('Inner')).toHaveAttribute('aria-orientation', 'horizontal')
  const [, before = 0] = range('Inner')
  // This sash lies inside the outer root as well, but the key must move it alone: x loses 16
  // pixels of height and the outer widths stay.
  sash('Inner').element().focus()
  await userEvent.keyboard('{ArrowUp}')
  expect([range('Inner')[1], widths()]).toEqual([before - 16, [200, 300, 500]])
})

test('a drag with the mouse is reported once, and leaves the focus where it is', async () => {
  const { widths } = await openDock({ c: () => <input /> })
  await userEvent.click(page.getByRole('textbox'))
  const heard: string[] = []
  const root = document.querySelector<HTMLElement>('[data-dock-root]')!
  // The width is read inside the end callback, which proves that the layout has its new sizes by
  // then.
  const stop = observeSashDrag(
    root,
    () => heard.push('start'),
    () => heard.push(`end at ${widths()[0]}`),
  )
  await mouse.down(centreOf(sash('Outer').element()))
  await mouse.moveBy({ x: 50 }, { steps: 2 })
  await mouse.up()
  await expect.poll(() => range('Outer')[1]).toBe(250)
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  stop()
  // After `stop` a press on the sash must add nothing to `heard`.
  await userEvent.click(sash('Outer'))
  expect(heard).toEqual(['start', 'end at 250'])
})

test('a panel knows when it is closed, and hears when it is shown or its group changes', async () => {
  const relaid = vi.fn<() => void>()
  function Probe() {
    const subscribe = useRelayoutSubscription()
    useEffect(() => subscribe?.(relaid), [subscribe])
    return <p data-testid="probe">{useIsClosed() ? 'closed' : 'open'}</p>
  }
  const { layout } = await openDock({ a: () => <Probe /> })
  const probe = page.getByTestId('probe').element()
  const a = layout.getPanel('a')!
  // Joins a's group as the tab in front, which hides a.
  layout.addPanel({ id: 'tab', component: 'pane', position: { referencePanel: 'a' } })
  await expect.poll(() => probe.textContent).toBe('closed')
  // Reports from the setup don't count; the numbers below start here.
  relaid.mockClear()
  a.api.setActive()
  await expect.poll(() => [probe.textContent, relaid.mock.calls.length]).toEqual(['open', 1])
  // a stays where it is, but its group loses a panel, which makes the second report.
  layout.getPanel('tab')!.api.moveTo({ group: layout.getPanel('c')!.group })
  await expect.poll(() => relaid.mock.calls.length).toBe(2)
})

test('measured content reports its height in whole pixels', async () => {
  const report = vi.fn<(id: string, height: number) => void>()
  const Content = ({ height }: { height: number }) => (
    <DockContentContext value={new Map([['a', <p key="a" style={{ height, marginTop: 5 }} />]])}>
      <MeasuredPanelContent id="a" report={report} />
    </DockContentContext>
  )
  const { rerender } = await render(<Content height={20.2} />)
  // 20.2 and the margin of 5 make 25.2, rounded up to 26. This report comes during mounting; the
  // next one comes from a `ResizeObserver` and is polled.
  expect(report).toHaveBeenLastCalledWith('a', 26)
  await rerender(<Content height={50} />)
  await expect.poll(() => report.mock.lastCall).toEqual(['a', 55])
})

test('sizes come back for the same panels, and the flexible ones share the rest within their limits', async () => {
  const { layout } = await openDock()
  const [a, b, c] = [
    { id: 'a', rememberSize: true },
    { id: 'b', flex: true },
    { id: 'c', flex: true },
  ]
  const remembered = rememberDockSizes(layout, [a, b, c], 'width')
  const restore = (...panels: DockPanelDescriptor[]) => restoreDockSizes(layout, panels, 'width', remembered)
  const { sizes, weights } = restore(a, b, c)
  // b and c had 300 and 500 of the 800 flexible pixels, hence the weights; a is kept in pixels.
  expect([sizes, weights]).toEqual([{ a: 200 }, { b: 0.375, c: 0.625 }])
  // Without c the set of panels differs, and nothing is restored. A hidden c still belongs to the
  // set, so a's size comes back, though no weights do.
  expect(restore(a, b)).toEqual({ sizes: {}, weights: {} })
  expect(restore(a, b, { ...c, hidden: true })).toEqual({ sizes, weights: {} })

  const compute = (fixed: number | undefined, ...panels: DockPanelDescriptor[]) =>
    computeDockSizes(layout, panels, () => fixed, 'width', weights)
  expect(compute(undefined, a, b, c)).toEqual({ b: 300, c: 500 })
  // 900 pixels remain, of which b and c would get 337.5 and 562.5. The whole numbers must still
  // add up to 900.
  expect(compute(100, a, b, c)).toEqual({ a: 100, b: 338, c: 562 })
  // c stops at 200 and b takes the other 700. The limits are those of the descriptors: b's 400 in
  // the layout doesn't count here.
  expect(compute(100, a, { ...b, size: { min: 350 } }, { ...c, size: { max: 200 } })).toEqual({
    a: 100,
    b: 700,
    c: 200,
  })
  expect(compute(100, { ...a, hidden: true }, b, c)).toEqual({ b: 375, c: 625 })
})
