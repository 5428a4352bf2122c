/*
 * Measures a frame of panning in a large graph against moving plain boxes, in two pages of the
 * same browser. The graph page says how many cards are visible, and the other draws as many boxes,
 * so that both move the same number of things.
 */
import type { Bench } from './bench.ts'
import type { bench as pageBench } from './graph-page/page.tsx'
import { compare, openBuiltPage } from './page-measures.ts'

/**
 * Handed to both sides, so that each moves by the same step.
 */
const panPx = 3

/** Whoever looks around in a large graph isn't held up by the agents that write meanwhile. */
const agentGraph: Bench = async () => {
  await using built = await openBuiltPage('graph-page')
  const open = async () => {
    const page = await built.browser.newPage({ viewport: { width: 1200, height: 800 } })
    await page.goto(built.address)
    await page.waitForSelector('[data-node]')
    return page
  }
  const [ours, plain] = [await open(), await open()]
  const count = await ours.evaluate(() => {
    const { bench } = window as unknown as { bench: typeof pageBench }
    bench.hold()
    return bench.countVisible()
  })
  await plain.evaluate((boxes) => (window as unknown as { bench: typeof pageBench }).bench.drawPlain(boxes), count)
  return [
    {
      what: `a frame of panning in a graph of 5,000 cards while 10 agents write, against moving ${count} plain boxes`,
      ...(await compare<keyof typeof pageBench>([ours, 'pan', panPx], [plain, 'movePlain', panPx])),
      unit: 'ms',
      wanted: { atMost: 2 },
    },
  ]
}

export default agentGraph
