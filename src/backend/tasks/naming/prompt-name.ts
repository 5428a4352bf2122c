import { stripInjectedContext } from '#common/prompts/injected-context.ts'
import { withoutItemIds } from '#common/reviews/quote-header.ts'

/** The name of a task that nothing describes yet. */
export const placeholderTaskName = 'New task'

export const maxTitleLength = 60

/** Cuts a title to its greatest length, without splitting a character. */
export const cutTitle = (title: string): string =>
  title
    .slice(0, maxTitleLength)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd()

/** The first sentence in the prompt's first line of prose, cut after a whole word. Empty when there is none. */
export function nameFromPrompt(prompt: string): string {
  const line = withoutItemIds(stripInjectedContext(prompt))
    .replace(/```[^]*?(?:```|$)/g, '\n')
    .split('\n')
    .map((text) =>
      text
        .slice(0, 1000)
        .replace(/^[\s#>*-]+/, '')
        .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
        .replace(/\*\*|`/g, ''),
    )
    .find((text) => /[\p{L}\p{N}]/u.test(text))
  const plain = (line ?? '').replace(/\s+/g, ' ').trim()
  const sentence = (/^.{20,}?[.!?](?= \p{Lu})/u.exec(plain)?.[0] ?? plain).replace(/[.:,;]+$/, '')
  if (sentence.length <= maxTitleLength) return sentence
  const cut = cutTitle(sentence)
  const lastSpace = cut.lastIndexOf(' ')
  return `${(lastSpace > maxTitleLength / 2 ? cut.slice(0, lastSpace) : cut).replace(/[.:,;]+$/, '')}…`
}
