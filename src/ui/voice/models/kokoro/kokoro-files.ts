/*
 * Tells whether the Kokoro voice can run here, which of its files are cached and how large a
 * download is, and deletes the files. The catalog names the files, and download-files.ts does the
 * work on the cache.
 */
import { VoiceModelCatalog, type KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import type { PinnedFile } from '#contract/voice-models/pinned-file.ts'
import { findGpuAdapter } from '#ui/voice/workers/gpu-adapter.ts'
import type { KokoroPrecision } from '#ui/voice/workers/messages.ts'
import { areFilesCached, deleteModelFiles } from '../download-files.ts'

/**
 * Holds the promise and not its answer, so calls made during the probe share it. A null answer
 * stays too, until the page is loaded again.
 */
let probing: Promise<KokoroPrecision | null> | undefined

/** The precision in which the voice can run here, or null. Probed once for each page. */
export const probeKokoroPrecision = (): Promise<KokoroPrecision | null> =>
  (probing ??= findGpuAdapter().then((adapter) => (adapter ? 'fp32' : null)))

export const isKokoroModelCached = (precision: KokoroPrecision): Promise<boolean> =>
  areFilesCached([VoiceModelCatalog.models[precision], VoiceModelCatalog.tokenizer])

export const isKokoroVoiceCached = (voiceId: KokoroVoiceId): Promise<boolean> =>
  areFilesCached([VoiceModelCatalog.voices[voiceId]])

/** The download's size for these voices. */
export const kokoroBytes = (precision: KokoroPrecision, voiceIds: readonly KokoroVoiceId[]): number =>
  [VoiceModelCatalog.models[precision], ...voiceIds.map((id) => VoiceModelCatalog.voices[id])].reduce(
    (sum, { bytes }) => sum + bytes,
    VoiceModelCatalog.tokenizer.bytes,
  )

export function deleteKokoro(): Promise<void> {
  const { models, tokenizer, voices } = VoiceModelCatalog
  const files: PinnedFile[] = [tokenizer, ...Object.values(models), ...Object.values(voices)]
  // With no file named as still needed, the models of all precisions go, not just the one that
  // runs here.
  return deleteModelFiles(files, [])
}
