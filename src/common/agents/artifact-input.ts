import { isRecord, textOf } from '#common/json/read.ts'

export const artifactActions = ['publish', 'delete', 'read', 'list', 'open', 'pin', 'unpin', 'quickstart'] as const
export type ArtifactAction = (typeof artifactActions)[number]

/** What an agent asks of the tool with which it publishes pages. */
export interface PublishAction {
  action: ArtifactAction | 'unknown'
  url?: string
  filePath?: string
  description?: string
  icon?: string
  title?: string
  /** Publishes a new artifact of this type. */
  typeUrl?: string
  /** Deletes this one asset of an artifact. */
  assetId?: string
  /** Publishes this many asset files. */
  assetCount?: number
}

const texts = {
  url: 'url',
  filePath: 'file_path',
  description: 'description',
  icon: 'icon',
  title: 'title',
  typeUrl: 'type_url',
} as const

export function parsePublishAction(input: unknown): PublishAction {
  if (!isRecord(input)) return { action: 'publish' }
  const result: PublishAction = {
    action: artifactActions.find((known) => known === (input.action ?? 'publish')) ?? 'unknown',
  }
  for (const [member, source] of Object.entries(texts)) {
    const text = textOf(input[source])
    if (text) result[member as keyof typeof texts] = text
  }
  const assetId = textOf(input.path)
  if (result.action === 'delete' && assetId) result.assetId = assetId
  if (input.asset === true) {
    result.action = 'publish'
    result.assetCount = [input.file_paths, input.asset_ids].find(Array.isArray)?.length ?? 1
  }
  return result
}
