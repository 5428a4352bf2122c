import { isRecord } from '#common/json/read.ts'
import type { BodyCodec, QueryCodec } from './method.ts'

// Forms in which positional arguments travel over HTTP. What a peer sends may have any shape, so no decoder
// fails: what is missing or misplaced reads as absent, and the handler says what it needed.

/** A body whose type keeps the names of its members, from which the arguments of a call are typed. */
interface NamedBody<Names extends readonly string[]> extends BodyCodec {
  bodyFields: Names
}
interface NamedQuery<Names extends readonly string[]> extends QueryCodec {
  queryFields: Names
}

/** A body with one member per argument. An absent argument leaves its member out. */
export function namedBody<const Names extends readonly string[]>(names: Names): NamedBody<Names> {
  return {
    bodyFields: names,
    toBody: (args) => Object.fromEntries(names.map((name, index) => [name, args[index]])),
    fromBody: (body) => names.map((name) => (isRecord(body) ? body[name] : undefined)),
  }
}

/**
 * A body for one optional argument. Without it the request has no body and the handler gets no argument, so that its
 * own default applies.
 */
export function optionalNamedBody<const Names extends readonly [string]>(names: Names): NamedBody<Names> {
  const [name] = names
  return {
    bodyFields: names,
    toBody: ([value]) => (value === undefined ? undefined : { [name]: value }),
    fromBody: (body) => (isRecord(body) && body[name] !== undefined ? [body[name]] : []),
  }
}

/** A body that is the first argument itself, in practice a record. */
export const firstArgumentBody: BodyCodec = {
  toBody: ([input]) => input,
  fromBody: (body) => [body],
}

/**
 * A body for any list of arguments, exactly as they were passed. Each argument sits in a list of its own, because JSON
 * would turn an absent one into null.
 */
export const listBody: BodyCodec = {
  toBody: (args) => (args.length > 0 ? args.map((arg) => (arg === undefined ? [] : [arg])) : undefined),
  fromBody: (body) => (Array.isArray(body) ? body.map((slot: unknown) => (Array.isArray(slot) ? slot[0] : slot)) : []),
}

/**
 * One parameter per argument, for texts and numbers. Over HTTP the handler gets each as text, and a missing one as
 * null.
 */
export function positionalQuery<const Names extends readonly string[]>(names: Names): NamedQuery<Names> {
  return {
    queryFields: names,
    toQuery: (args) => toParameters(names.map((name, index) => [name, args[index]])),
    fromQuery: (query) => names.map((name) => query.get(name)),
  }
}

/** One parameter per listed member of the only argument, which is a record. */
export function recordQuery(names: readonly string[]): QueryCodec {
  return {
    toQuery: ([input]) => toParameters(names.map((name) => [name, isRecord(input) ? input[name] : undefined])),
    fromQuery: (query) => [
      Object.fromEntries(names.filter((name) => query.has(name)).map((name) => [name, query.get(name)])),
    ],
  }
}

/** The parameter of methods whose only argument is an optional record with `forceRefresh`. */
export const forceRefreshQuery: QueryCodec = {
  toQuery: ([options]) =>
    toParameters([['forceRefresh', isRecord(options) && options.forceRefresh === true ? 1 : null]]),
  fromQuery: (query) => (query.get('forceRefresh') === '1' ? [{ forceRefresh: true }] : []),
}

/** The members of a record that are texts or numbers, as parameters of the same names. */
export function pickParameters(
  source: unknown,
  types: Readonly<Record<string, 'string' | 'number'>>,
): Record<string, string> {
  if (!isRecord(source)) return {}
  return toParameters(
    Object.entries(types).map(([name, type]) => [name, typeof source[name] === type ? source[name] : null]),
  )
}

/** Reads a number parameter. Undefined when it is missing, NaN when it is empty or no number. */
export function numberParameter(query: URLSearchParams, name: string): number | undefined {
  const text = query.get(name)
  if (text === null) return undefined
  return text.trim() === '' ? NaN : Number(text)
}

function toParameters(entries: [name: string, value: unknown][]): Record<string, string> {
  return Object.fromEntries(entries.filter(([, value]) => value != null).map(([name, value]) => [name, String(value)]))
}
