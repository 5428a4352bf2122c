/**
 * Sequences that make a terminal answer: what it is, where its cursor stands, which modes, colours and keys it has.
 * Strings are matched whole, so that a bell that ends one isn't taken for one that rings.
 */
const actingSequences =
  /\x1b\[(?:\??[\d;]*n|[>=]?[\d;]*c|[\d;]*t|\??[\d;]*\$p|>\d*q|\?u)|\x1bP[$+]q[^\x1b]*\x1b\\|\x1b\](\d*)([^\x07\x1b]*)(?:\x07|\x1b\\)|\x07/g

/** What the view that controls a terminal answers; everything else the back end does. */
const viewsQuestions =
  /\x1b\[\??[56]n|\x1b\[\??\d+\$p|\x1bP[$+]q[^\x1b]*\x1b\\|\x1b\](?:4;\d+|10|12);\?(?:\x07|\x1b\\)/g

/** Clipboard and notifications. A progress is told as `9;4`, and has to be shown again. */
const actingCommands = new Set(['52', '99', '777'])
const colourCommands = /^(?:4|5|1\d)$/

/**
 * Output that is shown again must not act again: a view would answer old questions to whatever program runs now, ring,
 * notify and fill the clipboard.
 */
export function filterReplay(text: string): string {
  return text.replace(actingSequences, (sequence, command?: string, body = '') => {
    if (command === undefined) return ''
    const acts =
      actingCommands.has(command) ||
      (command === '9' && !body.startsWith(';4;')) ||
      (colourCommands.test(command) && body.includes('?'))
    return acts ? '' : sequence
  })
}

/** Each question that only a view answers, once. */
export const questionsToView = (text: string): string => [...new Set(text.match(viewsQuestions))].join('')
