import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { chromium, type Browser, type Page } from 'playwright-core'
import { build, preview, type InlineConfig } from 'vite'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { Bench } from './bench.ts'
import type { bench as pageBench } from './transcript-page/page.tsx'

const root = fileURLToPath(new URL('transcript-page', import.meta.url))
const rounds = 12
const framesPerRound = 25

type Measure = keyof typeof pageBench

/** What people wait for while an agent writes must not depend on how much it has written before. */
const transcript: Bench = async () => {
  const executablePath = findBrowser()
  if (!executablePath) throw new Error('This benchmark needs a browser.')
  using folder = temporaryFolder()
  const options: InlineConfig = { root, configFile: false, logLevel: 'error', plugins: [react()] }
  await build({ ...options, build: { outDir: folder.path, target: 'esnext', chunkSizeWarningLimit: 10_000 } })
  const server = await preview({ ...options, build: { outDir: folder.path }, preview: { port: 0 } })
  // Frames come as fast as they are drawn, not as the screen shows them.
  const args = ['--disable-frame-rate-limit', '--disable-gpu-vsync']
  const browser = await chromium.launch({ executablePath, args })
  // What a person waits for after a key is counted in frames of a screen.
  const withScreenFrames = await chromium.launch({ executablePath })
  try {
    const address = server.resolvedUrls!.local[0]!
    const open = (rows: number) => openPage(browser, `${address}?rows=${rows}`)
    const [empty, short, long] = [await open(0), await open(100), await open(5000)]

    const line = await compare([long, 'receiveLine'], [empty, 'setText'])
    const writing = await compare([long, 'receiveLine'], [short, 'receiveLine'])
    const scrolling = await compare([long, 'scroll', -120], [short, 'scroll', -120])
    const searched = await openPage(withScreenFrames, `${address}?rows=5000`)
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
    await browser.close()
    await withScreenFrames.close()
    await server.close()
  }
}

export default transcript

async function openPage(browser: Browser, address: string): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1000, height: 800 } })
  await page.goto(address)
  await page.waitForSelector('p', { state: 'attached' })
  return page
}

type Measured = [page: Page, measure: Measure, px?: number]

/** In turns, so that a busy machine slows both. */
async function compare(one: Measured, other: Measured): Promise<{ ours: number; yardstick: number }> {
  const times = { ours: [] as number[], yardstick: [] as number[] }
  for (let round = -2; round < rounds; round++) {
    const [ours, yardstick] = [await measureRound(one), await measureRound(other)]
    // The first rounds only warm up.
    if (round < 0) continue
    times.ours.push(...ours)
    times.yardstick.push(...yardstick)
  }
  return { ours: median(times.ours), yardstick: median(times.yardstick) }
}

async function measureRound([page, measure, px = 0]: Measured): Promise<number[]> {
  await page.bringToFront()
  return page.evaluate(
    async ([name, distance, frames]) => {
      const { bench } = window as unknown as { bench: typeof pageBench }
      const measured: number[] = []
      for (let frame = 0; frame < frames; frame++) measured.push(await bench[name](distance))
      return measured
    },
    [measure, px, framesPerRound] as const,
  )
}

const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!
