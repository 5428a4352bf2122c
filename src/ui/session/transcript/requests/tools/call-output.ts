import { recordOf, textOf } from '#common/json/read.ts'
import { printTerminalText } from '#common/text/terminal-escapes.ts'
import type { ContentBlock } from '#common/session/acp.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'

/** The content of a tool call's answer, without diffs and terminals. */
export const outputBlocksOf = ({ content = [] }: Pick<ToolCallEntry, 'content'>): ContentBlock[] =>
  content.flatMap((entry) => (entry.type === 'content' ? [entry.content] : []))

/** The text of a tool call's answer. */
export function outputOf(call: ToolCallEntry): string {
  const { terminalOutput, rawOutput } = call
  if (terminalOutput) return printTerminalText(terminalOutput)
  const texts = outputBlocksOf(call).map((block) => (block.type === 'text' ? withoutFence(block.text) : ''))
  return printTerminalText(texts.filter(Boolean).join('\n\n') || textOfRawOutput(rawOutput))
}

function textOfRawOutput(output: unknown): string {
  if (typeof output === 'string') return output
  const record = recordOf(output)
  const text = [record?.output, record?.stdout, record?.text, record?.error, record?.message].find(textOf)
  if (text !== undefined) return text as string
  return output === undefined || output === null ? '' : (JSON.stringify(output, undefined, 2) ?? '')
}

/** Removes the code fence that agents put around the output of a tool. */
function withoutFence(text: string): string {
  return /^\s*(`{3,})[^\n`]*\n([^]*?)\n?\1\s*$/.exec(text)?.[2] ?? text
}

/** Cuts a long text to its first or last lines. */
export function cutLines(text: string, maxLines: number, keep: 'start' | 'end'): { shown: string; hidden: number } {
  const lines = text.split('\n')
  const hidden = Math.max(0, lines.length - maxLines)
  if (hidden === 0) return { shown: text, hidden }
  return { shown: (keep === 'end' ? lines.slice(hidden) : lines.slice(0, maxLines)).join('\n'), hidden }
}
