import { fileURLToPath } from 'node:url'
import type { ContentBlock } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { ownWordsOf } from '#backend/agents/sessions/context/context-items.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'

/** A file that went with a prompt, as far as the agent's echo of the prompt tells of it. */
export interface RebuiltAttachment {
  name: string
  mimeType: string
  /** The path of a file on this machine. */
  path?: string
  /** The bytes as Base64, where the prompt held them. */
  data?: string
}

export interface RebuiltPrompt {
  text: string
  attachments: readonly RebuiltAttachment[]
}

/** What the user wrote, read back from how the agent tells it. */
export function promptFromUpdates(entries: readonly { update: SessionUpdate }[]): RebuiltPrompt {
  const blocks = entries.flatMap(({ update }) => userContentOf(update) ?? [])
  const text = blocks.map((block) => (block.type === 'text' ? block.text : '')).join('')
  return { text: ownWordsOf(text), attachments: blocks.flatMap((block) => attachmentOf(block) ?? []) }
}

export const userContentOf = (entry: SessionUpdate): ContentBlock | undefined =>
  entry.type === 'session_update' && entry.update.sessionUpdate === 'user_message_chunk'
    ? entry.update.content
    : undefined

const unknownType = 'application/octet-stream'

function attachmentOf(block: ContentBlock): RebuiltAttachment | undefined {
  switch (block.type) {
    case 'image':
      return { name: block.uri ?? 'image', mimeType: block.mimeType, data: block.data }
    case 'resource_link': {
      const { name, mimeType, uri } = block
      const path = localPathOf(uri)
      return { name, mimeType: mimeType ?? (path ? mimeTypeOf(path) : unknownType), ...(path && { path }) }
    }
    case 'resource': {
      const { resource } = block
      const { uri: name, mimeType } = resource
      return 'blob' in resource
        ? { name, mimeType: mimeType ?? unknownType, data: resource.blob }
        : { name, mimeType: mimeType ?? 'text/plain', data: Buffer.from(resource.text).toString('base64') }
    }
    default:
      return undefined
  }
}

function localPathOf(uri: string): string | undefined {
  if (!uri.startsWith('file:')) return undefined
  try {
    return fileURLToPath(uri)
  } catch {
    // The file lies on another machine.
    return undefined
  }
}
