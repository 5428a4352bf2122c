import { isRecord, parseJson } from '#common/json/read.ts'
import { redactSecrets } from './redact-secrets.ts'

/** What differs between two occurrences of one failure, from the most to the least specific. */
const variableParts: readonly [pattern: RegExp, placeholder: string][] = [
  [/[a-z][a-z0-9+.-]{0,31}:\/\/[^\s"'<>]+/gi, '<url>'],
  [/[\w.+-]+@[\w.-]+/g, '<email>'],
  [/\b[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\b/gi, '<id>'],
  [/(["'`])(?:(?!\1)[^\n])+\1/g, '<text>'],
  [/(?:[a-z]:\\|~?\/|\.{1,2}\/)[^\s"':,;()]+/gi, '<path>'],
  [/\b(?=[0-9a-f]*\d)[0-9a-f]{7,}\b/gi, '<hash>'],
  [/\d+/g, '<n>'],
]

const maxMessageLength = 500

/** The message without what varies or is secret, so that one failure reads the same each time it happens. */
export function normalizeErrorMessage(message: string): string {
  const [firstLine = ''] = redactSecrets(message.trim()).split('\n', 1)
  return variableParts.reduce(
    (text, [pattern, placeholder]) => text.replace(pattern, placeholder),
    firstLine.slice(0, maxMessageLength),
  )
}

/** Tells one kind of failure from another. */
export function errorKey(error: unknown): string {
  if (typeof error === 'string') return normalizeErrorMessage(error)
  if (!(error instanceof Error)) return typeof error
  const code = isRecord(error) && typeof error.code === 'string' ? error.code : ''
  return [error.name, code, normalizeErrorMessage(error.message)].join(':')
}

/**
 * Groups the reports of one failure, however its message varies. Undefined leaves the grouping to the service: the event
 * says how it wants to be grouped, or has no exception to group by.
 */
export function crashEventFingerprint(event: unknown): string[] | undefined {
  if (!isRecord(event) || event.fingerprint) return undefined
  const values = isRecord(event.exception) ? event.exception.values : undefined
  const exception: unknown = Array.isArray(values) ? values[0] : undefined
  if (!isRecord(exception) || typeof exception.value !== 'string' || exception.value === '') return undefined
  const type = typeof exception.type === 'string' ? exception.type : ''
  if (type === 'ZodError') return ['invalid record', ...invalidFields(exception.value)]
  return ['message', type, normalizeErrorMessage(exception.value)]
}

/**
 * When the check of a record fails, the error's message is a list of findings as JSON, which also holds the refused
 * values. This keeps only the names of the fields.
 */
function invalidFields(message: string): string[] {
  const findings = parseJson(message)
  if (!Array.isArray(findings)) return []
  return findings.filter(isRecord).map(({ path, code }) => {
    const names = Array.isArray(path) ? path.map((step) => (typeof step === 'number' ? '<n>' : String(step))) : []
    return `${names.join('.')}: ${String(code)}`
  })
}
