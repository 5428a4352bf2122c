import { ProviderArgumentError } from './errors.ts'

/**
 * Encodes a name as one segment of a path. `.` and `..` are refused, because encoding leaves them as they are, and they
 * would lead the request elsewhere.
 */
export function encodePathSegment(name: string | number): string {
  const text = String(name)
  if (text === '' || text === '.' || text === '..') {
    throw new ProviderArgumentError('request', `'${text}' cannot be used as a name in a request address`)
  }
  return encodeURIComponent(text)
}

/** A template tag that encodes every value as one segment: path`repos/${owner}/${name}`. */
export function path(literals: TemplateStringsArray, ...names: (string | number)[]): string {
  return String.raw({ raw: literals }, ...names.map(encodePathSegment))
}

type QueryValue = string | number | boolean | null | undefined

/** Appends a query. Absent values are left out, and a list repeats its key. */
export function withQuery(url: string, query: Record<string, QueryValue | readonly QueryValue[]>): string {
  const search = new URLSearchParams()
  for (const [key, values] of Object.entries(query)) {
    for (const value of [values].flat()) if (value !== undefined && value !== null) search.append(key, String(value))
  }
  return search.size === 0 ? url : `${url}${url.includes('?') ? '&' : '?'}${search}`
}
