import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import * as vendor from '@gitbeaker/core'
import type { PublishedRequest } from '../published.ts'

type Requester = Record<string, (address: string) => Promise<never>>
type Resource = new (options: { requesterFn: () => Requester; token: string; queryTimeout: 0 }) => { url: string }

/** What the library for GitLab's REST API sends: every method of every resource, called with a client that only takes note. */
export function readPublishedRequests(): PublishedRequest[] {
  const found: PublishedRequest[] = []
  let root = ''
  const takeNote = (method: string) => (address: string) => {
    const path = `${root}/${address.replaceAll('~', '{}')}`
    found.push({ method, path, query: method === 'GET' ? listParameters(path) : undefined })
    return Promise.reject(new Error('Only noted'))
  }
  const methods = { get: 'GET', post: 'POST', put: 'PUT', patch: 'PATCH', delete: 'DELETE' }
  const requester = Object.fromEntries(Object.entries(methods).map(([name, method]) => [name, takeNote(method)]))

  // Old ones warn of their age at each call.
  const { noDeprecation } = process
  process.noDeprecation = true
  for (const resource of Object.values(vendor)) {
    if (typeof resource !== 'function') continue
    let api
    try {
      api = new (resource as unknown as Resource)({ requesterFn: () => requester, token: '', queryTimeout: 0 })
    } catch {
      // Only a base of others.
      continue
    }
    // Some name their place only once: `…/api/v4/projects`.
    root = api.url.replace(/^.*\/api\/v4|\/$/g, '')
    for (let own = Object.getPrototypeOf(api); own !== Object.prototype; own = Object.getPrototypeOf(own)) {
      for (const member of Object.getOwnPropertyNames(own)) {
        const call = own[member]
        if (member === 'constructor' || typeof call !== 'function') continue
        const names = Array(call.length).fill('~')
        for (const place of [{}, { projectId: '~' }, { groupId: '~' }, { mergerequestIId: '~' }]) {
          Promise.try(() => call.apply(api, [...names, place])).catch(() => {})
          if (names.length > 0) Promise.try(() => call.apply(api, [...names.slice(1), place])).catch(() => {})
        }
      }
    }
  }
  process.noDeprecation = noDeprecation
  return found
}

const declarations = readFileSync(
  fileURLToPath(import.meta.resolve('@gitbeaker/core')).replace(/\.mjs$/, '.d.mts'),
  'utf8',
)

/** The parameters of the lists that are searched. The library writes the names in its own case. */
function listParameters(path: string): string[] | undefined {
  const [, kind] = /\/(merge_requests|issues)$/.exec(path) ?? []
  if (!kind) return undefined
  const type = kind === 'issues' ? 'AllIssuesOptions' : 'AllMergeRequestsOptions'
  const [, body = ''] = new RegExp(`^type ${type} = \\{$(.*?)^\\};`, 'ms').exec(declarations) ?? []
  return [...body.matchAll(/^ {4}(\w+)\??:/gm)].map(([, name = '']) =>
    name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
  )
}
