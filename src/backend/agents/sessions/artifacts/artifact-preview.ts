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
  /** Whoever has the capability may read the page and the files beside it. */
  open(sessionId: string, toolCallId: string): Promise<OpenedArtifact>
  resolveRequest(capability: string, relativePath: string): Promise<(ArtifactFile & { policy: ArtifactPolicy }) | null>
}

const maxOpen = 100

export function createArtifactPreview(
  readTranscript: (sessionId: string) => Promise<SessionHistoryPage>,
): ArtifactPreview {
  /** By capability, the oldest first. */
  const opened = new Map<string, ArtifactScope>()

  return {
    async open(sessionId, toolCallId) {
      const calls = artifactToolCalls(await readTranscript(sessionId))
      const call = calls.find((each) => each.isArtifact && each.toolCallId === toolCallId)
      if (!call) return { status: 'missing' }
      const { input, result } = call
      const entry = await resolveArtifactEntry(input.filePath ?? (result?.kind === 'published' && textOf(result.path)))
      if (entry.status !== 'ok') return entry
      const { entryPath, assetDirectory } = entry
      const capability = randomBytes(32).toString('base64url')
      opened.set(capability, { entryPath, assetDirectory })
      for (const oldest of opened.keys()) if (opened.size > maxOpen) opened.delete(oldest)
      return { status: 'ok', capability, fileName: basename(entryPath) }
    },
    async resolveRequest(capability, relativePath) {
      const scope = opened.get(capability)
      const file = scope && (await resolveArtifactFile(scope, relativePath))
      // What agents publish hardly ever does without scripts.
      return file ? { ...file, policy: 'scripted' } : null
    },
  }
}
