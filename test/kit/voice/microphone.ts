import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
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
