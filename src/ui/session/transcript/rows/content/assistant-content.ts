import type { ContentBlock } from '#common/session/acp.ts'

type TextBlock = Extract<ContentBlock, { type: 'text' }>

/** Longer texts stay as they are: nobody would wait for them to be read twice. */
const maxJsonCharacters = 65_536

export const isTextBlock = (block: ContentBlock): block is TextBlock =>
  block.type === 'text' && typeof block.text === 'string'

interface BlockSource {
  /** Base64. */
  data?: string
  mimeType?: string | null
  uri?: string | null
}

/** The address that shows what a block holds; empty when it holds nothing. */
export function blockSource({ data, mimeType, uri }: BlockSource): string {
  return data ? `data:${mimeType ?? ''};base64,${data}` : (uri ?? '')
}

/** A text that is nothing but a JSON document is shown as code. */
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

/** The blocks of a reply as they are shown: agents send their words in pieces. */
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
