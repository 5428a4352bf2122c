import type { Samples } from '../messages.ts'
import { sampleRate } from './features.ts'

/** The encoder compares each moment with every other one, and no graphics processor has the memory for many minutes. */
const longestPart = 120 * sampleRate
/** Where a part may end. What is left must be long enough to be heard. */
const [earliestCut, latestCut] = [90 * sampleRate, 119 * sampleRate]
const step = sampleRate / 10

/** Cuts long speech where it is quietest, so that no word is torn apart. */
export function cutSpeech(speech: Samples): Samples[] {
  if (speech.length <= longestPart) return [speech]
  let [end, quietest] = [latestCut, Infinity]
  for (let start = earliestCut; start < latestCut; start += step) {
    const loudness = speech.subarray(start, start + step).reduce((sum, sample) => sum + sample * sample, 0)
    if (loudness < quietest) [end, quietest] = [start + step / 2, loudness]
  }
  return [speech.subarray(0, end), ...cutSpeech(speech.subarray(end))]
}
