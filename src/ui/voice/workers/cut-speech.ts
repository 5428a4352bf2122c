import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { Samples } from './messages.ts'

const step = speechSampleRate / 10

/** Cuts long speech into parts at its quietest moments, so that no word is torn apart. */
export function cutSpeech(speech: Samples, longestSeconds: number): Samples[] {
  const longest = longestSeconds * speechSampleRate
  if (speech.length <= longest) return [speech]
  // The cut leaves at least a second, because the recognizer needs some speech to hear anything.
  const latestCut = longest - speechSampleRate
  let [end, quietest] = [latestCut, Infinity]
  for (let start = 0.75 * longest; start < latestCut; start += step) {
    const loudness = speech.subarray(start, start + step).reduce((sum, sample) => sum + sample * sample, 0)
    if (loudness < quietest) [end, quietest] = [start + step / 2, loudness]
  }
  return [speech.subarray(0, end), ...cutSpeech(speech.subarray(end), longestSeconds)]
}
