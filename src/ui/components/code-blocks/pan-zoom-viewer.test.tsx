/*
 * A pane of fixed size holds content of a known size, and the width on the screen tells the scale.
 * The steps build on each other: wait for the first fit, zoom out until the limit holds, then
 * reset to the fit.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import '#ui/shell/theme/base.css'
import { PanZoomViewer } from './pan-zoom-viewer.tsx'

const viewerOf = (width: number, height: number) => (
  <div data-testid="pane" style={{ width: 440, height: 340 }}>
    <PanZoomViewer>
      <div data-testid="content" style={{ width, height, background: 'oklch(var(--brand))' }} />
    </PanZoomViewer>
  </div>
)

// For 800 pixels shown as 400 the fit is 0.5 and the limit 0.25, which gives 200. For 10 pixels
// the fit stops at 8, which gives 80, and half of that gives 40.
test.each([
  { name: 'large content fits at first, and shrinks to half of that', size: [800, 300], fits: 400, smallest: 200 },
  { name: 'small content is enlarged, but not without end', size: [10, 10], fits: 80, smallest: 40 },
])('$name', async ({ size: [width, height], fits, smallest }) => {
  const screen = await render(viewerOf(width!, height!))
  const content = screen.getByTestId('content').element()
  const shownWidth = () => Math.round(content.getBoundingClientRect().width)
  await expect.poll(shownWidth).toBe(fits)

  /** A zoom is animated by script, and a press during one starts from wherever it has got to. */
  const widthAtRest = async (): Promise<number> => {
    const before = content.getBoundingClientRect().width
    await pageAtRest()
    await pageAtRest()
    return content.getBoundingClientRect().width === before ? shownWidth() : widthAtRest()
  }
  const zoomOut = async () => {
    await screen.getByRole('button', { name: 'Zoom out' }).click()
    return widthAtRest()
  }
  // Each round of the poll presses the button again, since one press may not reach the limit.
  await expect.poll(zoomOut, { interval: 100 }).toBe(smallest)
  await screen.getByRole('button', { name: 'Reset zoom' }).click()
  await expect.poll(shownWidth).toBe(fits)
})
