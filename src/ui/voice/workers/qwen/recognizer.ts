/*
 * Turns speech into text with an encoder and two decoders. The encoder makes features from the
 * sound, which replace the placeholder embeddings in the prompt; `decoderInit` runs that prompt
 * once, and `decoderStep` then adds one token at a time from the attention of the step before.
 * `transcribe` may go through this twice, the second time without the context, and reuses the
 * encoded sound. `detectLanguage` stops after the prompt and compares scores. Calls share
 * `cached`, so they must not overlap.
 */
import type { PreTrainedTokenizer } from '@huggingface/transformers'
import type { DetectedLanguage, QwenResult, Samples, StageTimes } from '../messages.ts'
import { indexOfHighest, readFloats } from '../model-outputs.ts'
import type { InferenceSession, Tensor } from '../runtime.ts'
import { createFloatTensor, createIntegerTensor, describeInput } from '../tensors.ts'
import { asrTextMarker, echoesContext, isPartOfHeader, readAnswer } from './answer.ts'
import { embedTokens, type Embeddings } from './embeddings.ts'
import { computeMel, padSpeech, type MelFilters } from './features.ts'
import { nameLanguage } from './languages.ts'
import { predictAudioTokens, systemTurnIds, type QwenPromptConfig } from './prompt-config.ts'

export class QwenAbortedError extends Error {
  override name = 'QwenAbortedError'

  constructor() {
    super('Qwen transcription was cancelled')
  }
}

export interface QwenParts {
  config: QwenPromptConfig
  mel: MelFilters
  tokenizer: PreTrainedTokenizer
  embeddings: Embeddings
  encoder: InferenceSession
  /** The decoder for the whole prompt. */
  decoderInit: InferenceSession
  /** The decoder for one further token. */
  decoderStep: InferenceSession
}

export interface QwenOptions {
  context: string
  /**
   * A language code forces that language; undefined lets the model name it.
   */
  language: string | undefined
  /** The tokens that the answer has to begin with. */
  prefixIds: readonly number[]
  signal: AbortSignal
  /**
   * Receives the whole text so far, not just the newest piece.
   */
  onToken: (text: string) => void
  /**
   * Reports progress without text. With `restart` true, decoding begins again from the start.
   */
  onHeartbeat: (restart: boolean) => void
}

interface EncodedAudio {
  audio: Samples
  features: Float32Array
  tokens: number
  frames: number
}

interface Prompt {
  ids: number[]
  /** The position of the sound's tokens in `ids`. */
  audioOffset: number
  contextTokens: number
  forcedLanguage: boolean
}

type Attention = Record<'past_keys' | 'past_values', Tensor>

export interface QwenRecognizer {
  transcribe(audio: Samples, options: QwenOptions): Promise<QwenResult>
  detectLanguage(
    audio: Samples,
    candidates: readonly string[],
    signal: AbortSignal,
  ): Promise<DetectedLanguage & { stages: StageTimes }>
  dispose(): Promise<void>
}

