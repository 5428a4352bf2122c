import { pathToFileURL } from 'node:url'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ContentBlock } from '#common/session/acp.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'

const maxImageBytes = 5_242_880
const maxTextBytes = 32_768
/** How much the pictures of one prompt may take together. */
const imageBudgetBytes = 4 * maxImageBytes
const textBudgetBytes = 8 * maxTextBytes

/** The types of pictures that models take. */
const inlineImageTypes = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

/** What an agent says that its prompts may hold. Only an explicit no turns a kind off. */
export interface AgentPromptSupport {
  image?: boolean
  embeddedContext?: boolean
}

/**
 * What a prompt's attachments become on their way to an agent: small pictures and texts go whole, everything else as a
 * link to the file. With `fits`, pictures are turned into links, the largest first, until the prompt can be sent.
 */
export async function attachmentsToBlocks(
  attachments: readonly PromptAttachment[],
  onUnreadable: (attachment: PromptAttachment, err: unknown) => void,
  support: AgentPromptSupport = {},
  fits?: (blocks: ContentBlock[]) => boolean,
): Promise<{ blocks: ContentBlock[] }> {
  const blocks: ContentBlock[] = []
  const pictures: { index: number; size: number; link: ContentBlock }[] = []
  const budget = { image: imageBudgetBytes, text: textBudgetBytes }

  for (const attachment of attachments) {
    const { name, mimeType } = attachment
    const uri = `attachment:${encodeURIComponent(name.toWellFormed())}`
    const isPicture = support.image !== false && inlineImageTypes.has(mimeType.toLowerCase())
    try {
      await using file = await openOutsideFile(attachment.path)
      const { size } = await file.stat()
      const link = linkBlock(attachment, size)
      if (isPicture && size <= Math.min(maxImageBytes, budget.image)) {
        const data = await file.readFile('base64')
        budget.image -= size
        pictures.push({ index: blocks.length, size, link })
        blocks.push({ type: 'image', data, mimeType, uri })
        continue
      }
      const mayEmbed = support.embeddedContext !== false && size <= Math.min(maxTextBytes, budget.text)
      const text = mayEmbed ? decodeText(await file.readFile()) : null
      if (text === null) {
        blocks.push(link)
        continue
      }
      budget.text -= size
      blocks.push({ type: 'resource', resource: { text, mimeType, uri } })
    } catch (err) {
      onUnreadable(attachment, err)
    }
  }

  if (fits) {
    const largestFirst = pictures.toSorted((a, b) => b.size - a.size || b.index - a.index)
    for (const { index, link } of largestFirst) {
      if (fits(blocks)) break
      blocks[index] = link
    }
  }
  return { blocks }
}

function linkBlock({ name, mimeType, path }: PromptAttachment, size: number): ContentBlock {
  return { type: 'resource_link', name, mimeType, uri: pathToFileURL(path).href, size }
}

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/** The bytes as text; null when they are none. */
function decodeText(bytes: Uint8Array): string | null {
  if (bytes.includes(0)) return null
  try {
    return utf8.decode(bytes)
  } catch {
    return null
  }
}
