/**
 * Sequences to which a terminal answers, such as questions for its kind, cursor, modes, colours and keys, or that ring
 * the bell. Strings are matched as a whole, so that a bell that only ends one doesn't count.
 */
const actingSequences =
  /\x1b\[(?:\??[\d;]*n|[>=]?[\d;]*c|[\d;]*t|\??[\d;]*\$p|>\d*q|\?u)|\x1bP[$+]q[^\x1b]*\x1b\\|\x1b\](\d*)([^\x07\x1b]*)(?:\x07|\x1b\\)|\x07/g

/** Questions that the view in control answers. All others are answered by the back end. */
const viewsQuestions =
  /\x1b\[\??[56]n|\x1b\[\??\d+\$p|\x1bP[$+]q[^\x1b]*\x1b\\|\x1b\](?:4;\d+|10|12);\?(?:\x07|\x1b\\)/g

/**
 * Operating system commands that act: for the clipboard and notifications. Progress (`9;4`) isn't among them, because
 * it must be shown again.
 */
const actingCommands = new Set(['52', '99', '777'])
const colourCommands = /^(?:4|5|1\d)$/

/**
 * Removes sequences that act from output that is shown again. A view would otherwise answer old questions to whatever
 * program runs now, ring, notify and fill the clipboard.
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

/** All questions in a text that only a view answers, each once. */
export const questionsToView = (text: string): string => [...new Set(text.match(viewsQuestions))].join('')
