/*
 * Runs in a real browser and checks that a second pane gets the same width each time it appears
 * beside the first. One button steps through three rounds, each with the first pane alone and then
 * with both.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { SplitRow } from './split-row.tsx'

test('a pane that stands beside one task after another gets the same room each time', async () => {
  // `step >> 1` is the key of the row: steps 0 and 1 share one `SplitRow`, steps 2 and 3 get a
  // fresh one with the same `splitId`.
  const Tasks = () => {
    const [step, setStep] = useState(0)
    const panes = step % 2 === 0 ? ['conversation'] : ['conversation', 'browser']
    return (
      <>
        <button onClick={() => setStep(step + 1)}>Step {step}</button>
        <div style={{ width: 800, height: 100 }}>
          <SplitRow key={step >> 1} splitId="sides" paneIds={panes} render={(index) => <p>{panes[index]}</p>} />
        </div>
      </>
    )
  }
  await openTestWindow({ pages: { dashboard: Tasks } })
  const browser = page.getByText('browser')
  const widths: number[] = []
  for (let step = 0; step < 6; step++) {
    await page.getByRole('button', { name: `Step ${step}` }).click()
    // A click at an even step leads to an odd one, where both panes stand. After the other clicks
    // there is just one pane, and nothing to measure.
    if (step % 2 === 1) continue
    await expect.element(browser).toBeVisible()
    await expect.element(page.getByRole('separator', { name: 'Resize panels' })).toBeInTheDocument()
    // Half of 800 pixels is 400, which gives 40. Counting in tens leaves room for the few pixels a
    // separator may take.
    widths.push(Math.round(browser.element().getBoundingClientRect().width / 10))
  }
  expect(widths).toEqual([40, 40, 40])
})
