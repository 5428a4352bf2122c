/*
 * Reads the body of a fetch response once, by its content type, and labels the result with a kind
 * instead of throwing for content it can't use. The caller then weighs that kind against the
 * status, so a refusal with a broken body can still be reported as a refusal. A connection that
 * breaks during the read does reject. For refusals, the host's explanation is searched for in the
 * parsed body.
 */
import { isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'

/** An answer whose body has been read: parsed JSON, text, bytes or null. Header names are in lower case. */
export interface ProviderResponse<Body = unknown> {
  body: Body
  headers: Record<string, string>
  status: number
  statusText: string
}

export type ResponseBodyKind = 'html' | 'markup' | 'data' | 'unreadable'

export type ResponseBody =
  | { kind: 'data'; body: unknown }
  | { kind: 'html' | 'markup'; body: string }
  | { kind: 'unreadable'; body: string | null; error: unknown }

const errorTextLimit = 1000

/**
 * The lone `$` matches an empty type, so an answer without a content type is read as text.
 */
const textTypes = /^(text\/|application\/vnd\.github\.(diff|patch)|$)/
const byteTypes = /^application\/(vnd\.github\.raw\+json|octet-stream)/

export async function readProviderResponseBody(response: Response, rawContentType: string): Promise<ResponseBody> {
  const contentType = rawContentType.trim().toLowerCase()
  // Has to precede the test for text types, whose `text/` would accept HTML as data.
  if (/^(text\/html|application\/xhtml\+xml)/.test(contentType)) return { kind: 'html', body: await response.text() }
  if (contentType.startsWith('application/json')) return parseJsonBody(await response.text())
  if (textTypes.test(contentType)) return { kind: 'data', body: await response.text() }
  if (byteTypes.test(contentType)) return { kind: 'data', body: new Uint8Array(await response.arrayBuffer()) }
  // Nobody will read this body, so it is cancelled to release the connection.
  await response.body?.cancel()
  return { kind: 'unreadable', body: null, error: new Error(`Unsupported content-type: ${rawContentType}`) }
}

export function parseJsonBody(text: string): ResponseBody {
  // The first visible character decides: `<` is markup despite its JSON type, and none at all, as
  // in an empty answer, gives null rather than a parse error.
  const first = /\S/.exec(text)?.[0]
  if (first === '<') return { kind: 'markup', body: text }
  if (first === undefined) return { kind: 'data', body: null }
  try {
    return { kind: 'data', body: JSON.parse(text) }
  } catch (error) {
    return { kind: 'unreadable', body: text, error }
  }
}

export function toProviderResponse<Body>(response: Response, body: Body): ProviderResponse<Body> {
  const { status, statusText } = response
  return { body, headers: Object.fromEntries(response.headers), status, statusText }
}

/** The body of a refusal, parsed if it is JSON, and its error text. Undefined when there is none to read. */
export async function readProviderErrorBody(
  response: Response,
): Promise<{ body: unknown; errors: [{ message: string }] } | undefined> {
  // A body can be read only once; a second read would reject.
  if (response.bodyUsed) return undefined
  const text = (await response.text().catch(() => '')).trim()
  if (!text) return undefined
  const body = parseJson(text) ?? text
  return { body, errors: [{ message: readProviderErrorMessage(body) ?? text.slice(0, errorTextLimit) }] }
}

/** The words in which a host explains a refusal, from a parsed body or a text. */
export function readProviderErrorMessage(body: unknown): string | undefined {
  // `||` also turns a blank explanation into undefined, so callers fall back to their own words.
  return (isRecord(body) ? findErrorText(body) : textOf(body))?.trim().slice(0, errorTextLimit) || undefined
}

/**
 * The first text found wins, from the plainest field to the most special: `{ message: 'No',
 * errors: [{ message: 'Bad' }] }` gives `No`.
 */
function findErrorText({ message, error, errors, errorMessages }: Record<string, unknown>): string | undefined {
  const first = Array.isArray(errors) ? recordOf(errors[0]) : undefined
  return (
    textOf(message) ??
    textOf(error) ??
    textOf(recordOf(error)?.message) ??
    textOf(first?.message) ??
    textOf(recordOf(first?.extensions)?.code) ??
    (Array.isArray(errorMessages) ? textOf(errorMessages[0]) : undefined)
  )
}
