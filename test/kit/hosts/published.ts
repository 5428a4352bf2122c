import { readFileSync } from 'node:fs'
import type { HostAnswer, HostRequest } from './stand-in.ts'

/** A request that a host's description, or its vendor's own client, knows. */
export interface PublishedRequest {
  method: string
  /** `{…}` stands for any name. */
  path: string
  /** The names of its parameters, and of the members of its JSON body; absent where nothing tells them. */
  query?: readonly string[]
  body?: readonly string[]
}

/**
 * Refuses a request that the host doesn't publish: its path, a parameter, or a member of its body. `everywhere` are the
 * parameters that every path takes.
 */
export function createPublishedCheck(load: () => readonly PublishedRequest[], everywhere: readonly string[] = []) {
  let published: (PublishedRequest & { pattern: RegExp })[] | undefined
  return ({ method, url, json }: HostRequest, path: string): HostAnswer | undefined => {
    published ??= load().map((each) => ({ ...each, pattern: toPattern(each.path) }))
    const known = published.filter((each) => each.method === method && each.pattern.test(path))
    const unknownNames = known.map(({ query, body }) => [
      ...[...url.searchParams.keys()].filter((name) => query && ![...query, ...everywhere].includes(name)),
      ...Object.keys(json ?? {}).filter((name) => body && !body.includes(name)),
    ])
    if (unknownNames.some(({ length }) => length === 0)) return undefined
    const names = unknownNames[0] ? ` with ${unknownNames[0].join(', ')}` : ''
    return { status: 501, json: { message: `The host publishes no ${method} ${path}${names}` } }
  }
}

function toPattern(path: string): RegExp {
  const literals = path.split(/\{.*?\}/).map((text) => RegExp.escape(text))
  return new RegExp(`^${literals.join('[^/]+')}$`, 'i')
}

interface Member {
  type: string
  members: Map<string, Member>
}

/** The requests of a description, from the types that openapi-typescript wrote into a package: a member a line, indented by depth. */
export function readOpenApiTypes(module: string): PublishedRequest[] {
  const root: Member = { type: '', members: new Map() }
  const open: (Member | undefined)[] = [root]
  const file = new URL('openapi-typescript.d.ts', import.meta.resolve(module))
  const source = readFileSync(file, 'utf8').replace(/\/\*\*.*?\*\//gs, '')
  for (const [, indent = '', name = '', type = ''] of source.matchAll(
    /^( *)(?:export interface |readonly )?"?((?<=")[^"]+|\w+)"?\??:? (.*)$/gm,
  )) {
    const depth = indent.length / 4
    const member: Member = { type, members: new Map() }
    open[depth]?.members.set(name, member)
    open.length = depth + 1
    open.push(member)
  }

  const find = (member: Member | undefined, ...path: string[]) =>
    path.reduce((found, name) => found?.members.get(name), member)
  /** The member, or the one that it refers to: `components["schemas"]["repository"]`. */
  const resolve = (member: Member | undefined) => {
    const names = [...(/^(\w+)((?:\["[^"]+"\])+)/.exec(member?.type ?? '')?.slice(1) ?? [])]
    const [group = '', rest = ''] = names
    return group ? find(root, group, ...[...rest.matchAll(/"([^"]+)"/g)].map(([, name = '']) => name)) : member
  }
  return [...(find(root, 'paths')?.members ?? [])].flatMap(([path, methods]) =>
    ['get', 'post', 'put', 'delete'].flatMap((method) => {
      const operation = resolve(methods.members.get(method))
      if (!operation || operation.type.startsWith('never')) return []
      const body = resolve(find(operation, 'requestBody', 'content', 'application/json'))
      return {
        method: method.toUpperCase(),
        path,
        query: [...(find(operation, 'parameters', 'query')?.members.keys() ?? [])],
        body: body && [...body.members.keys()],
      }
    }),
  )
}

interface ClientRequest {
  method: string
  url: string
  searchParams?: object
  body?: object
}

/** What the functions of a vendor's client send, each called with a client that only takes note. */
export function requestsOfClient(functions: object): PublishedRequest[] {
  const found: PublishedRequest[] = []
  const client = {
    sendRequest({ method, url, searchParams = {}, body }: ClientRequest) {
      found.push({ method, path: url, query: Object.keys(searchParams), body: body && Object.keys(body) })
    },
  }
  const anyName = new Proxy({}, { get: () => '{}' })
  for (const call of Object.values(functions)) {
    if (!String(call).startsWith('async function')) continue
    // A few want more of their parameters than a name, and stay unknown.
    Promise.try(call as (...args: unknown[]) => unknown, client, anyName).catch(() => {})
  }
  return found
}
