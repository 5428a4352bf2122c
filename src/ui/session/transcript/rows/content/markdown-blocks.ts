/** Only at such a line can nothing before it go on: lists, tables and quotes do over empty lines and indents. */
const startsAnew = /^[^\s>|<\-*+\d]/
/** Of code or a formula. What ends in its first line, as ```this``` does, is none. It may begin in an item of a list. */
const fence = /^ {0,3}(?:(?:[-*+]|\d+[.)]) {1,4})*(`{3,}(?!`|.*`)|~{3,}|\${2,}(?!\$|.*\$))/
/** Markdown that reaches over the whole text: definitions of links and notes, and HTML that holds empty lines. */
const reachesFurther = /^ {0,3}(?:\[[^\]\n]+\]:|<(?:!|\?|pre|script|style|textarea))/im
/** A longer text, such as a pasted log, is read as one: that ends after so much work, but thousands of parts would not. */
const longestParted = 200_000

/**
 * Parts a text where its blocks would be parted anyway, so that each can be read and drawn for itself. Joined, the parts
 * are the text.
 */
export function splitMarkdownBlocks(source: string): string[] {
  if (source.length > longestParted || reachesFurther.test(source)) return [source]
  const blocks: string[] = []
  let block = ''
  let openFence: string | null = null
  let isAfterEmptyLine = false
  for (const line of source.split(/(?<=\n)/)) {
    const mark = fence.exec(line)?.[1]
    if (openFence === null && isAfterEmptyLine && block !== '' && startsAnew.test(line)) {
      blocks.push(block)
      block = ''
    }
    if (openFence === null) openFence = mark ?? null
    else if (mark?.startsWith(openFence) && line.trim() === mark) openFence = null
    block += line
    isAfterEmptyLine = line.trim() === ''
  }
  return block === '' ? blocks : [...blocks, block]
}
