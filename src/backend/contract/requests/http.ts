import type { RequestMethod } from './calls.ts'
import { isOffered, requestMethods } from './calls.ts'
import type { RequestMethodSpec } from './method.ts'

export interface RequestCall {
  method: RequestVerb
  /** The path with its query. */
  path: string
  /** JSON text; absent when the request has no body. */
  body?: string
}

export type RequestVerb = 'GET' | 'POST' | 'DELETE'

/** Turns a call into the request that the server decodes with `findHttpMethod` and `decodeRequestArguments`. */
export function buildRequestCall(entry: RequestMethodSpec, args: readonly unknown[]): RequestCall {
  const query = new URLSearchParams(entry.toQuery?.(args)).toString()
  const body = JSON.stringify(entry.toBody?.(args)) as string | undefined
  return {
    method: verbOf(entry),
    path: query ? `${entry.path}?${query}` : entry.path,
    ...(body === undefined ? {} : { body }),
  }
}

export function requestHeaders(call: RequestCall, token?: string): Record<string, string> {
  return {
    ...(call.body === undefined ? {} : { 'Content-Type': 'application/json' }),
    ...(token ? { Authorization: `Bearer ${token}` } : {}),
  }
}

const httpMethods = new Map(
  requestMethods
    .filter(({ entry }) => isOffered(entry, 'http'))
    .map((method) => [`${verbOf(method.entry)} ${method.entry.path}`, method]),
)

/** The method that a request means, by its verb and its path without query. */
export function findHttpMethod(verb: string, path: string): RequestMethod | undefined {
  return httpMethods.get(`${verb} ${path}`)
}

/** Thrown when the body is no valid JSON. This is the client's fault, so it is answered with status 400. */
export class InvalidRequestJsonError extends Error {
  override name = 'InvalidRequestJsonError'
}

/** Reads the arguments for the handler. Only their order is certain: the handler checks the values. */
export function decodeRequestArguments(entry: RequestMethodSpec, query: URLSearchParams, body: string): unknown[] {
  if (entry.fromQuery) return entry.fromQuery(query)
  return entry.fromBody?.(parseRequestBody(body)) ?? []
}

export function parseRequestBody(body: string): unknown {
  if (body === '') return undefined
  try {
    return JSON.parse(body)
  } catch {
    // The parser's own message quotes the body, which may hold a credential.
    throw new InvalidRequestJsonError('request body is not valid JSON')
  }
}

function verbOf(entry: RequestMethodSpec): RequestVerb {
  if (entry.get) return 'GET'
  return entry.delete ? 'DELETE' : 'POST'
}
