/*
 * Checks how a row chooses the stage at which its content fits, first by the arithmetic of the
 * width models and then with rendered rows. `Row` gets its stage from `useFitStage` and passes it
 * down through `FitStageScope`, where the parts shrink, hide or show by it. The tests set the
 * width around the row and read the outcome from its `data-fit-stage`.
 */
import { useRef, type ReactNode } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '#ui/shell/theme/base.css'
import { pageAtRest } from '../testing/page-at-rest.ts'
import { fitPart, FitStageScope, HideFromStage, ShowFromStage, ShrinkingText, useFitStage } from './fit-stage.tsx'
import { measureFitRow } from './measure-row.ts'
import { widthAtStage, type WidthModel } from './width-model.ts'

beforeEach(() => page.viewport(1000, 600))

const fixed = (width: number, more = {}) => ({ model: { kind: 'fixed', width } as const, gap: 0, ...more })
const staged = [
  { from: 1, width: 50 },
  { from: 2, width: 20 },
]

// Each list holds the widths at stages 0 to 3. A cap of 50 doesn't widen a natural 40, nor does a
// floor of 90. In the row, 2 + 10 + 5 + 20 makes 37, and hiding the second item takes its gap
// along: 12. The leaf is held at its cap of 40 until its part is hidden.
test.each<{ model: WidthModel; widths: number[] }>([
  { model: { kind: 'steps', steps: staged }, widths: [0, 50, 20, 20] },
  { model: { kind: 'capped', natural: 40, caps: staged }, widths: [40, 40, 20, 20] },
  { model: { kind: 'shrink', natural: 40, floor: 90, from: 1 }, widths: [40, 40, 40, 40] },
  {
    model: { kind: 'row', gap: 5, inset: 2, items: [fixed(10), fixed(20, { hideFrom: 2 })] },
    widths: [37, 37, 12, 12],
  },
  {
    model: {
      kind: 'leaf',
      base: 9,
      cap: 40,
      rows: [{ fixed: 2, gap: 4 }],
      parts: [fixed(30, { hideFrom: 1, row: 0 })],
    },
    widths: [40, 13, 13, 13],
  },
])('the widths of a $model.kind model', ({ model, widths }) => {
  expect([0, 1, 2, 3].map((stage) => widthAtStage(model, stage))).toEqual(widths)
})

/**
 * Has a set size, so that the sums below don't depend on a font.
 */
const Block = ({ width }: { width: number }) => <span style={{ display: 'block', width, height: 10 }} />

function Row({ children }: { children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  // 4 is one more than the stages at which `TaskRow` changes, and is where a row ends up that fits
  // at none of them.
  const stage = useFitStage(ref, 4)
  return (
    <div ref={ref} data-testid="row" style={{ display: 'flex', gap: 10, padding: 5 }}>
      <FitStageScope stage={stage}>{children}</FitStageScope>
    </div>
  )
}

/** With its padding it needs 464, 354, 218 and 176 pixels at the stages 0 to 3. */
const TaskRow = ({ extra = 100 }) => (
  <Row>
    <div {...fitPart} style={{ display: 'flex', flex: 1, gap: 10, minWidth: 0 }}>
      <ShrinkingText from={2}>
        <Block width={200} />
      </ShrinkingText>
      <HideFromStage at={1}>
        <button style={{ width: extra }}>Repository</button>
      </HideFromStage>
    </div>
    <button style={{ display: 'flex', gap: 4, padding: 15, marginLeft: 'auto' }}>
      <Block width={40} />
      <HideFromStage at={3}>
        <Block width={60} />
      </HideFromStage>
      <ShowFromStage at={3}>
        <Block width={18} />
      </ShowFromStage>
    </button>
  </Row>
)

const stage = () => page.getByTestId('row').first().element().dataset.fitStage

test('a row takes the lowest stage that fits, to the pixel, as it narrows and as it widens', async () => {
  const { container } = await render(<TaskRow />)
  // Each pair is the largest and the smallest width tested for a stage: 463 and 354 belong to 1.
  // The last, 175, is a pixel short of what stage 3 needs and gives 4. The way back must give the
  // same stages, so the result can't depend on the stage before.
  const narrowing = [900, 464, 463, 354, 353, 218, 217, 176, 175].map(
    (width, index) => [width, `${index >> 1}`] as const,
  )
  for (const [width, expected] of [...narrowing, ...narrowing.toReversed()]) {
    container.style.width = `${width}px`
    await pageAtRest()
    await expect.poll(stage, { message: `at ${width}` }).toBe(expected)
  }
})

test('what is hidden is out of reach, and comes back when it has become small enough', async () => {
  const { container, rerender } = await render(<TaskRow />)
  container.style.width = '400px'
  await expect.poll(stage).toBe('1')
  await expect.element(page.getByText('Repository')).not.toBeVisible()
  // The button is hidden at this point, yet its new width must count: stage 0 now needs 464 - 70 =
  // 394 pixels, which fit into 400.
  await rerender(<TaskRow extra={30} />)
  await expect.element(page.getByText('Repository')).toBeVisible()
})

test('a row that is not laid out is measured when it is, and declared widths count', async () => {
  const Tabs = ({ hidden }: { hidden: boolean }) => (
    <div hidden={hidden} style={{ width: 150 }}>
      <Row>
        <span data-fit-caps="1:10rem 2:5rem">
          <Block width={300} />
        </span>
        <span data-fit-steps="0:100px 3:20px" />
      </Row>
    </div>
  )
  const { rerender } = await render(<Tabs hidden />)
  // Without a layout there are no widths to go by, so there is neither a measurement nor a stage,
  // rather than a row that seems to fit with 0 pixels.
  expect([measureFitRow(page.getByTestId('row').element()), stage()]).toEqual([undefined, undefined])
  await rerender(<Tabs hidden={false} />)
  // Padding and gap take 20 pixels. With a root font size of 16 the stages need 420, 280, 200 and
  // 120 pixels, so 3 is the first that fits into 150.
  await expect.poll(stage).toBe('3')
})
