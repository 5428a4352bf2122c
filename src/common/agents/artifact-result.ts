import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import { baseName } from '#common/text/base-name.ts'

/** What a tool that publishes pages has done. */
export type ArtifactResult =
  | { kind: 'deleted'; url: string }
  | {
      kind: 'published'
      url: string
      title: string
      artifactId?: string
      icon?: string
      seq?: number
      updated?: boolean
      private?: boolean
      watching?: boolean
      path?: string
      createdFromType?: boolean
    }
  | { kind: 'other' }

const artifactTools: readonly unknown[] = ['Artifact', 'ArtifactComments']
const watchingWords: readonly unknown[] = [true, 'connected', 'arming', 'armed', 'active']

/** Reads the metadata of a tool call. Undefined for every other tool; `result` is absent until there is one. */
export function readArtifactCall(meta: unknown): { toolName: string; result?: ArtifactResult } | undefined {
  const claude = recordOf(recordOf(meta)?.claudeCode)
  const toolName = textOf(claude?.toolName)
  if (!toolName || !artifactTools.includes(toolName)) return undefined
  const result = parseArtifactToolResult(toolName, claude?.toolResponse)
  return { toolName, ...(result && { result }) }
}

/** The address of a published page, which becomes a link of the task that a person can open. */
const artifactAddressOf = (value: unknown) =>
  /^https?:\/\/\S+$/i.test(textOf(value) ?? '') ? textOf(value) : undefined

/** Null for another tool, and for a report of progress. */
export function parseArtifactToolResult(toolName: string, response: unknown): ArtifactResult | null {
  if (!artifactTools.includes(toolName) || !isRecord(response) || 'elapsedTimeSeconds' in response) return null
  if (toolName === 'ArtifactComments') return { kind: 'other' }
  const deletion = recordOf(response.artifact_delete)
  const deletedUrl = deletion?.deleted === true && artifactAddressOf(deletion.url)
  if (deletedUrl) return { kind: 'deleted', url: deletedUrl }

  const [url, path, isFromType] = [
    artifactAddressOf(response.url),
    textOf(response.path),
    response.created_from_type === true,
  ]
  if (!url || !(isFromType || path)) return { kind: 'other' }
  return {
    kind: 'published',
    url,
    artifactId: textOf(response.artifact_id),
    title: textOf(response.title) ?? (path ? baseName(path) : url),
    icon: textOf(response.icon),
    seq: typeof response.seq === 'number' ? response.seq : undefined,
    updated: response.updated === true,
    private: response.audience === 'owner' || isFromType,
    watching: watchingWords.includes(response.liveSubscription),
    path,
    createdFromType: isFromType || isRecord(response.type),
  }
}
