/** The empty lines with which agents separate their thoughts. */
const separator = /(\n[ \t]*\n\s*)/
/** A section that is only a bold heading. */
const bareSection = /^\*\*[^*\n]+\*\*$/
/** A text that may become a bold heading while it is being written. */
const unfinishedHeading = /^\*(\*[^*\n]*\*?)?$/

/** The text of a thought without headings that nothing follows. */
export function thoughtDisplayText(text: string): string {
  const parts = text.split(separator)
  const sections = parts.filter((_, index) => index % 2 === 0)
  const separators = parts.filter((_, index) => index % 2 === 1)
  const trimmed = sections.map((section) => section.trim())
  const lastWritten = trimmed.findLastIndex((section) => section !== '')
  const isBare = (index: number) =>
    bareSection.test(trimmed[index]!) || (index === lastWritten && unfinishedHeading.test(trimmed[index]!))

  const isHeadingOfNothing = (index: number) => {
    if (!isBare(index)) return false
    const next = trimmed.findIndex((section, place) => place > index && section !== '')
    return next === -1 || isBare(next)
  }
  const kept = sections.flatMap((section, index) => (isHeadingOfNothing(index) ? [] : [{ section, index }]))
  const shown = kept.map(({ section, index }, place) => (place === 0 ? section : separators[index - 1] + section))
  return shown.join('').trim() === '' ? '' : shown.join('')
}

/**
 * Whether a thought has anything to show. It is asked with each new word, so it looks only at the beginning: what shows
 * something there still does when the text grows.
 */
export const showsThought = (text: string): boolean =>
  thoughtDisplayText(text.slice(0, 1000)) !== '' || thoughtDisplayText(text) !== ''
