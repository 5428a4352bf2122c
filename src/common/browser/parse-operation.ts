/*
 * Turns an untyped value into a page operation, or into an error with a code and a sentence.
 * `parsePageOperation` picks a parser by `kind`, and each parser builds a new object from the
 * fields it has checked, so unknown fields don't get through. Failures are returned and not
 * thrown, and a nested failure is handed up unchanged. Addresses go through `parsePageUrl`,
 * whether they come from a navigation or, by way of `parseTypedUrl`, from a person. Nothing here
 * keeps state between calls.
 */
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import {
  browserLimits,
  historyActions,
  mouseButtons,
  type BrowserError,
  type PageAction,
  type PageOperation,
  type ViewportChange,
  type WaitCondition,
} from './operations.ts'

export type Parsed<Value> = { ok: true; value: Value } | { ok: false; error: BrowserError }

const accept = <Value>(value: Value): Parsed<Value> => ({ ok: true, value })
/**
 * `as const` keeps `ok` the literal false, so that a refusal fits `Parsed` of any value.
 */
const refuse = (message: string, code: BrowserError['code'] = 'invalid') =>
  ({ ok: false, error: { code, message } }) as const
/**
 * An empty string passes. Callers that need some text check for that themselves.
 */
const isTextWithin = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.length <= maxLength

/** A reference goes into a selector, so nothing else may pass. */
const isReference = (value: unknown): value is string =>
  typeof value === 'string' && /^(f\d{1,6})?e\d{1,9}$/.test(value)
const invalidReference = 'A ref looks like e12. Pass one that the latest browser_snapshot shows as [ref=…].'

/**
 * Any number of modifiers, each followed by a plus, then one character or a capitalised name of 2
 * to 24 letters and digits. `Control+A` and `ArrowDown` pass; `hello there` fails. With the `u`
 * flag, a character outside the basic plane counts as one.
 */
const keyName = /^((Control|Shift|Alt|Meta|ControlOrMeta)\+)*(.|[A-Z][A-Za-z\d]{1,23})$/u

/**
 * The address in normal form. Any other scheme is refused: a script or data address would run code that nobody approved,
 * and a file address would read this machine's disk.
 */
