/*
 * Tests four things in a real browser: the flags of nested hidden scopes, an overlay sized by its
 * handles, the tree of a file viewer, and the state that a changes view hands over. The overlay
 * and the viewer are small components made here around the hooks under test, so that pointer, keys
 * and window size go all the way to what is drawn and stored. Widths are written to the browser's
 * own `localStorage`, where the overlay has a key for each run and the tree a fixed one.
 */
import { useRef, useState } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { hasOpenDialog } from '../primitives/hotkeys/hotkeys-provider.tsx'
import { useModalMarks } from '../uncalled/use-modal-marks.ts'
import { OverlayResizeHandles } from '../resize/overlay-resize-handles.tsx'
import { centreOf, mouse } from '../testing/real-input.ts'
import { buildChangesViewState } from './changes-view-state.ts'
import { treeVisibility, treeWidthStore } from './file-tree-state.ts'
import {
  HiddenScope,
  useIsAttachDeferred,
  useIsAutoFocusAllowed,
  useIsClosed,
  useIsHidden,
  type HiddenScopeProps,
} from './hidden-scope.tsx'
import { useFileViewerLayout } from './use-file-viewer-layout.ts'
import { usePersistedWidth } from './use-persisted-width.ts'

// The expected widths count on this window: an overlay with 50 px free on either side has 900 px
// at most. One test narrows the window, so it is set anew each time.
beforeEach(() => page.viewport(1000, 600))

type Scope = Partial<HiddenScopeProps>

// The flags stand in the order of the title: hidden, closed, deferred, auto-focus. In the first
// case `defersAttach` is on a scope that isn't hidden itself, so it doesn't count for the hidden
// one inside. In the other two the inner scope can't undo what the outer one has set.
test.each<{ outer: Scope; inner: Scope; flags: boolean[] }>([
  { outer: { defersAttach: true }, inner: { hidden: true }, flags: [true, true, false, true] },
  { outer: { hidden: true, reason: 'out-of-view', defersAttach: true }, inner: {}, flags: [true, false, true, true] },
  { outer: { allowsAutoFocus: false }, inner: { allowsAutoFocus: true }, flags: [false, false, false, false] },
])('hidden, closed, deferred and auto-focus are $flags in $inner in $outer', async ({ outer, inner, flags }) => {
  const { result } = await renderHook(
    () => [useIsHidden(), useIsClosed(), useIsAttachDeferred(), useIsAutoFocusAllowed()],
    {
      wrapper: ({ children }) => (
        <HiddenScope hidden={false} reason="closed" {...outer}>
          <HiddenScope hidden={false} reason="closed" {...inner}>
            {children}
          </HiddenScope>
        </HiddenScope>
      ),
    },
  )
  expect(result.current).toEqual(flags)
})

function Overlay({ storageKey }: { storageKey: string }) {
  const layer = useRef<HTMLDivElement>(null)
  const overlay = useRef<HTMLDivElement>(null)
  const width = usePersistedWidth(storageKey, 300)
  useModalMarks(layer, overlay)
  return (
    <div ref={layer}>
      <div ref={overlay} role="dialog" style={{ position: 'fixed', inset: 50, margin: 'auto', width: width.px ?? 400 }}>
        <OverlayResizeHandles overlayRef={overlay} width={{ ...width, minPx: 300 }} label="Width" />
      </div>
    </div>
  )
}

