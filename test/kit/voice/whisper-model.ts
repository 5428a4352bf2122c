/*
 * Writes a speech model that picks a phrase by the length of speech. The encoder sends on one
 * number, the count of loud frames; the decoder compares it with the limits, and the number of
 * limits passed chooses a table, whose rows score what follows each token. Ids are places in
 * `tokens` and shift with the phrases, so tables, configs and tokenizer have to come from the same
 * call.
 */
import type { Files } from '../folders.ts'
import { encodeGraph } from './graph.ts'

/** What the model hears, by how long somebody speaks. A word stands in one phrase once. */
export interface Phrase {
  /** Speech of up to so many seconds is this phrase. */
  seconds: number
  /**
   * Split at single spaces. A word that came twice would have two followers with equal scores.
   */
  text: string
}

/**
 * Phrases go from short to long, since the number of limits passed is the place of the phrase. The
 * `seconds` of the last one are not read: it takes all longer speech.
 */
export const defaultPhrases: readonly Phrase[] = [
  { seconds: 0.9, text: 'send' },
  { seconds: Infinity, text: 'read the fine manual' },
]

const specialTokens = [
  '<|endoftext|>',
  '<|startoftranscript|>',
  '<|en|>',
  '<|es|>',
  '<|translate|>',
  '<|transcribe|>',
  '<|startofprev|>',
  '<|nospeech|>',
  '<|notimestamps|>',
] as const
type SpecialToken = (typeof specialTokens)[number]

/**
 * Has to agree with `features`: 480,000 samples in hops of 160 are 3000 frames, or 30 seconds.
 */
const frames = 3000
const framesPerSecond = 100
/** Loudness of a frame, as the features have it. Silence lies at -1.5. */
const loud = 0.25
const sure = 10

/**
 * The files of a Whisper of a few kilobytes, which the real library loads. Its encoder counts the frames in which somebody
 * speaks, and its decoder looks up what follows each word. Spanish is heard when the phrase begins with `¿` or `¡`.
 */
