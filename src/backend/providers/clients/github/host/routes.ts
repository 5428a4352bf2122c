/** GitHub's REST API as it is published: the compiler holds each path, parameter and answer against it. */
import type { paths } from '@octokit/openapi-types'
import { encodePathSegment, withQuery } from '#backend/providers/clients/core/addresses.ts'

/** A method, a blank and a path template. */
export type GitHubRoute = { [Path in keyof paths]: `${Uppercase<keyof paths[Path] & string>} ${Path}` }[keyof paths]

type Operation<Route extends GitHubRoute> = Route extends `${infer Method} ${infer Path extends keyof paths}`
  ? paths[Path][Lowercase<Method> & keyof paths[Path]]
  : never

type PathOf<Asked> = Asked extends { parameters: { path: infer Names } } ? Names : unknown
type QueryOf<Asked> = Asked extends { parameters: { query?: infer Query } } ? NonNullable<Query> : unknown
type BodyOf<Asked> = Asked extends { requestBody?: { content: { 'application/json': infer Body } } }
  ? NonNullable<Body>
  : unknown

/** What the template names, and beside it the query, or the body of a write. */
export type ParametersOf<Route extends GitHubRoute> = PathOf<Operation<Route>> &
  QueryOf<Operation<Route>> &
  BodyOf<Operation<Route>>

type Json<Answer> = Answer extends { content: { 'application/json': infer Body } } ? Body : never
type Success = 200 | 201 | 202

export type AnswerOf<Route extends GitHubRoute> =
  Operation<Route> extends { responses: infer Answers }
    ? { [Status in keyof Answers & Success]: Json<Answers[Status]> }[keyof Answers & Success]
    : never

export interface RestRequest {
  method: string
  path: string
  body?: string
}

/** Fills the template. What it doesn't take is the query, or the body of a write. */
export function writeRequest<Route extends GitHubRoute>(route: Route, parameters: ParametersOf<Route>): RestRequest {
  const [method = '', template = ''] = route.split(' ')
  const others = new Map(Object.entries(parameters as object) as [string, string | number | undefined][])
  const path = template.replace(/\{(\w+)\}/g, (_, name: string) => {
    const value = others.get(name) ?? ''
    others.delete(name)
    return encodePathSegment(value)
  })
  const rest = Object.fromEntries(others)
  if (method === 'GET') return { method, path: withQuery(path, rest) }
  return { method, path, body: others.size > 0 ? JSON.stringify(rest) : undefined }
}
