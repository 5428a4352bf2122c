/** The index finds runs of three characters and more, wherever they stand. */
const searchable = /.{3}/su

export interface TranscriptQuery {
  /** The words to look for. All of them have to be in a message. */
  terms: string[]
  /** The words that are too short to look for. */
  ignored: string[]
}

/** Words are looked for one by one, what stands in double quotes as it is. */
export function parseTranscriptQuery(text: string): TranscriptQuery {
  const parts = [...toSearchableText(text).matchAll(/"([^"]*)"|[^\s"]+/g)].map(([word, quoted]) => quoted ?? word)
  const distinct = [...new Set(parts.map((part) => part.trim()).filter((part) => part !== ''))]
  const [terms, ignored] = [distinct.filter(isLongEnough), distinct.filter((term) => !isLongEnough(term))]
  return { terms, ignored }
}

/** The whole text as one term, as a reader searches a conversation that they see; null when it is too short. */
export function parseInSessionQuery(text: string): string | null {
  const term = toSearchableText(text).trim()
  return isLongEnough(term) ? term : null
}

/** Messages and queries take the same form: without what a database or a snippet would stumble over. */
export function toSearchableText(text: string): string {
  return text.toWellFormed().replace(/[\0-\x02]/g, ' ')
}

/** Accents don't count: the index passes over them. */
function isLongEnough(term: string): boolean {
  return searchable.test(term.normalize('NFC').replace(/[\u0300-\u036F]/g, ''))
}