export function buildWhisperModel(phrases: readonly Phrase[] = defaultPhrases): Files {
  const spelled = phrases.map(({ text }) => text.split(' ').map((word) => `Ġ${word}`))
  // A word that phrases share gets one id. The default phrases have 5 words, so `<|endoftext|>` is
  // 5 and `<|startoftranscript|>` is 6.
  const words = [...new Set(spelled.flat())]
  const tokens: string[] = [...words, ...specialTokens]
  const idOf = (token: string) => tokens.indexOf(token)
  const special = (token: SpecialToken) => idOf(token)

  const noWords: string[] = []
  // Table 0 is for silence, table 1 for the first phrase, and so on.
  const tables = [noWords, ...spelled].map((phrase) => {
    const table = tokens.map(() => tokens.map(() => 0))
    const follow = (token: string, next: string) => (table[idOf(token)]![idOf(next)] = sure)
    // At -10 this token lies below the 0 of everything unset. Only the start of the silent table
    // lifts it, to 20, where it outweighs the 5 of the language.
    for (const row of table) row[special('<|nospeech|>')] = -sure
    const isSpanish = /^Ġ[¿¡]/.test(phrase[0] ?? '')
    const start = table[special('<|startoftranscript|>')]!
    start[special(isSpanish ? '<|es|>' : '<|en|>')] = sure / 2
    if (phrase === noWords) start[special('<|nospeech|>')] = 2 * sure
    // Words follow only on `<|notimestamps|>`, so the prompt has to end in it. For `send` the rows
    // give `Ġsend`, then `<|endoftext|>`; in silence the end comes at once.
    const chain = ['<|notimestamps|>', ...phrase, '<|endoftext|>']
    chain.slice(1).forEach((next, index) => follow(chain[index]!, next))
    return table
  })

  const encoder = encodeGraph({
    inputs: [{ name: 'input_features', type: 'float32', dims: ['batch', 80, frames] }],
    outputs: [{ name: 'last_hidden_state', type: 'float32', dims: ['batch', 1, 1] }],
    nodes: [
      { op: 'ReduceMax', inputs: ['input_features'], outputs: ['frames'], attributes: { axes: [1], keepdims: 1 } },
      { op: 'Greater', inputs: ['frames', 'loud'], outputs: ['isLoud'] },
      { op: 'Cast', inputs: ['isLoud'], outputs: ['loudFrames'], attributes: { to: 1 } },
      { op: 'ReduceSum', inputs: ['loudFrames', 'axes'], outputs: ['last_hidden_state'], attributes: { keepdims: 1 } },
    ],
    constants: [
      { name: 'loud', type: 'float32', dims: [1], values: [loud] },
      { name: 'axes', type: 'int64', dims: [1], values: [2] },
    ],
  })
  // Fewer frames than the first limit are a click or nothing.
  const limits = [10, ...phrases.slice(0, -1).map(({ seconds }) => seconds * framesPerSecond)]
  // By default the limits are 10 and 90. 60 loud frames pass one and get table 1, `send`; 200 pass
  // both and get table 2. Exactly 90 is still `send`, as `Greater` is strict. The sum runs over
  // all axes, the batch too, so the count holds for a batch of one.
  const decoder = encodeGraph({
    inputs: [
      { name: 'input_ids', type: 'int64', dims: ['batch', 'length'] },
      { name: 'encoder_hidden_states', type: 'float32', dims: ['batch', 1, 1] },
    ],
    outputs: [{ name: 'logits', type: 'float32', dims: ['batch', 'length', tokens.length] }],
    nodes: [
      { op: 'Greater', inputs: ['encoder_hidden_states', 'limits'], outputs: ['isOver'] },
      { op: 'Cast', inputs: ['isOver'], outputs: ['over'], attributes: { to: 1 } },
      { op: 'ReduceSum', inputs: ['over'], outputs: ['count'], attributes: { keepdims: 0 } },
      { op: 'Cast', inputs: ['count'], outputs: ['phrase'], attributes: { to: 7 } },
      { op: 'Gather', inputs: ['tables', 'phrase'], outputs: ['table'], attributes: { axis: 0 } },
      { op: 'Gather', inputs: ['table', 'input_ids'], outputs: ['logits'], attributes: { axis: 0 } },
    ],
    constants: [
      { name: 'limits', type: 'float32', dims: [limits.length], values: limits },
      { name: 'tables', type: 'float32', dims: [tables.length, tokens.length, tokens.length], values: tables.flat(2) },
    ],
  })

  const end = special('<|endoftext|>')
  const start = special('<|startoftranscript|>')
  // No layers, as the graphs take and return no cache: the scores depend on the ids and the frame
  // count alone.
  const config = {
    model_type: 'whisper',
    architectures: ['WhisperForConditionalGeneration'],
    is_encoder_decoder: true,
    vocab_size: tokens.length,
    d_model: 1,
    encoder_layers: 0,
    decoder_layers: 0,
    encoder_attention_heads: 1,
    decoder_attention_heads: 1,
    num_mel_bins: 80,
    max_source_positions: 1500,
    max_target_positions: 448,
    decoder_start_token_id: start,
    eos_token_id: end,
    pad_token_id: end,
  }
  const generation = {
    decoder_start_token_id: start,
    eos_token_id: end,
    pad_token_id: end,
    max_length: 448,
    is_multilingual: true,
    lang_to_id: { '<|en|>': special('<|en|>'), '<|es|>': special('<|es|>') },
    task_to_id: { transcribe: special('<|transcribe|>'), translate: special('<|translate|>') },
    no_timestamps_token_id: special('<|notimestamps|>'),
  }
  const features = {
    feature_extractor_type: 'WhisperFeatureExtractor',
    processor_class: 'WhisperProcessor',
    feature_size: 80,
    chunk_length: 30,
    hop_length: 160,
    n_fft: 400,
    n_samples: 480_000,
    nb_max_frames: frames,
    sampling_rate: 16_000,
  }
  // Words have to be found whole: there are no merges, and `ignore_merges` looks up each piece as
  // it stands. `Ġ` is the byte-level mark for the space before a word.
  const tokenizer = {
    version: '1.0',
    added_tokens: specialTokens.map((content) => ({
      id: idOf(content),
      content,
      special: true,
      single_word: false,
      lstrip: false,
      rstrip: false,
      normalized: false,
    })),
    normalizer: null,
    pre_tokenizer: { type: 'ByteLevel', add_prefix_space: false, trim_offsets: true, use_regex: true },
    post_processor: null,
    decoder: { type: 'ByteLevel', add_prefix_space: true, trim_offsets: true, use_regex: true },
    model: {
      type: 'BPE',
      unk_token: '<|endoftext|>',
      ignore_merges: true,
      vocab: Object.fromEntries(tokens.map((token, id) => [token, id])),
      merges: [],
    },
  }
  const json = (value: unknown) => JSON.stringify(value)
  // The same two graphs under each suffix, so the choice of a variant changes no answer.
  const graphs = ['', '_fp16', '_quantized', '_q4'].flatMap((suffix): [string, Uint8Array][] => [
    [`onnx/encoder_model${suffix}.onnx`, encoder],
    [`onnx/decoder_model_merged${suffix}.onnx`, decoder],
  ])
  return {
    'config.json': json(config),
    'generation_config.json': json(generation),
    'preprocessor_config.json': json(features),
    'tokenizer.json': json(tokenizer),
    'tokenizer_config.json': json({
      tokenizer_class: 'WhisperTokenizer',
      model_max_length: 448,
      eos_token: '<|endoftext|>',
    }),
    ...Object.fromEntries(graphs),
  }
}
