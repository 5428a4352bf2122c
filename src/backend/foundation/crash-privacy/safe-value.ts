import { isSensitiveFieldName, redactSecrets } from './redact-secrets.ts'

export type SafeValue =
  | null
  | undefined
  | string
  | number
  | boolean
  | bigint
  | SafeValue[]
  | { [field: string]: SafeValue }

/** A longer text is cut, so that one value can't fill a log. */
const maxTextLength = 65_536
/** A value is cut at this depth. No record worth reading is deeper, and the call stack reaches much further. */
const maxDepth = 100

/**
 * Turns any value into a plain one that may be written to a log or a report: credentials are blanked and errors become
 * records. Never throws, whatever the value does when it is read.
 */
export function toSafeReportValue(value: unknown): SafeValue {
  // Never emptied during the walk: a record that is met again is named, not repeated, which also bounds the result.
  const entered = new WeakSet<object>()

  function safe(current: unknown, depth: number): SafeValue {
    if (current === null || current === undefined) return current
    switch (typeof current) {
      case 'string':
        return safeText(current)
      case 'number':
      case 'boolean':
      case 'bigint':
        return current
      case 'object':
        if (entered.has(current)) return '[circular]'
        if (depth > maxDepth) return '[too deep]'
        entered.add(current)
        // Even asking what it is can fail, as it does for a revoked proxy.
        return attempt(() => safeObject(current, depth + 1), '[unreadable]')
      default:
        return `[${typeof current}]`
    }
  }

  function safeObject(current: object, depth: number): SafeValue {
    if (current instanceof Error) return safeError(current, depth)
    if (Array.isArray(current)) return Array.from(current, (item) => safe(item, depth))
    if (ArrayBuffer.isView(current)) return `[${current.byteLength} bytes]`
    const toJson = read(current, 'toJSON')
    if (typeof toJson === 'function') {
      const converted = attempt(() => ({ value: toJson.call(current) as unknown }), undefined)
      if (converted) return safe(converted.value, depth)
    }
    return safeFields(current, Object.keys(current), depth)
  }

  function safeError(error: Error, depth: number): SafeValue {
    const name = read(error, 'name')
    const message = read(error, 'message')
    const stack = read(error, 'stack')
    const own = attempt(() => Object.getOwnPropertyNames(error), [])
    const further = own.filter((field) => !['name', 'message', 'stack'].includes(field))
    const record: Record<string, SafeValue> = {
      name: typeof name === 'string' ? name : 'Error',
      message: typeof message === 'string' ? redactSecrets(message) : '',
      ...(typeof stack === 'string' && { stack: safeText(stack) }),
      ...safeFields(error, further, depth),
    }
    if ('cause' in record) return record
    const cause = attempt(() => error.cause, undefined)
    return cause === undefined ? record : { ...record, cause: safe(cause, depth) }
  }

  const safeFields = (record: object, names: string[], depth: number) =>
    Object.fromEntries(
      names.map((name) => [name, isSensitiveFieldName(name) ? '[redacted]' : safe(read(record, name), depth)]),
    )

  return safe(value, 0)
}

function safeText(text: string): string {
  // Blanked before it is cut: half a credential would no longer be recognised.
  const redacted = redactSecrets(text)
  if (redacted.length <= maxTextLength) return redacted
  return `${redacted.slice(0, maxTextLength)}… [${redacted.length - maxTextLength} more characters]`
}

const read = (record: object, name: string): unknown =>
  attempt(() => (record as Record<string, unknown>)[name], '[unreadable]')

function attempt<Result, Otherwise>(action: () => Result, otherwise: Otherwise): Result | Otherwise {
  try {
    return action()
  } catch {
    return otherwise
  }
}
