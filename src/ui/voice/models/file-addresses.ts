import type { ModelSources } from '#common/voice/model-sources.ts'
import type { PinnedFile } from '#contract/voice-models/pinned-file.ts'
import type { ModelDownload } from './download-files.ts'

interface Published {
  /** The repository on the public hub; missing for files that only our file host has. */
  repo?: string
  /** The path of the files on our file host. */
  prefix: string
  revision: string
}

/** Where each file of a revision lies: on our file host if there is one, and else on the public hub. */
export function locateFiles(
  { repo, prefix, revision }: Published,
  files: readonly PinnedFile[],
  { hub, fileHost }: ModelSources,
): ModelDownload[] {
  if (!fileHost && !repo) throw new Error('This speech model is offered by no host')
  const folder = fileHost ? `${fileHost}/${prefix}/${revision}` : `${hub}/${repo}/resolve/${revision}`
  return files.map((file) => ({ file, address: `${folder}/${file.path}` }))
}
