import { promptPresets } from '#contract/prompts/presets.ts'
import { titleWithoutItemIds } from '../reviews/quote-header.ts'

const maxTitleLength = 50

/** Up to the end of a sentence or of a thought. One word alone ("Hi!", the "1." of a list) says nothing yet. */
const firstThought = /^\S+\s+\S.*?(?=[.!?]\s|;|\s[–—-]\s)/
const trailingPunctuation = /[\s.,;:!?…([{<–—-]+$/
/** Words that lead on to something; a title must not end in one. */
const smallWords = new Set(
  'a an and as at but by for from if into nor of or so than the to via when which with'.split(' '),
)

/** Names a session by its first prompt. Empty when the prompt says nothing. */
export function sessionTitleFromPrompt(prompt: string): string {
  // Its words are the same for every task.
  const action = promptPresets.find(({ content }) => prompt.trimStart().startsWith(content))
  if (action) return action.title
  const line = (prompt.split(/\r\n?|\n/).find((candidate) => candidate.trim() !== '') ?? '').trim()
  const thought = titleWithoutItemIds(firstThought.exec(line)?.[0] ?? line)
    .replace(/\s+/g, ' ')
    .trim()
  const title = dropLooseEnd(shorten(thought))
  // An address stays as it is.
  return title.replace(/^[a-z](?!\w*:\/\/)/, (letter) => letter.toUpperCase())
}

function shorten(text: string): string {
  if (text.length <= maxTitleLength) return text
  const start = text.slice(0, maxTitleLength)
  const lastBlank = start.lastIndexOf(' ')
  // Without a blank the cut may fall inside a character of two units.
  return lastBlank === -1 ? start.replace(/[\uD800-\uDBFF]$/, '') : start.slice(0, lastBlank)
}

function dropLooseEnd(title: string): string {
  const bare = title.replace(trailingPunctuation, '')
  if (bare !== '' && bare !== title) return dropLooseEnd(bare)
  const lastBlank = title.lastIndexOf(' ')
  const isLoose = lastBlank !== -1 && smallWords.has(title.slice(lastBlank + 1).toLowerCase())
  return isLoose ? dropLooseEnd(title.slice(0, lastBlank)) : title
}
