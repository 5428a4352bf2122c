import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { chromium, type Page } from 'playwright-core'
import { build, preview, type InlineConfig } from 'vite'
import { temporaryFolder } from '#test/kit/folders.ts'
import { browserOptions } from '../kit/browser.ts'

const rounds = 12
const framesPerRound = 25

/** Builds a page out of the folder `name` beside this file and serves it, with a browser that draws frames as fast as it can. */
export async function openBuiltPage(name: string) {
  const root = fileURLToPath(new URL(name, import.meta.url))
  const folder = temporaryFolder()
  const options: InlineConfig = { root, configFile: false, logLevel: 'error', plugins: [react()] }
  await build({
    ...options,
    build: { outDir: folder.path, target: 'esnext', chunkSizeWarningLimit: 10_000 },
  })
  const server = await preview({ ...options, build: { outDir: folder.path }, preview: { port: 0 } })
  const browser = await chromium.launch(browserOptions(['--disable-frame-rate-limit', '--disable-gpu-vsync']))
  return {
    address: server.resolvedUrls!.local[0]!,
    browser,
    async [Symbol.asyncDispose]() {
      await browser.close()
      await server.close()
      folder.remove()
    },
  }
}

/** A page whose global `bench` has measures by name, each of which answers milliseconds. */
export type Measured<Measure extends string> = [page: Page, measure: Measure, px?: number]

/** Measures two pages in turns, so that a busy machine slows both. */
export async function compare<Measure extends string>(
  one: Measured<Measure>,
  other: Measured<Measure>,
): Promise<{ ours: number; yardstick: number }> {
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

async function measureRound([page, measure, px = 0]: Measured<string>): Promise<number[]> {
  await page.bringToFront()
  return page.evaluate(
    async ([name, distance, frames]) => {
      const { bench } = window as unknown as { bench: Record<string, (px: number) => Promise<number>> }
      const measured: number[] = []
      for (let frame = 0; frame < frames; frame++) measured.push(await bench[name]!(distance))
      return measured
    },
    [measure, px, framesPerRound] as const,
  )
}

const median = (times: readonly number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!
