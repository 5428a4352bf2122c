/*
 * Opens a built page with 0, 100 and 5,000 rows and compares how long the same actions take in the
 * long one and in a smaller or simpler case. Three comparisons share the browser that comes with
 * the built page, and the search runs in a second browser with options of its own. The four
 * results become the rows of the benchmark.
 */
import { chromium, type Browser, type Page } from 'playwright-core'
import { browserOptions } from '../kit/browser.ts'
import type { Bench } from './bench.ts'
import { compare as compareMeasures, openBuiltPage } from './page-measures.ts'
import type { bench as pageBench } from './transcript-page/page.tsx'

const compare = compareMeasures<keyof typeof pageBench>

/** What people wait for while an agent writes must not depend on how much it has written before. */
const transcript: Bench = async () => {
  await using built = await openBuiltPage('transcript-page')
  const { address, browser } = built
  // What a person waits for after a key is counted in frames of a screen.
  const withScreenFrames = await chromium.launch(browserOptions())
  try {
    const open = (rows: number) => openPage(browser, `${address}?rows=${rows}`)
    const [empty, short, long] = [await open(0), await open(100), await open(5000)]

    const line = await compare([long, 'receiveLine'], [empty, 'setText'])
    const writing = await compare([long, 'receiveLine'], [short, 'receiveLine'])
    const scrolling = await compare([long, 'scroll', -120], [short, 'scroll', -120])
    const searched = await openPage(withScreenFrames, `${address}?rows=5000`)
    // Both sides run in the same page, so they look through the same 5,000 rows.
    const finding = await compare([searched, 'findKey'], [searched, 'scan'])
    return [
      {
        what: 'a line of the agent to its pixels, 5,000 rows above it, against the same text set in an empty page',
        ...line,
        unit: 'ms',
        wanted: { atMost: 4 },
      },
      {
        what: 'a frame while the agent writes, at 5,000 rows against 100',
        ...writing,
        unit: 'ms',
        wanted: { atMost: 1.5 },
      },
      {
        what: 'a frame while somebody scrolls, at 5,000 rows against 100',
        ...scrolling,
        unit: 'ms',
        wanted: { atMost: 1.5 },
      },
      {
        what: 'a key in the find bar to its painted match, 5,000 rows, against a scan of the same text and one frame',
        ...finding,
        unit: 'ms',
        wanted: { atMost: 3 },
      },
    ]
  } finally {
    // This browser is closed even when a measurement fails. The one in built is released by its
    // own await using.
    await withScreenFrames.close()
  }
}

export default transcript

async function openPage(browser: Browser, address: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1000, height: 800 } })
  await page.goto(address)
  // It is enough that a paragraph is in the document, visible or not. The page with 0 rows needs
  // one too, or this wait would time out.
  await page.waitForSelector('p', { state: 'attached' })
  return page
}
