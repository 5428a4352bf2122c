/*
 * Offers random files on a local model hub and lets a page download them, with and without the
 * check, to compare time and memory. The page does the timing itself, while measureMemory polls it
 * over the DevTools protocol from here. The smaller file has the size of the fp32 model and the
 * larger one three times that.
 */
import { hash, randomFillSync } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { VoiceModelCatalog } from '#contract/voice-models/kokoro.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'
import type { Bench } from './bench.ts'

const rounds = 5
const megabyte = 1024 ** 2

/** What it costs to trust no file because of where it came from. */
const voiceModels: Bench = async () => {
  await using hub = await startModelHub()
  await using voice = await openVoicePage(hub)
  const offer = (path: string, bytes: number) => {
    // The digest is taken from the very bytes the hub serves, so a checked download has a matching
    // one to find.
    const content = randomFillSync(Buffer.alloc(bytes))
    hub.files.set(path, content)
    const address = `${hub.env.ORVANE_MODEL_HUB_URL}/${path}`
    const file = { path, bytes, sha256: hash('sha256', content) }
    // The arguments travel as one tuple, because the function runs inside the page and can't reach
    // variables of this process.
    return (isChecked: boolean) =>
      voice.page.evaluate((given) => window.voicePage.timeDownload(...given), [address, file, isChecked] as const)
  }
  const { bytes } = VoiceModelCatalog.models.fp32
  const time = offer('model', bytes)
  const timeLarger = offer('larger', 3 * bytes)

  // This first download only warms up, and its time is dropped.
  await time(false)
  const memory = await measureMemory(voice.page, () => time(true))
  const memoryOfLarger = await measureMemory(voice.page, () => timeLarger(true))
  const [ours, yardstick]: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    ours.push(await time(true))
    yardstick.push(await time(false))
  }
  return [
    {
      what: 'a checked download of 326 MB into the cache, against the same response as it comes',
      ours: Math.min(...ours),
      yardstick: Math.min(...yardstick),
      unit: 'ms',
      wanted: { atMost: 1.5 },
    },
    {
      what: 'what the page holds at most while it downloads 1 GB, against these 326 MB',
      ours: memoryOfLarger,
      yardstick: memory,
      unit: 'MB',
      wanted: { atMost: 1.3 },
    },
  ]
}

/**
 * How much more memory the page needs than it held before, in megabytes. Buffers that are waiting to be freed count.
 */
async function measureMemory(page: Page, work: () => Promise<unknown>): Promise<number> {
  const devTools = await page.context().newCDPSession(page)
  const held = async () => {
    // The protocol's types lack the last one.
    const { usedSize, backingStorageSize = 0 } = (await devTools.send('Runtime.getHeapUsage')) as {
      usedSize: number
      backingStorageSize?: number
    }
    return (usedSize + backingStorageSize) / megabyte
  }
  const before = await held()
  let most = before
  let isDone = false
  // The flag is set whether the work succeeds or fails, since the condition of the loop looks at
  // nothing else.
  const working = work().finally(() => (isDone = true))
  while (!isDone) {
    // Only the highest sample counts: with 40 MB before and samples of 90 and 70, the result is 90
    // - 40 = 50.
    most = Math.max(most, await held())
    await sleep(50)
  }
  await working
  return most - before
}

export default voiceModels
