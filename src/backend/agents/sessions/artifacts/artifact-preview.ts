import { randomBytes } from 'node:crypto'
import { basename } from 'node:path'
import { textOf } from '#common/json/read.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import {
  resolveArtifactEntry,
  resolveArtifactFile,
  type ArtifactFile,
  type ArtifactPolicy,
  type ArtifactScope,
} from './artifact-files.ts'
import { artifactToolCalls } from './artifact-tool-calls.ts'

export type OpenedArtifact = { status: 'refused' | 'missing' } | { status: 'ok'; capability: string; fileName: string }

/** Shows the pages that agents publish, from the files that they made them of. */
export interface ArtifactPreview {
  /** Opens a published page. Whoever has the capability in the answer may read the page and the files beside it. */
  open(sessionId: string, toolCallId: string): Promise<OpenedArtifact>
  /** Opens a file that the person chose. It may be a stranger's, so its scripts don't run. */
  openHtmlFile: (path: string) => Promise<OpenedArtifact>
  resolveRequest(capability: string, relativePath: string): Promise<(ArtifactFile & { policy: ArtifactPolicy }) | null>
}

const maxOpen = 100

export function createArtifactPreview(
  readTranscript: (sessionId: string) => Promise<SessionHistoryPage>,
): ArtifactPreview {
  /** What was opened, by its capability, the oldest first. */
  const opened = new Map<string, ArtifactScope & { policy: ArtifactPolicy }>()

  async function openEntry(path: unknown, policy: ArtifactPolicy): Promise<OpenedArtifact> {
    const entry = await resolveArtifactEntry(path)
    if (entry.status !== 'ok') return entry
    const { entryPath, assetDirectory } = entry
    const capability = randomBytes(32).toString('base64url')
    opened.set(capability, { entryPath, assetDirectory, policy })
    for (const oldest of opened.keys()) if (opened.size > maxOpen) opened.delete(oldest)
    return { status: 'ok', capability, fileName: basename(entryPath) }
  }

  return {
    async open(sessionId, toolCallId) {
      const calls = artifactToolCalls(await readTranscript(sessionId))
      const call = calls.find((each) => each.isArtifact && each.toolCallId === toolCallId)
      if (!call) return { status: 'missing' }
      const { input, result } = call
      // What agents publish hardly ever does without scripts.
      return openEntry(input.filePath ?? (result?.kind === 'published' && textOf(result.path)), 'scripted')
    },
    openHtmlFile: (path) => openEntry(path, 'static'),
    async resolveRequest(capability, relativePath) {
      const scope = opened.get(capability)
      const file = scope && (await resolveArtifactFile(scope, relativePath))
      return file ? { ...file, policy: scope.policy } : null
    },
  }
}
