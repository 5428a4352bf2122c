/*
 * Writes a speech model whose answer hangs on one bit: whether any mel frame was loud. The encoder
 * puts that bit in the first place of each audio token, the first decoder run takes the largest
 * over the prompt, and later runs get it back through `past_keys`. Embeddings are one-hot, so
 * multiplying a token by a table of 17 × 17 scores picks the row of what follows it. Tables,
 * prompt, tokenizer and embeddings all rely on the same order of `tokens`.
 */
import type { Files } from '../folders.ts'
import { constantBytes, encodeGraph, type Constant, type Graph } from './graph.ts'

/** The first one carries whether somebody speaks, and so stands in no prompt. */
const tokens = [
  '<sound>',
  '<|endoftext|>',
  '<|im_start|>',
  '<|im_end|>',
  '<|audio_pad|>',
  '<asr_text>',
  'system',
  'user',
  'assistant',
  'language',
  'ĠEnglish',
  'ĠSpanish',
  'ĠNone',
  'Hello',
  'Ġout',
  'Ġthere',
  'Ġworld',
]
/**
 * Gives -1 for a token that is not in the list. In `buildTable` such a token throws when something
 * has to follow it, but at the end of a chain it is dropped silently.
 */
const idOf = (token: string) => tokens.indexOf(token)
const size = tokens.length
const bands = 128
const sure = 10

/** What follows each token, as one row for each. */
function buildTable(...chains: readonly string[][]): number[] {
  // Each pair in a chain sets one score to 10; the others stay 0. Within one table a token should
  // have one follower, as two would tie.
  const table = tokens.map(() => tokens.map(() => 0))
  for (const chain of chains) {
    chain.slice(1).forEach((next, index) => (table[idOf(chain[index]!)]![idOf(next)] = sure))
  }
  return table.flat()
}

/**
 * The files of a Qwen3-ASR that hears "Hello out there world" in English when anybody speaks. Told something about the
 * prompt, it repeats the words it was told.
 */
