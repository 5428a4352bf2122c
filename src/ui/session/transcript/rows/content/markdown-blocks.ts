/**
 * A line before which a text can be split. Lists, tables and quotes continue over empty lines and indents, so lines
 * that may belong to them are left out.
 */
const startsAnew = /^[^\s>|<\-*+\d]/
/**
 * The opening of a fenced block of code or a formula, also in a list item. A block that ends on the same line, as
 * ```this``` does, doesn't count.
 */
const fence = /^ {0,3}(?:(?:[-*+]|\d+[.)]) {1,4})*(`{3,}(?!`|.*`)|~{3,}|\${2,}(?!\$|.*\$))/
/**
 * Markdown that affects the whole text, which then isn't split: definitions of links and notes, and HTML that can
 * contain empty lines.
 */
const reachesFurther = /^ {0,3}(?:\[[^\]\n]+\]:|<(?:!|\?|pre|script|style|textarea))/im
/**
 * Longer texts, such as a pasted log, aren't split. The parser limits its work on each text, but thousands of parts
 * would have thousands of limits.
 */
const longestParted = 200_000

/**
 * Splits a text between its blocks, so that each part can be parsed and rendered alone. Joined together, the parts are
 * the text.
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
