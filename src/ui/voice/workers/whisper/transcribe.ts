/*
 * Turns recorded samples into text. Silent windows at the start are skipped first, and that search
 * also yields the encoded first window and the detected language. Without a prompt the library's
 * own pipeline decodes the rest; with one, the recording is cut into windows here, each is decoded
 * from the prompt, and their tokens are merged by their overlaps. Both ways reuse the encoding of
 * the first window where it fits, because encoding is the slow part.
 */
import type { Tensor } from '@huggingface/transformers'
import type { Samples, WhisperResult } from '../messages.ts'
import { encodeSpeech, type EncodedSpeech, type HeardSpeech, type LanguageDetector } from './language.ts'
import type { Recognizer } from './library.ts'
import type { LoadedModel } from './model.ts'
import { buildWhisperPrompt } from './prompt.ts'

export interface Recording {
  audio: Samples
  sampleRate: number
  language?: string | undefined
  /** Use `language` even when another one is detected. */
  forceLanguage?: boolean | undefined
  promptContext?: string | undefined
}

const windowSeconds = 30
const overlapSeconds = 5
const silenceProbability = 0.6

interface Window {
  audio: Samples
  /** How many samples at the start this window shares with the one before. */
  left: number
  /**
   * The same for the end and the next window. Merging uses both counts to drop what was heard
   * twice.
   */
  right: number
}

/** The most tokens for so much speech: a model that repeats itself is stopped there. */
export const tokenBudget = (seconds: number): number => Math.max(16, Math.min(224, Math.ceil(seconds * 8) + 12))

/** Removes texts that stand in brackets as a whole, which is how the model writes down noise. */
export const cleanText = (text: string): string => text.replace(/^\s*(\[[^\]]*\]|\([^)]*\))\s*$/, '').trim()

export async function transcribeRecording(
  { recognizer, backend }: LoadedModel,
  { audio: recorded, sampleRate, language: asked, forceLanguage, promptContext }: Recording,
  detector: LanguageDetector,
  onPartial?: (text: string) => void,
): Promise<WhisperResult> {
  const start = performance.now()
  const answer = (text: string): WhisperResult => ({
    text: cleanText(text),
    runtimeBackend: backend,
    elapsedMs: Math.round(performance.now() - start),
  })
  const found = await findSpeech(recognizer, recorded, sampleRate, detector)
  // Silence is answered without decoding, so the model can't invent words for it.
  if (!found) return answer('')
  const { audio, first, heard } = found
  const windowLength = windowSeconds * sampleRate

  // A forced language wins over the detected one, and an unforced one only fills in when none was
  // detected.
  const language = forceLanguage && asked ? asked : (heard.language ?? asked)
  // Counts only what is left after skipped silence. 10 seconds allow 92 tokens, and from 26.5
  // seconds on the cap of 224 holds. With several windows, each gets the whole budget.
  const budget = tokenBudget(audio.length / sampleRate)
  // A streamer sees the text of one window only, so a longer recording reports no partial text.
  const tellsPartials = onPartial !== undefined && audio.length <= windowLength
  const prompt = buildWhisperPrompt(recognizer, { language, promptContext, tellsPartials })
  const options = { task: 'transcribe', max_new_tokens: budget }
  if (!prompt) {
    const { text } = await recognizer(audio, {
      ...options,
      ...(language !== undefined && { language }),
      chunk_length_s: windowSeconds,
      stride_length_s: overlapSeconds,
      // The library encodes each window itself, which takes longer than the rest. One window is encoded already.
      ...(audio.length <= windowLength && { encoder_outputs: first.encoded }),
    })
    return answer(text)
  }

  const outputs: { tokens: bigint[]; stride: number[] }[] = []
  for (const [index, window] of cutWindows(audio, sampleRate).entries()) {
    // The first window starts at 0 and is as long as the piece that `findSpeech` encoded, so that
    // encoding is valid here.
    const speech = index === 0 ? first : await encodeSpeech(recognizer, window.audio)
    const tokens = await generate(recognizer, speech, {
      ...options,
      decoder_input_ids: prompt,
      num_frames: Math.floor(window.audio.length / featureFacts(recognizer).hop_length),
      ...(tellsPartials && { streamer: await streamPartials(recognizer, onPartial) }),
    })
    // The output begins with the prompt, which must not reach the text. Strides are in seconds: a
    // full first window with a successor gives [30, 0, 5].
    outputs.push({
      tokens: tokens.slice(prompt.length),
      stride: [window.audio.length, window.left, window.right].map((samples) => samples / sampleRate),
    })
  }
  return answer(mergeWindows(recognizer, outputs))
}

