import { membersOf } from './members.ts'

/** What a message holds besides its text. */
export interface ContentBlockSummary {
  kind: 'image' | 'audio' | 'link' | 'resource' | 'file'
  name: string | null
  mimeType: string | null
  bytes: number | null
}

const text = (value: unknown) => (typeof value === 'string' ? value : null)
const decodedSize = (base64: unknown) => (typeof base64 === 'string' ? Buffer.byteLength(base64, 'base64') : null)

/** Describes a block of a message that is no text. Undefined for a text. */
export function describeContentBlock(content: unknown): ContentBlockSummary | undefined {
  const block = membersOf(content)
  const mimeType = text(block.mimeType)
  switch (block.type) {
    case 'text':
      return undefined
    case 'image':
    case 'audio':
      return { kind: block.type, name: null, mimeType, bytes: decodedSize(block.data) }
    case 'resource_link': {
      const bytes = typeof block.size === 'number' ? block.size : null
      return { kind: 'link', name: text(block.name) ?? text(block.uri), mimeType, bytes }
    }
    case 'resource': {
      const resource = membersOf(block.resource)
      return {
        kind: 'resource',
        name: text(resource.uri),
        mimeType: text(resource.mimeType) ?? mimeType,
        bytes: decodedSize(resource.blob) ?? text(resource.text)?.length ?? null,
      }
    }
    default:
      return { kind: 'file', name: null, mimeType, bytes: null }
  }
}

/** A text block as it stands, and any other block as a few words in brackets. */
export function contentBlockText(content: unknown): string {
  const summary = describeContentBlock(content)
  if (!summary) return text(membersOf(content).text) ?? ''
  const { kind, name, mimeType, bytes } = summary
  return `[${[kind, name, mimeType, bytes !== null && `${bytes} bytes`].filter(Boolean).join(', ')}]`
}
