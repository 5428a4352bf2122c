import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import { isExpectedFailure, isExpectedRejection } from './expected-errors.ts'
import { crashEventFingerprint } from './fingerprint.ts'
import { isSensitiveFieldName, redactSecrets } from './redact-secrets.ts'
import { toSafeReportValue } from './safe-value.ts'

/**
 * What becomes of an event before it is sent: null when it says nothing about a fault, otherwise the same event, grouped
 * and without anything personal.
 */
export function filterCrashEvent<Event>(event: Event, error: unknown): Event | null {
  if (isCancellation(error) || isExpectedFailure(error)) return null
  if (wasUnhandledRejection(event) && isExpectedRejection(error)) return null
  const fingerprint = crashEventFingerprint(event)
  if (fingerprint) Object.assign(event as JsonRecord, { fingerprint })
  return scrubCrashEvent(event)
}

const wasUnhandledRejection = (event: unknown) =>
  exceptionsOf(event).some(
    ({ mechanism }) => isRecord(mechanism) && mechanism.type === 'auto.node.onunhandledrejection',
  )

/** Takes everything personal out of an event, in place. */
export function scrubCrashEvent<Event>(event: Event): Event {
  if (!isRecord(event)) return event
  rewrite(event, 'server_name', () => '<redacted>')
  rewrite(event, 'message', scrubText)
  rewrite(event.logentry, 'message', scrubText)
  rewrite(event, 'transaction', scrubName)
  for (const exception of exceptionsOf(event)) {
    rewrite(exception, 'value', scrubText)
    rewrite(exception, 'module', scrubName)
    rewrite(exception, 'stacktrace', scrubStack)
  }
  for (const thread of listOf(event.threads)) rewrite(thread, 'stacktrace', scrubStack)
  rewrite(event, 'breadcrumbs', (breadcrumbs) =>
    Array.isArray(breadcrumbs) ? breadcrumbs.map(scrubBreadcrumb) : undefined,
  )
  for (const tag of Object.keys(isRecord(event.tags) ? event.tags : {})) rewrite(event.tags, tag, scrubText)
  rewrite(event, 'extra', scrubRecord)
  rewrite(event, 'contexts', scrubRecord)
  rewrite(event.request, 'headers', scrubRecord)
  rewrite(event.request, 'url', scrubAddress)
  rewrite(event.request, 'cookies', () => ({}))
  rewrite(event.request, 'data', () => '[redacted]')
  rewrite(event, 'user', (user) => (isRecord(user) && user.id ? { id: user.id } : undefined))
  return event
}

/** Attributes that hold what people and agents wrote: they are not sent at all. */
const privateAttribute =
  /(?:^|[._])(?:body|cookie|documents?|inputs?|messages?|outputs?|prompts?|query|variables)(?:$|[._])|^user\./i
/** Attributes that hold an address or a path. They are sent without sign-in, query and fragment. */
const addressAttributes = new Set(['http.url', 'http.target', 'url', 'url.full', 'url.path', 'code.filepath'])

/** Takes everything personal out of a trace span, in place. */
export function scrubCrashSpan<Span>(span: Span): Span {
  if (!isRecord(span)) return span
  rewrite(span, 'name', scrubText)
  const { attributes } = span
  if (!isRecord(attributes)) return span
  for (const [name, attribute] of Object.entries(attributes)) {
    if (privateAttribute.test(name) || isSensitiveFieldName(name)) {
      delete attributes[name]
      continue
    }
    const scrub = addressAttributes.has(name) ? scrubAddress : scrubValue
    if (isRecord(attribute) && 'value' in attribute) rewrite(attribute, 'value', scrub)
    else rewrite(attributes, name, scrub)
  }
  return span
}

/** Console lines repeat the log, which stays on the machine; requests keep only where they went and how they ended. */
export function filterBreadcrumb<Breadcrumb>(breadcrumb: Breadcrumb): Breadcrumb | null {
  return isRecord(breadcrumb) && breadcrumb.category === 'console' ? null : scrubBreadcrumb(breadcrumb)
}

function scrubBreadcrumb<Breadcrumb>(breadcrumb: Breadcrumb): Breadcrumb {
  if (!isRecord(breadcrumb)) return breadcrumb
  rewrite(breadcrumb, 'message', scrubText)
  rewrite(breadcrumb.data, 'url', scrubAddress)
  rewrite(breadcrumb, 'data', scrubRecord)
  return breadcrumb
}

/** The folder that names the user, on each system. */
const homeFolder = /(?:\/(?:Users|home)\/|[a-z]:[\\/]Users[\\/])[^\\/\s"':]+/gi
const mailAddress = /[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g

const scrubName = (value: unknown) => (typeof value === 'string' ? value.replace(homeFolder, '~') : value)

const scrubText = (value: unknown) =>
  typeof value === 'string' ? redactSecrets(value).replace(mailAddress, '[email]').replace(homeFolder, '~') : value

/** An address without its sign-in, query and fragment. */
const scrubAddress = (value: unknown) =>
  typeof value === 'string' ? scrubText(value.replace(/[?#].*$/s, '')) : undefined

/** Keeps where in the code the fault is, and drops the values of variables and the source lines around it. */
function scrubStack(stack: unknown) {
  if (!isRecord(stack)) return undefined
  for (const frame of Array.isArray(stack.frames) ? stack.frames.filter(isRecord) : []) {
    for (const name of ['filename', 'abs_path', 'module']) rewrite(frame, name, scrubName)
    delete frame.vars
  }
  return stack
}

const scrubRecord = (record: unknown) => scrubValue(toSafeReportValue(record))

function scrubValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(scrubValue)
  if (!isRecord(value)) return scrubText(value)
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, scrubValue(member)]))
}

/** Replaces a member that is set; a scrubber that answers undefined removes it. */
function rewrite(record: unknown, name: string, scrub: (value: unknown) => unknown): void {
  if (!isRecord(record) || record[name] === undefined || record[name] === null) return
  const scrubbed = scrub(record[name])
  if (scrubbed === undefined) delete record[name]
  else record[name] = scrubbed
}

const exceptionsOf = (event: unknown) => (isRecord(event) ? listOf(event.exception) : [])

const listOf = (container: unknown): JsonRecord[] =>
  isRecord(container) && Array.isArray(container.values) ? container.values.filter(isRecord) : []
