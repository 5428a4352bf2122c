import type { ToolCallContent, ToolCallLocation } from '@agentclientprotocol/sdk/unstable'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, listOf, recordOf, recordsOf, textOf } from '#common/json/read.ts'

export interface FileChange {
  content: ToolCallContent[]
  locations: ToolCallLocation[]
}

export const textItem = (text: string): ToolCallContent => ({ type: 'content', content: { type: 'text', text } })

/**
 * What a tool that writes files did, by the patch in its response. The file itself isn't read: it has moved on since.
 */
export function plainDiffOfResponse(response: unknown): FileChange {
  const { filePath, structuredPatch, type, content, originalFile } = recordOf(response) ?? {}
  const path = textOf(filePath)
  const change: FileChange = { content: [], locations: [] }
  if (!path) return change
  for (const hunk of recordsOf(structuredPatch)) {
    // A backslash begins the note of a missing final line break.
    const lines = listOf(hunk.lines)
      .filter(isText)
      .filter((line) => !line.startsWith('\\'))
    if (lines.length === 0) continue
    const without = (sign: string) => lines.flatMap((line) => (line[0] === sign ? [] : line.slice(1))).join('\n')
    change.content.push({ type: 'diff', path, oldText: without('+') || null, newText: without('-') })
    change.locations.push({ path, line: finiteNumberOf(hunk.newStart) })
  }
  if (change.content.length > 0 || type !== 'update' || !isText(content)) return change
  const whole: ToolCallContent = isText(originalFile)
    ? { type: 'diff', path, oldText: originalFile, newText: content }
    : textItem(`Updated \`${path}\` (previous content too large to diff)`)
  return { content: [whole], locations: [{ path }] }
}