export function buildQwenModel(): Files {
  // Eight frames make one token, and `ceil_mode` keeps a short rest: 20 frames give 3 tokens. A
  // token is loud if any band in its frames exceeds 0.25; the product with `sound` then has 1 at
  // index 0 and 0 elsewhere.
  const encoder = encodeGraph({
    inputs: [{ name: 'mel', type: 'float32', dims: [1, bands, 'frames'] }],
    outputs: [{ name: 'audio_features', type: 'float32', dims: [1, 'tokens', size] }],
    nodes: [
      {
        op: 'MaxPool',
        inputs: ['mel'],
        outputs: ['pooled'],
        attributes: { kernel_shape: [8], strides: [8], ceil_mode: 1 },
      },
      { op: 'ReduceMax', inputs: ['pooled'], outputs: ['loudest'], attributes: { axes: [1], keepdims: 1 } },
      { op: 'Greater', inputs: ['loudest', 'loud'], outputs: ['isLoud'] },
      { op: 'Cast', inputs: ['isLoud'], outputs: ['speech'], attributes: { to: 1 } },
      { op: 'Transpose', inputs: ['speech'], outputs: ['column'], attributes: { perm: [0, 2, 1] } },
      { op: 'Mul', inputs: ['column', 'sound'], outputs: ['audio_features'] },
    ],
    constants: [
      { name: 'loud', type: 'float32', dims: [1], values: [0.25] },
      { name: 'sound', type: 'float32', dims: [1, 1, size], values: tokens.map((_, index) => (index === 0 ? 1 : 0)) },
    ],
  })

  const header = ['assistant', 'language', 'ĠEnglish', '<asr_text>']
  const words = ['Hello', 'Ġout', 'Ġthere', 'Ġworld', '<|im_end|>']
  const speech = buildTable([...header, ...words])
  // `language` and `<asr_text>` have other followers in silence, hence a second table: in a single
  // one, `ĠEnglish` and `ĠNone` would both score 10.
  const silence = buildTable(['assistant', 'language', 'ĠNone', '<asr_text>', '<|im_end|>'])
  const weightsFile = (suffix: string) => `decoder_weights.${suffix}.data`
  const tables: Constant[] = [
    { name: 'speech', type: 'float32', dims: [size, size], values: speech },
    { name: 'silence', type: 'float32', dims: [size, size], values: silence },
  ]
  // Both tables have the same type and shape, so the second begins at half of the file, the offset
  // that `buildDecoder` gives it.
  const weights = Buffer.concat(tables.map(constantBytes))

  // Index -1 picks the last position, however long the input. The prompt ends in `assistant`,
  // whose row gives `language`, and the row of that gives `ĠEnglish` or `ĠNone`. What was heard
  // leaves as `present_keys` and has to come in again as `past_keys`, or a step could not tell
  // which table to follow.
  const buildDecoder = (isFirst: boolean, suffix: string) => {
    const attention = (name: string) => ({ name, type: 'float32', dims: [1, 1, 1] }) as const
    const graph: Graph = {
      inputs: [
        { name: 'input_embeds', type: 'float32', dims: [1, 'length', size] },
        { name: 'position_ids', type: 'int64', dims: [1, 'length'] },
        ...(isFirst ? [] : [attention('past_keys'), attention('past_values')]),
      ],
      outputs: [
        { name: 'logits', type: 'float32', dims: [1, 1, size] },
        attention('present_keys'),
        attention('present_values'),
      ],
      nodes: [
        // The sound is only in the prompt: later steps remember it.
        ...(isFirst
          ? [
              { op: 'ReduceMax', inputs: ['input_embeds'], outputs: ['all'], attributes: { axes: [1], keepdims: 1 } },
              { op: 'Gather', inputs: ['all', 'first'], outputs: ['heard'], attributes: { axis: 2 } },
            ]
          : [{ op: 'Identity', inputs: ['past_keys'], outputs: ['heard'] }]),
        { op: 'Gather', inputs: ['input_embeds', 'last'], outputs: ['token'], attributes: { axis: 1 } },
        { op: 'MatMul', inputs: ['token', 'speech'], outputs: ['spoken'] },
        { op: 'MatMul', inputs: ['token', 'silence'], outputs: ['silent'] },
        { op: 'Greater', inputs: ['heard', 'half'], outputs: ['isHeard'] },
        { op: 'Where', inputs: ['isHeard', 'spoken', 'silent'], outputs: ['logits'] },
        { op: 'Identity', inputs: ['heard'], outputs: ['present_keys'] },
        { op: 'Identity', inputs: ['heard'], outputs: ['present_values'] },
      ],
      constants: [
        { name: 'first', type: 'int64', dims: [1], values: [0] },
        { name: 'last', type: 'int64', dims: [1], values: [-1] },
        { name: 'half', type: 'float32', dims: [1], values: [0.5] },
        ...tables.map((table, index) => ({
          ...table,
          external: { file: weightsFile(suffix), offset: (index * weights.length) / 2 },
        })),
      ],
    }
    return encodeGraph(graph)
  }

  const ids = (...names: string[]) => names.map(idOf)
  const specials = tokens.filter((token) => token.startsWith('<'))
  const json = (value: unknown) => JSON.stringify(value)
  // An embedding is a row of int8 times its scale: 100 × 0.01 = 1 on the diagonal, which makes the
  // rows one-hot. The 8000 to 1000 of `audio_tokens` is the same eight to one as the encoder's
  // pooling. There are no merges, so `ignore_merges` has the tokenizer look up whole words, with
  // `Ġ` for the space before them.
  const shared = {
    'prompt_config.json': json({
      prompt: {
        prefix_ids: ids('<|im_start|>', 'system', '<|im_end|>', '<|im_start|>', 'user'),
        suffix_ids: ids('<|im_end|>', '<|im_start|>', 'assistant'),
        audio_pad_id: idOf('<|audio_pad|>'),
        asr_text_id: idOf('<asr_text>'),
        eos_ids: ids('<|im_end|>', '<|endoftext|>'),
        max_new_tokens: 32,
        audio_tokens: { conv_window: 8000, tokens_per_window: 1000 },
      },
    }),
    // Each band hears one part of the spectrum.
    'mel_filters.json': json({
      n_mels: bands,
      filters: Array.from({ length: bands }, (_, band) =>
        Array.from({ length: 201 }, (__, bin) => (bin === band ? 1 : 0)),
      ),
    }),
    'tokenizer_config.json': json({ tokenizer_class: 'Qwen2Tokenizer', eos_token: '<|im_end|>' }),
    'config.json': '{}',
    'tokenizer.json': json({
      version: '1.0',
      added_tokens: specials.map((content) => ({ id: idOf(content), content, special: true, normalized: false })),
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
    }),
    'embed_tokens.int8.bin': new Uint8Array(
      tokens.flatMap((_, row) => tokens.map((__, column) => (row === column ? 100 : 0))),
    ),
    'embed_scales.f32.bin': new Uint8Array(Float32Array.from(tokens, () => 0.01).buffer),
    'README.md': 'A model for tests',
  }
  // Both variants hold the same graphs under different names. Their decoders differ in the weights
  // file that they name, so each has to be built with its own suffix.
  const variants = [
    ['encoder.onnx', 'int4'],
    ['encoder.fp16.onnx', 'q4f16'],
  ].flatMap(([name, suffix]): [string, Uint8Array][] => [
    [name!, encoder],
    [`decoder_init.${suffix}.onnx`, buildDecoder(true, suffix!)],
    [`decoder_step.${suffix}.onnx`, buildDecoder(false, suffix!)],
    [weightsFile(suffix!), weights],
  ])
  return { ...shared, ...Object.fromEntries(variants) }
}
