import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { temporaryFolder } from '../folders.ts'
import { recordSound, type Sound } from './speech.ts'

/** A browser's switches that let it hear these sounds, from the first one on, whenever a page opens the microphone. */
export function fakeMicrophone(...sounds: readonly Sound[]) {
  const folder = temporaryFolder()
  const file = join(folder.path, 'microphone.wav')
  const hear = (...next: readonly Sound[]) => writeFileSync(file, recordSound(...next))
  hear(...sounds)
  return {
    args: [
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      `--use-file-for-fake-audio-capture=${file}%noloop`,
    ],
    /** What it hears from the next time on. */
    hear,
    [Symbol.dispose]: () => folder[Symbol.dispose](),
  }
}

/** Runs in a page: from then on `heardMs` says how much was heard since the microphone was opened last. */
export function countHeardSound(): void {
  if ('heardMs' in window) return
  const counts = Object.assign(window, { heardMs: 0 })
  const { AudioWorkletNode: Real } = window
  window.AudioWorkletNode = class extends Real {
    constructor(...given: ConstructorParameters<typeof AudioWorkletNode>) {
      super(...given)
      counts.heardMs = 0
      this.port.addEventListener('message', ({ data }: MessageEvent<Float32Array | { data?: ArrayBuffer } | null>) => {
        if (data instanceof Float32Array) counts.heardMs += (data.length / given[0].sampleRate) * 1000
        // The detector of speech gets its frames at the rate that it takes.
        else if (data?.data) counts.heardMs += (data.data.byteLength / Float32Array.BYTES_PER_ELEMENT / 16_000) * 1000
      })
    }
  }
}

/**
 * Answers how to wait until the page has heard so much since it opened the microphone: on a busy machine that is later
 * than it was said.
 */
export async function hearAlong(page: Page): Promise<(ms: number) => Promise<unknown>> {
  await page.addInitScript(countHeardSound)
  await page.evaluate(countHeardSound)
  const hasHeard = (ms: number) => (window as never as { heardMs: number }).heardMs >= ms
  return (ms) => page.waitForFunction(hasHeard, ms, { timeout: 120_000 })
}
