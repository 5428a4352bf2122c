import type { QwenEngine, QwenVariant } from '#contract/voice-models/engines.ts'
import { parakeetCatalog } from '#contract/voice-models/parakeet.ts'
import { arePinned, type PinnedFile } from '#contract/voice-models/pinned-file.ts'
import { VoiceModelManifest } from '#contract/voice-models/qwen.ts'
import { qwenEngines, qwenVariants } from '#contract/voice-models/engines.ts'
import { areFilesCached, deleteModelFiles } from '#ui/voice/models/download-files.ts'

/** Engines whose files are pinned one by one. */
export type ModelEngine = QwenEngine | 'parakeet'
export const modelEngines: readonly ModelEngine[] = [...qwenEngines, 'parakeet']

/** One version of an engine's files, installed or to be downloaded. */
export interface ModelCopy {
  engine: ModelEngine
  revision: string
  /** Only Qwen has variants. */
  variant: QwenVariant | null
  files: readonly PinnedFile[]
}

/** All versions of an engine, the newest revision first. */
export function listCopies(engine: ModelEngine): ModelCopy[] {
  if (engine === 'parakeet') {
    return parakeetCatalog.revisions.map(({ id, files }) => ({
      engine,
      revision: id,
      variant: null,
      files: Object.values(files),
    }))
  }
  return VoiceModelManifest.models[engine].revisions.flatMap(({ id, shared, variants }) =>
    qwenVariants.map((variant) => ({
      engine,
      revision: id,
      variant,
      files: [...shared, ...Object.values(variants[variant])],
    })),
  )
}

export const isSameCopy = (one: ModelCopy, other: ModelCopy): boolean =>
  one.engine === other.engine && one.revision === other.revision && one.variant === other.variant

/** The copy that an install downloads. */
export const newestCopy = (engine: ModelEngine, variant: QwenVariant | null): ModelCopy =>
  listCopies(engine).find((copy) => copy.variant === variant || copy.variant === null)!

export const bytesOf = ({ files }: Pick<ModelCopy, 'files'>): number => files.reduce((sum, { bytes }) => sum + bytes, 0)

/** How much an update downloads. Revisions share files, so those that are cached already don't count. */
export async function bytesOfUpdate({ files }: ModelCopy): Promise<number> {
  const isCached = await Promise.all(files.map((file) => areFilesCached([file])))
  return bytesOf({ files: files.filter((_file, index) => !isCached[index]) })
}

/** Whether the engine can be installed: only files with a known checksum are ever downloaded. */
export const canDownload = (engine: ModelEngine): boolean => arePinned(newestCopy(engine, 'q4').files)

/** The installed copy. A copy counts as installed when the browser's cache has all of its files. */
export async function findInstalledCopy(engine: ModelEngine): Promise<ModelCopy | undefined> {
  for (const copy of listCopies(engine)) {
    if (arePinned(copy.files) && (await areFilesCached(copy.files))) return copy
  }
  return undefined
}

/** Deletes the files of these copies, except those that an installed copy shares with them. */
export async function deleteCopies(copies: readonly ModelCopy[]): Promise<void> {
  const isGoing = (copy: ModelCopy) => copies.some((each) => isSameCopy(each, copy))
  const others = modelEngines.flatMap(listCopies).filter((copy) => arePinned(copy.files) && !isGoing(copy))
  const installed = await Promise.all(
    others.map(async (copy) => ((await areFilesCached(copy.files)) ? copy.files : [])),
  )
  await deleteModelFiles(
    copies.flatMap(({ files }) => files).filter(({ sha256 }) => sha256 !== null),
    installed.flat(),
  )
}