export function createQwenRecognizer(parts: QwenParts): QwenRecognizer {
  const { config, mel, tokenizer, embeddings, encoder, decoderInit, decoderStep } = parts
  const knownFrameCounts = new Set<number>()
  let cached: EncodedAudio | undefined

  const encodeText = (text: string): number[] => tokenizer.encode(text, { add_special_tokens: false })
  const decodeIds = (ids: readonly number[]): string => tokenizer.decode([...ids], { skip_special_tokens: false })

  /** Encodes speech, or answers the last result when the same speech is tried again. */
  async function encodeAudio(audio: Samples, onStage: () => void, keep: boolean) {
    // Lengths are compared first, so samples are only checked one by one for sounds of equal
    // length. Nothing cached counts as different.
    const isSame =
      cached?.audio.length === audio.length && cached.audio.every((sample, index) => sample === audio[index])
    // A reused result costs no time, so its stages are 0, and `onStage` isn't called.
    if (cached && isSame) return { ...cached, melMs: 0, encoderMs: 0, isNewShape: false }
    const start = performance.now()
    // Padding comes first because `computeMel` refuses sound that is too short. The cache keeps
    // the unpadded samples, which a later call can be compared with.
    const { values, frames } = computeMel(padSpeech(audio), mel)
    const melMs = performance.now() - start
    // Throws for a cancelled request, before the encoder's run starts.
    onStage()

    const encodingStart = performance.now()
    const { audio_features: output } = await encoder.run({
      mel: createFloatTensor(describeInput(encoder, 'mel').type, values, [1, mel.nMels, frames]),
    })
    if (output?.type !== 'float32') {
      output?.dispose()
      throw new Error('Qwen encoder returned no fp32 audio_features')
    }
    const [tokens, expected] = [output.dims[1] ?? 0, predictAudioTokens(frames, config)]
    // Copied before the disposal, which gives up the tensor's own data.
    const features = (output.data as Float32Array).slice()
    output.dispose()
    // The count decides how many placeholders the prompt gets, so one that disagrees with the
    // config ends here.
    if (tokens !== expected) throw new Error(`Qwen encoder produced ${tokens} audio tokens instead of ${expected}`)

    const isNewShape = !knownFrameCounts.has(frames)
    knownFrameCounts.add(frames)
    const encoded: EncodedAudio = { audio, features, tokens, frames }
    // Kept only when there is a context, since only then can a second attempt follow.
    if (keep) cached = encoded
    onStage()
    return { ...encoded, melMs, encoderMs: performance.now() - encodingStart, isNewShape }
  }

  // The context goes inside the system turn, between the two parts of the prefix. With 9 prefix
  // ids, 4 context ids and 13 audio tokens, `audioOffset` is 13 and the sound takes positions 13
  // to 25. A forced language ends the prompt with a finished header, so the model continues with
  // the text.
  function buildPrompt(audioTokens: number, context: string, language: string | undefined): Prompt {
    const contextIds = context ? encodeText(context) : []
    const before = [
      ...config.prefixIds.slice(0, systemTurnIds),
      ...contextIds,
      ...config.prefixIds.slice(systemTurnIds),
    ]
    // A code without a known name forces nothing; the model then names the language itself.
    const name = language === undefined ? undefined : nameLanguage(language)
    return {
      ids: [
        ...before,
        ...Array.from({ length: audioTokens }, () => config.audioPadId),
        ...config.suffixIds,
        ...(name === undefined ? [] : [...encodeText(`language ${name}`), config.asrTextId]),
      ],
      audioOffset: before.length,
      contextTokens: contextIds.length,
      forcedLanguage: name !== undefined,
    }
  }

  /** Runs the decoder on the prompt, with the encoded sound in its place. */
  async function start({ ids, audioOffset }: Prompt, features: Float32Array) {
    const embedded = embedTokens(ids, embeddings)
    // The offset counts tokens, while the array holds `embeddings.size` floats for each: offset 13
    // with size 4 starts at float 52.
    embedded.set(features, audioOffset * embeddings.size)
    const positions = ids.map((_, index) => index)
    return readStep(await decoderInit.run(feedOf(decoderInit, embedded, positions)))
  }

  const feedOf = (session: InferenceSession, embedded: Float32Array, positions: readonly number[]) => ({
    input_embeds: createFloatTensor(describeInput(session, 'input_embeds').type, embedded, [
      1,
      positions.length,
      embeddings.size,
    ]),
    position_ids: createIntegerTensor(describeInput(session, 'position_ids').type, positions, [1, positions.length]),
  })

  function readStep({ logits, present_keys, present_values }: InferenceSession.ReturnType) {
    const [values, size] = [readFloats(logits!), logits!.dims.at(-1)!]
    const attention: Attention = { past_keys: present_keys!, past_values: present_values! }
    // Only the last row of scores is about the next token. With three rows of 5 values, the view
    // starts at value 10.
    return { lastLogits: values.subarray(values.length - size), attention }
  }

  // Tensors may lie in the graphics processor's memory, which garbage collection doesn't free, so
  // each step's attention has to be released by hand.
  const forgetAttention = ({ past_keys, past_values }: Attention) => {
    past_keys.dispose()
    past_values.dispose()
  }

  async function decode(audio: Samples, context: string, options: Omit<QwenOptions, 'context'>): Promise<QwenResult> {
    const { language, prefixIds, signal, onToken, onHeartbeat } = options
    const begin = performance.now()
    // The end of a stage is also a point where a cancelled request stops.
    const onStage = () => {
      signal.throwIfAborted()
      onHeartbeat(false)
    }
    const encoded = await encodeAudio(audio, onStage, context !== '')
    const prompt = buildPrompt(encoded.tokens, context, language)
    // The given tokens stand at the prompt's end, where the model continues from them, and also
    // open the answer, so that they are part of its text. `audioOffset` stays right because
    // nothing moves in front of the sound.
    const promptIds = [...prompt.ids, ...prefixIds]
    const answerIds = [...prefixIds]
    const decodingStart = performance.now()
    let step = await start({ ...prompt, ids: promptIds }, encoded.features)
    const promptMs = performance.now() - decodingStart
    try {
      // The limit counts new tokens only, not `prefixIds`. Each round takes the token with the
      // highest score, so there is no random choice.
      for (let count = 0; count < config.maxNewTokens; count++) {
        signal.throwIfAborted()
        const token = indexOfHighest(step.lastLogits)
        if (config.eosIds.includes(token)) break
        answerIds.push(token)
        // The whole answer is decoded again each time, because one token may hold only part of a
        // character.
        const output = decodeIds(answerIds)
        // A header that is still growing isn't text yet, so only a heartbeat goes out.
        if (isPartOfHeader(output)) onHeartbeat(false)
        else onToken(readAnswer(output, prompt.forcedLanguage).text)
        // Only the new token goes in; the attention stands for everything before it. After a
        // prompt of 40 ids, the first new token has position 40 and the next one 41.
        const next = await decoderStep.run({
          ...feedOf(decoderStep, embedTokens([token], embeddings), [promptIds.length + count]),
          ...step.attention,
        })
        // Released only after the run has read it. If the run fails, `step` still holds this
        // attention, and the `finally` block releases it.
        forgetAttention(step.attention)
        step = readStep(next)
      }
    } finally {
      forgetAttention(step.attention)
    }
    const totalMs = performance.now() - begin
    const { melMs, encoderMs } = encoded
    // `decodeMs` leaves out the prompt: 900 ms since `decodingStart` with a `promptMs` of 300
    // gives 600.
    return {
      ...readAnswer(decodeIds(answerIds), prompt.forcedLanguage),
      timings: { totalMs },
      stages: { melMs, encoderMs, promptMs, decodeMs: performance.now() - decodingStart - promptMs },
    }
  }

  return {
    async transcribe(audio, { context, ...options }) {
      try {
        let hasEchoed = false
        const first = await decode(audio, context, {
          ...options,
          onToken(text) {
            // Once a partial text was an echo, the later ones of this attempt stay hidden too.
            hasEchoed ||= context !== '' && echoesContext(text, context)
            // Text that begins like the context may turn out to be an echo of it, and isn't shown yet.
            if (hasEchoed || (context !== '' && startsLike(context, text))) options.onHeartbeat(false)
            else options.onToken(text)
          },
        })
        // The finished text decides, not `hasEchoed`: an answer that only looked like an echo on
        // the way is returned as it is.
        if (context === '' || !echoesContext(first.text, context)) return first
        options.onHeartbeat(true)
        // Without a context nothing can be echoed, so the texts go straight to the caller. The
        // sound comes from `cached`, which makes `melMs` and `encoderMs` 0 here; the first
        // attempt's total is given as `retriedMs`.
        const second = await decode(audio, '', options)
        return { ...second, contextEchoRetried: true, stages: { ...second.stages, retriedMs: first.timings.totalMs } }
      } finally {
        // Samples and features are held for one call only, also when it fails or is cancelled.
        cached = undefined
      }
    },

    /** Decodes only the first tokens: the model names the language there, and their scores tell how sure it is. */
    async detectLanguage(audio, candidates, signal) {
      const encoded = await encodeAudio(audio, () => signal.throwIfAborted(), false)
      const prompt = buildPrompt(encoded.tokens, '', undefined)
      // With this word at the prompt's end, the next token is the beginning of a language name.
      const header = encodeText('language')
      const begin = performance.now()
      const { lastLogits, attention } = await start({ ...prompt, ids: [...prompt.ids, ...header] }, encoded.features)
      forgetAttention(attention)
      const ranked = candidates
        .flatMap((code) => {
          const name = nameLanguage(code)
          // Takes the first token after the header, so a name of several tokens is judged by its
          // first. Codes without a name or such a token drop out.
          const id = name === undefined ? undefined : encodeText(`language ${name}`)[header.length]
          return id === undefined ? [] : [{ code, logit: lastLogits[id] ?? -Infinity }]
        })
        .toSorted((a, b) => b.logit - a.logit)
      const [best, second] = ranked
      const stages = { melMs: encoded.melMs, encoderMs: encoded.encoderMs, promptMs: performance.now() - begin }
      if (!best || best.logit === -Infinity) return { margin: 0, stages }
      // Scores of 12 and 2 give a margin of 10. A single candidate has no rival, so its margin is
      // infinite.
      return { language: best.code, margin: second ? best.logit - second.logit : Infinity, stages }
    },

    async dispose() {
      // All three releases are started even if one fails; the first failure is then thrown.
      await Promise.all([encoder, decoderInit, decoderStep].map((session) => session.release()))
    },
  }
}

/**
 * Ignores case, markers and outer spaces: "Fix the" begins like "fix the flaky test". An empty
 * text counts as a beginning too.
 */
const startsLike = (context: string, text: string) =>
  context.toLowerCase().startsWith(text.replaceAll(asrTextMarker, '').trim().toLowerCase())