test('an overlay is resized by pointer and keys within its limits, and keeps its width under its key', async () => {
  // A fresh key, so that no width from an earlier run is found.
  const key = crypto.randomUUID()
  const { rerender, unmount } = await render(<Overlay storageKey={key} />)
  expect(hasOpenDialog()).toBe(true)
  const [left, right, ...others] = page.getByRole('separator').elements()
  const width = () => page.getByRole('dialog').element().clientWidth
  const stored = () => localStorage.getItem(`orvane.layout.${key}`)

  await mouse.down(centreOf(left!))
  await mouse.moveBy({ x: -2 })
  await mouse.up()
  // A press that moves by 2 px is no drag yet: it neither sizes nor stores. The empty list shows
  // that there are just two handles.
  expect([others, width(), stored()]).toEqual([[], 400, null])
  await mouse.down(centreOf(left!))
  await mouse.moveBy({ x: -50 })
  await mouse.moveBy({ x: 48 })
  // Once the drag has begun, small distances count. The pointer is 2 px left of its start, and as
  // the overlay is centred it grows on both sides: 400 + 2 × 2 = 404. Nothing is stored before the
  // button is released.
  await expect.poll(() => [width(), stored()]).toEqual([404, null])
  await mouse.moveBy({ x: -290 })
  await mouse.up()
  // Now 292 px to the left, which would make 400 + 2 × 292 = 984, so the limit of 900 holds and is
  // what gets stored.
  await expect.poll(() => [width(), stored()]).toEqual([900, '900'])

  right!.focus()
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}{Shift>}{ArrowLeft}{/Shift}{ArrowUp}')
  await rerender(<Overlay storageKey="another" />)
  // Nothing is stored under the other key, so the overlay falls back to its 400 px.
  expect(width()).toBe(400)
  await rerender(<Overlay storageKey={key} />)
  // The keys took 40 px off the 900, and that width is found again under the first key.
  expect(width()).toBe(860)
  // A double click on a handle removes the stored width instead of storing the usual one.
  await userEvent.dblClick(right!)
  expect([width(), stored()]).toEqual([400, null])
  await unmount()
  expect(hasOpenDialog()).toBe(false)
})

test('the file tree gives way in a narrow viewer, and comes back by itself', async () => {
  function Viewer() {
    const [isWanted, setWanted] = useState(true)
    const { measureBody, treeShown, treeWidthPct, toggleTree } = useFileViewerLayout(isWanted, setWanted, 'task')
    return (
      <div ref={measureBody}>
        <button onClick={toggleTree}>{treeShown ? `tree of ${treeWidthPct}` : 'no tree'}</button>
      </div>
    )
  }
  await render(<Viewer />)
  // It lies between the least and the most that the store allows, so it is kept as it is, and the
  // viewer that is already drawn takes it over.
  treeWidthStore.set(30)
  await page.viewport(500, 600)
  // The tree is gone for lack of room while `isWanted` is still true, which is why it returns with
  // the wider window without a click.
  await expect.element(page.getByText('no tree')).toBeVisible()
  await page.viewport(1000, 600)
  await userEvent.click(page.getByText('tree of 30'))
  // Here the person has turned off a tree that was shown, and that is stored for the next viewer.
  expect(treeVisibility.get()).toBe(false)
})

const keys = (paths: string) => paths.split(' ').map((path) => ({ path, section: 'unstaged' }))

test.each([
  { name: 'the open file comes first, with its line', input: {}, state: { selection: keys('b a c'), line: 7 } },
  {
    name: 'a line is for the file view',
    input: { view: 'diff', file: 'b' },
    state: { selection: keys('b a c'), view: 'diff', file: 'b' },
  },
  {
    name: 'an incoming selection stays as it is',
    input: { incoming: keys('x y') },
    state: { selection: keys('x y'), incoming: true },
  },
])('a changes view hands over its state: $name', ({ input, state }) => {
  const settings = {
    worktreeResourceId: 'w',
    scope: 'all',
    treeVisible: true,
    treeMode: 'changed',
    view: 'file',
  } as const
  const built = buildChangesViewState({
    ...settings,
    selection: keys('a b c'),
    openFile: keys('b')[0],
    line: 7,
    ...input,
  })
  // A strict comparison also fails on a key that is there but undefined, so `line`, `file` and
  // `incoming` have to be left out where they don't apply.
  expect(built).toStrictEqual({ ...settings, pinnedScope: true, ...state })
})
