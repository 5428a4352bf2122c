/** The routes of GitHub's REST API as it is published. The compiler checks each path, parameter and answer. */
import type { paths } from '@octokit/openapi-types'
import { encodePathSegment, withQuery } from '#backend/providers/clients/core/addresses.ts'

/** A route: a method, a blank and the template of a path. */
export type GitHubRoute = { [Path in keyof paths]: `${Uppercase<keyof paths[Path] & string>} ${Path}` }[keyof paths]

type Operation<Route extends GitHubRoute> = Route extends `${infer Method} ${infer Path extends keyof paths}`
  ? paths[Path][Lowercase<Method> & keyof paths[Path]]
  : never

type PathOf<Asked> = Asked extends { parameters: { path: infer Names } } ? Names : unknown
type QueryOf<Asked> = Asked extends { parameters: { query?: infer Query } } ? NonNullable<Query> : unknown
type BodyOf<Asked> = Asked extends { requestBody?: { content: { 'application/json': infer Body } } }
  ? NonNullable<Body>
  : unknown

/** The parameters of a route: those of the template, and the query or the body of a write. */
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

/** Fills in a route's template. The remaining parameters are the query, or the body of a write. */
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
