/** Agents part their thoughts by empty lines. */
const separator = /(\n[ \t]*\n\s*)/
/** A heading in bold, without a word under it. */
const bareSection = /^\*\*[^*\n]+\*\*$/
/** What is still being written may be the beginning of one. */
const unfinishedHeading = /^\*(\*[^*\n]*\*?)?$/

/** A thought as it is shown: without headings that nothing follows. */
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

/** Asked with each new word, even of a closed thought. What has something to show at its beginning keeps it as it grows. */
export const showsThought = (text: string): boolean =>
  thoughtDisplayText(text.slice(0, 1000)) !== '' || thoughtDisplayText(text) !== ''
