import { recordOf, textOf } from '#common/json/read.ts'
import { baseName } from '#common/text/base-name.ts'

/** What a tool that publishes pages has done. */
export type ArtifactResult =
  | { kind: 'deleted'; url: string }
  | { kind: 'published'; url: string; title: string; [member: string]: unknown }
  | { kind: 'other' }

const artifactTools: readonly unknown[] = ['Artifact', 'ArtifactComments']

/** From the metadata of a tool call. Undefined for every other tool; without a result as long as there is none. */
export function readArtifactCall(meta: unknown): { toolName: string; result?: ArtifactResult } | undefined {
  const claude = recordOf(recordOf(meta)?.claudeCode)
  const toolName = textOf(claude?.toolName)
  if (!toolName || !artifactTools.includes(toolName)) return undefined
  const response = claude?.toolResponse
  return { toolName, ...(response !== undefined && { result: readResult(toolName, response) }) }
}

function readResult(toolName: string, response: unknown): ArtifactResult {
  const result = recordOf(response)
  const url = textOf(result?.url)
  if (!result || !url || toolName !== 'Artifact') return { kind: 'other' }
  if (result.deleted === true) return { kind: 'deleted', url }
  const path = textOf(result.path)
  return { ...result, kind: 'published', url, title: textOf(result.title) ?? (path ? baseName(path) : url) }
}