/** Skips windows at the start in which nobody speaks. Undefined when the whole recording is silent. */
async function findSpeech(
  recognizer: Recognizer,
  audio: Samples,
  sampleRate: number,
  detector: LanguageDetector,
): Promise<{ audio: Samples; first: EncodedSpeech; heard: HeardSpeech } | undefined> {
  const windowLength = windowSeconds * sampleRate
  const first = await encodeSpeech(recognizer, audio.subarray(0, windowLength))
  const heard = await detector.detectSpokenLanguage(recognizer, first)
  // A missing probability counts as speech, so the recording is transcribed rather than dropped.
  if ((heard.noSpeechProbability ?? 0) <= silenceProbability) return { audio, first, heard }
  if (audio.length <= windowLength) return undefined
  // The next search starts 25 seconds on, not 30, so a word that begins at the end of the silent
  // window stays whole. `subarray` copies no samples.
  return findSpeech(recognizer, audio.subarray(windowLength - overlapSeconds * sampleRate), sampleRate, detector)
}

/** Cuts a recording into overlapping windows, because a word at a window's edge is only half heard. */
export function cutWindows(audio: Samples, sampleRate: number): Window[] {
  const [length, overlap] = [windowSeconds * sampleRate, overlapSeconds * sampleRate]
  const windows: Window[] = []
  // Windows advance by 20 seconds, since each inner one shares 5 with both neighbors. 50 seconds
  // give 0 to 30 and 20 to 50, and the two meet at 25. A recording of 30 seconds or less gives one
  // window without overlap.
  for (let offset = 0; ; offset += length - 2 * overlap) {
    const isLast = offset + length >= audio.length
    windows.push({
      audio: audio.subarray(offset, offset + length),
      left: offset === 0 ? 0 : overlap,
      right: isLast ? 0 : overlap,
    })
    if (isLast) return windows
  }
}

async function generate(
  { model }: Recognizer,
  { features, encoded }: EncodedSpeech,
  options: Record<string, unknown>,
): Promise<bigint[]> {
  const output = (await model.generate({ inputs: features, encoder_outputs: encoded, ...options } as never)) as Tensor
  // One recording goes in at a time, so the batch has a single row.
  return output.tolist()[0] as bigint[]
}

const featureFacts = ({ processor }: Recognizer) =>
  (processor.feature_extractor as unknown as { config: { hop_length: number; chunk_length: number } }).config

async function streamPartials({ tokenizer }: Recognizer, onPartial: (text: string) => void) {
  // Imported on use, since the import at the top brings in types only.
  const { TextStreamer } = await import('@huggingface/transformers')
  let [text, lastTold] = ['', '']
  return new TextStreamer(tokenizer, {
    skip_prompt: true,
    callback_function(piece: string) {
      text += piece
      const cleaned = cleanText(text)
      // Stays silent while the text is empty or wholly in brackets, and when a piece changes
      // nothing but outer spaces.
      if (!cleaned || cleaned === lastTold) return
      lastTold = cleaned
      onPartial(cleaned)
    },
  })
}

function mergeWindows(recognizer: Recognizer, outputs: readonly { tokens: bigint[]; stride: number[] }[]): string {
  const { max_source_positions } = recognizer.model.config as unknown as { max_source_positions: number }
  const merger = recognizer.tokenizer as unknown as {
    _decode_asr(outputs: unknown, options: Record<string, unknown>): [text: string]
  }
  // The precision is the number of seconds that one encoder position stands for: 30 seconds over
  // 1500 positions make 0.02. The merger needs it to relate the strides to the tokens.
  const [text] = merger._decode_asr(outputs, {
    time_precision: featureFacts(recognizer).chunk_length / max_source_positions,
    return_timestamps: false,
    force_full_sequences: false,
  })
  return text
}