export function parsePageUrl(text: string): Parsed<string> {
  const address = text.trim()
  // Without the added scheme, `localhost:3000` would parse as an address whose scheme is
  // `localhost`. The last group wants a port, a path or the end after the name, so
  // `localhost.test` does not count as local.
  const isLocal = /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?([/?#]|$)/i.test(address)
  const url = URL.parse(isLocal ? `http://${address}` : address)
  // The check looks at the parsed address, not the text: the URL parser lowercases the scheme and
  // drops line breaks inside it, so `java\nscript:1` shows up here as `javascript:`.
  if (url && (url.protocol === 'http:' || url.protocol === 'https:' || url.href === 'about:blank'))
    return accept(url.href)
  return refuse('Only http, https and about:blank pages can be opened.', 'blocked-url')
}

/** People leave the scheme out. What they build seldom has https, and a site that has it takes them there. */
export function parseTypedUrl(typed: string): Parsed<string> {
  const isHost = /^[\w-]+(\.[\w-]+)*(\.[\w-]+|:\d+)([:/?#]|$)/.test(typed.trim())
  return parsePageUrl(isHost ? `http://${typed.trim()}` : typed)
}

export function normalizeTimeout(value: unknown): number {
  const { defaultTimeoutMs, maxTimeoutMs } = browserLimits
  // Zero, negative numbers, NaN and other types give the default. Rounding up keeps a fraction
  // such as 0.2 from becoming 0, and Infinity ends at the maximum.
  return typeof value === 'number' && value > 0 ? Math.min(Math.ceil(value), maxTimeoutMs) : defaultTimeoutMs
}

/** Operations cross a window on their way to the driver, which therefore checks each. */
export function parsePageOperation(value: unknown): Parsed<PageOperation> {
  if (!isRecord(value)) return refuse('The operation is missing.')
  const { kind } = value
  // Worked out for every kind, but only act, evaluate and wait-for carry it in their result.
  const timeoutMs = normalizeTimeout(value.timeoutMs)
  switch (kind) {
    case 'navigate':
      return parseNavigation(value)
    case 'snapshot':
      return accept({ kind, screenshot: value.screenshot === true })
    case 'act': {
      const action = parsePageAction(value.action)
      return action.ok ? accept({ kind, action: action.value, timeoutMs }) : action
    }
    case 'evaluate': {
      const { expression, origin } = value
      // The length counts before trimming, and the expression is passed on untrimmed. Trimming
      // only serves to refuse one that is all white space.
      const isExpression = isTextWithin(expression, browserLimits.expressionMaxChars) && expression.trim() !== ''
      return isExpression
        ? accept({ kind, expression, timeoutMs, ...(typeof origin === 'string' && { origin }) })
        : refuse('Evaluate needs a JavaScript expression.')
    }
    case 'wait-for': {
      const condition = parseWaitCondition(value.condition)
      return condition.ok ? accept({ kind, condition: condition.value, timeoutMs }) : condition
    }
    case 'viewport': {
      const change = parseViewportChange(value.change)
      return change.ok ? accept({ kind, change: change.value }) : change
    }
    default:
      return refuse('Unknown page operation.')
  }
}

function parseNavigation({ url = null, action: asked = null }: JsonRecord): Parsed<PageOperation> {
  if (url !== null && !isTextWithin(url, browserLimits.urlMaxChars)) return refuse('The URL is not a string.')
  const action = historyActions.find((known) => known === asked) ?? null
  if (asked !== null && !action) return refuse('A navigate action is back, forward or reload.')
  // The two sides are equal when both are null or both are given, and either case is refused.
  if ((url === null) === (action === null)) {
    return refuse('Navigate takes either a url or an action, not both or neither.')
  }
  // Wrapping null as accepted lets an action without a URL take the same path as a parsed address.
  const address = url === null ? accept(null) : parsePageUrl(url)
  return address.ok ? accept({ kind: 'navigate', url: address.value, action }) : address
}

function parsePageAction(value: unknown): Parsed<PageAction> {
  // Anything but a record becomes an empty one, whose missing type ends in the default refusal.
  const { type, ref, ...fields } = isRecord(value) ? value : ({} as JsonRecord)
  // Comes before the switch, so a malformed ref is refused even for actions where a ref is
  // optional.
  if (ref !== undefined && !isReference(ref)) return refuse(invalidReference)
  const on = ref === undefined ? {} : { ref }
  // Built ahead for click, hover and select, which return it only when no ref was given.
  const needsRef = refuse(`browser_act ${String(type)} needs ref, an element of the latest browser_snapshot.`)
  switch (type) {
    case 'click': {
      const button = mouseButtons.find((known) => known === fields.button)
      if (fields.button !== undefined && !button) return refuse(`A button is one of ${mouseButtons.join(', ')}.`)
      // A count that is not an integer, also one in a string, becomes 1. Counts of 1 or less are
      // then left out of the result, and larger ones are capped.
      const asked = Number.isInteger(fields.clickCount) ? Number(fields.clickCount) : 1
      const clickCount = Math.min(asked, browserLimits.browserClickCountMax)
      return ref ? accept({ type, ref, ...(button && { button }), ...(clickCount > 1 && { clickCount }) }) : needsRef
    }
    case 'type': {
      const { text, clear, submit } = fields
      if (!isTextWithin(text, browserLimits.textMaxChars)) {
        return refuse(`The text to type has at most ${browserLimits.textMaxChars} characters.`)
      }
      // Optional fields are spread in only when they apply, so an absent one has no key at all
      // instead of an undefined value.
      return accept({ type, text, ...on, ...(clear === true && { clear }), ...(submit === true && { submit }) })
    }
    case 'press':
      return isTextWithin(fields.key, 80) && keyName.test(fields.key)
        ? accept({ type, key: fields.key, ...on })
        : refuse('browser_act press needs key, such as Enter, ArrowDown, a or Control+A.')
    case 'hover':
      return ref ? accept({ type, ref }) : needsRef
    case 'select': {
      const values: unknown[] = Array.isArray(fields.values) ? fields.values : []
      if (values.length === 0 || !values.every((each) => isTextWithin(each, browserLimits.textMaxChars))) {
        return refuse('A select needs values, the option values or labels to pick.')
      }
      return ref ? accept({ type, ref, values }) : needsRef
    }
    case 'scroll': {
      const { deltaX = 0, deltaY = 0 } = fields
      // `Number.isFinite` does not convert, so the string "5" is refused. A missing delta counts
      // as 0.
      return Number.isFinite(deltaX) && Number.isFinite(deltaY)
        ? accept({ type, ...on, deltaX: Number(deltaX), deltaY: Number(deltaY) })
        : refuse('The deltas of a scroll are pixels.')
    }
    default:
      return refuse('An action is click, type, press, hover, select or scroll.')
  }
}

function parseWaitCondition(value: unknown): Parsed<WaitCondition> {
  if (!isRecord(value)) return refuse('A wait needs a condition.')
  // The limits are renamed to the names of the condition's fields, so that the loop below can use
  // each key both to read the input and to write the result.
  const { textMaxChars: text, selectorMaxChars: selector, urlMaxChars: url } = browserLimits
  const condition: WaitCondition = {}
  for (const [name, maxLength] of Object.entries({ text, selector, url })) {
    const given = value[name]
    if (given === undefined) continue
    if (!isTextWithin(given, maxLength) || given === '') {
      return refuse('Wait conditions text, selector and url are non-empty strings.')
    }
    condition[name as keyof WaitCondition] = given
  }
  // Kept out of the loop because a ref must match a pattern, not just a length.
  if (isReference(value.ref)) condition.ref = value.ref
  else if (value.ref !== undefined) return refuse(invalidReference)
  if (Object.keys(condition).length > 0) return accept(condition)
  return refuse('A wait needs at least one of text, ref, selector or url.')
}

function parseViewportChange(value: unknown): Parsed<ViewportChange> {
  if (!isRecord(value)) return refuse('A viewport operation needs a change.')
  const { type, viewport } = value
  if (type === 'read' || type === 'reset') return accept({ type })
  if (type !== 'set' || !isRecord(viewport)) return refuse('A viewport change is read, reset or set.')
  const { viewportMinPx, viewportMaxPx, viewportScaleMax } = browserLimits
  const { width, height, deviceScaleFactor, mobile } = viewport
  // Both bounds are included. `Number(side)` changes nothing at run time; `isInteger` just doesn't
  // narrow the type.
  const isSide = (side: unknown): side is number =>
    Number.isInteger(side) && Number(side) >= viewportMinPx && Number(side) <= viewportMaxPx
  if (!isSide(width) || !isSide(height)) {
    return refuse(`Viewport width and height are whole pixels from ${viewportMinPx} to ${viewportMaxPx}.`)
  }
  // Written as a negated range because NaN fails every comparison: `NaN < 0 || NaN > max` would
  // let it pass.
  if (!(typeof deviceScaleFactor === 'number' && deviceScaleFactor >= 0 && deviceScaleFactor <= viewportScaleMax)) {
    return refuse(`The device scale factor is 0 (the screen's own) or up to ${viewportScaleMax}.`)
  }
  if (typeof mobile !== 'boolean') return refuse('Viewport mobile is true or false.')
  return accept({ type, viewport: { width, height, deviceScaleFactor, mobile } })
}
