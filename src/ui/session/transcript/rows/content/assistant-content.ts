import type { ContentBlock } from '#common/session/acp.ts'

type TextBlock = Extract<ContentBlock, { type: 'text' }>

/** Longer texts aren't parsed as JSON, because that would take too long. */
const maxJsonCharacters = 65_536

export const isTextBlock = (block: ContentBlock): block is TextBlock =>
  block.type === 'text' && typeof block.text === 'string'

interface BlockSource {
  /** The content in Base64. */
  data?: string
  mimeType?: string | null
  uri?: string | null
}

/** The address of a block's content, as a `data:` URL if necessary; empty without any content. */
export function blockSource({ data, mimeType, uri }: BlockSource): string {
  return data ? `data:${mimeType ?? ''};base64,${data}` : (uri ?? '')
}

/** Puts a text that is a whole JSON document into a code fence. */
export function fenceJson(text: string): string {
  const json = text.trim()
  if (!isJsonDocument(json, text.length)) return text
  const longestRun = Math.max(0, ...(json.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(Math.max(3, longestRun + 1))
  return `${fence}json\n${json}\n${fence}`
}

function isJsonDocument(json: string, length: number): boolean {
  if (length > maxJsonCharacters || !/^(?:\{[^]*\}|\[[^]*\])$/.test(json)) return false
  try {
    JSON.parse(json)
    return true
  } catch {
    return false
  }
}

/** Joins neighbouring text blocks of a reply, because agents send their text in pieces. */
export function mergeAssistantContent(blocks: readonly ContentBlock[]): ContentBlock[] {
  const merged: ContentBlock[] = []
  for (const block of blocks) {
    const last = merged.at(-1)
    if (last && isTextBlock(last) && isTextBlock(block)) {
      merged[merged.length - 1] = { ...last, text: last.text + block.text }
    } else {
      merged.push(block)
    }
  }
  return merged.map((block) => (isTextBlock(block) ? { ...block, text: fenceJson(block.text) } : block))
}
