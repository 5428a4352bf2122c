/*
 * Builds a Qwen recognizer from cached files. The requested revision is looked up first; then come
 * the files that its variants share, the weights of the chosen variant and, last, the three
 * sessions. Opening a session also records it, so that a failure on the way can release those that
 * are open before the error is passed on.
 */
import type { QwenRevision } from '#contract/voice-models/engines.ts'
import { VoiceModelManifest } from '#contract/voice-models/qwen.ts'
import { readModelFile } from '#ui/voice/models/download-files.ts'
import type { QwenRequest } from '../messages.ts'
import { quiet, runtime } from '../runtime.ts'
import { readEmbeddings } from './embeddings.ts'
import { parseMelFilters } from './features.ts'
import { parsePromptConfig } from './prompt-config.ts'
import { createQwenRecognizer, type QwenRecognizer } from './recognizer.ts'

type Load = Extract<QwenRequest, { type: 'load' }>

/** Loads the model from the cache; nothing is downloaded. */
export async function loadRecognizer({ model, variant, backend, options }: Load): Promise<QwenRecognizer> {
  const revision = VoiceModelManifest.models[model].revisions.find(({ id }) => id === options.revision)
  if (!revision) throw new Error(`Qwen has no revision ${options.revision}`)
  // Imported here and not at the top, so the library is fetched only when a model is loaded.
  const { PreTrainedTokenizer } = await import('@huggingface/transformers')
  const readShared = (path: string) => readModelFile(findShared(revision, path))
  const readText = async (path: string) => new TextDecoder().decode(await readShared(path))
  const config = parsePromptConfig(await readText('prompt_config.json'))
  const mel = parseMelFilters(await readText('mel_filters.json'))
  const tokenizer = new PreTrainedTokenizer(
    JSON.parse(await readText('tokenizer.json')) as object,
    JSON.parse(await readText('tokenizer_config.json')) as object,
  )
  const [values, scales] = [await readShared('embed_tokens.int8.bin'), await readShared('embed_scales.f32.bin')]

  const files = revision.variants[variant]
  const { InferenceSession } = runtime
  const settings = { ...quiet, executionProviders: [backend] }
  // Read once and handed to both decoder sessions. The path has to be the name under which the
  // decoder graphs refer to their external weights.
  const weights = { path: files.weights.path, data: await readModelFile(files.weights) }
  const decoderSettings = {
    ...settings,
    externalData: [weights],
    // What the model has read stays on the graphics processor from one token to the next.
    preferredOutputLocation: { present_keys: 'gpu-buffer', present_values: 'gpu-buffer' },
  } as const
  // Until the recognizer exists, this list is the only hold on the sessions: if the third fails to
  // open, the first two are found here.
  const opened: { release(): Promise<void> }[] = []
  const open = async (file: typeof files.encoder, sessionSettings: typeof settings | typeof decoderSettings) => {
    const session = await InferenceSession.create(await readModelFile(file), sessionSettings)
    // Reached only when the session was created, so the list never holds a failed one.
    opened.push(session)
    return session
  }
  try {
    // The properties are evaluated from top to bottom: damaged embeddings are noticed before any
    // session is opened, and the sessions open one after the other.
    return createQwenRecognizer({
      config,
      mel,
      tokenizer,
      embeddings: readEmbeddings(values.buffer, scales.buffer),
      encoder: await open(files.encoder, settings),
      decoderInit: await open(files.decoderInit, decoderSettings),
      decoderStep: await open(files.decoderStep, decoderSettings),
    })
  } catch (err) {
    await Promise.all(opened.map((session) => session.release()))
    throw err
  }
}

function findShared({ shared }: QwenRevision, path: string) {
  const file = shared.find((each) => each.path === path)
  // Fails with the name of the file, before anything is read.
  if (!file) throw new Error(`${path}: not pinned`)
  return file
}
