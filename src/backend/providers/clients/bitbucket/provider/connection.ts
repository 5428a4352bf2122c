import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { authorizationHeader } from '#backend/providers/clients/core/authorization.ts'
import { ProviderArgumentError } from '#backend/providers/clients/core/errors.ts'
import {
  type ProviderApiConfig,
  type ProviderRequestOptions,
  resolveRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import type { BitbucketRead } from '../host/read.ts'
import { bitbucketApiUrl } from '../model/cloud-records.ts'
import { serverRestBase } from '../model/server-records.ts'

/** The connection of one call. Routes start with a slash and lie below the API's base. */
export interface BitbucketConnection {
  request<Body>(route: string, method?: string, body?: unknown): Promise<ProviderResponse<Body>>
  get<Body>(route: string): Promise<Body>
  ask<Value>(read: BitbucketRead<Value>): Promise<Value>
  /** Sends a write. It counts as done when the answer is a pull request with a title. */
  write(method: string, route: string, body: unknown, failure: string): Promise<void>
}

export type Connect = (options?: ProviderRequestOptions) => BitbucketConnection

/** A pull request as the person saw it. */
export interface PullRequestReference {
  id: string
  repository: { name: string; owner: { login: string } }
  version?: number
}

export const repositoryKey = ({ namespace, name }: RepositoryInput): string => `${namespace}/${name}`

export function connectTo(host: 'bitbucket' | 'bitbucket-server', config: ProviderApiConfig): Connect {
  return (options) => {
    const { baseUrl, signal, ...credential } = resolveRequestOptions(config, options)
    // Never the cloud's address in its place: it would get the server's token.
    if (host === 'bitbucket-server' && !baseUrl) {
      throw new ProviderArgumentError('bitbucketServer', 'Bitbucket Server requires "baseUrl" for this function.')
    }
    const base = host === 'bitbucket-server' && baseUrl ? serverRestBase(baseUrl) : bitbucketApiUrl
    const Authorization = authorizationHeader(host, credential)

    const request = <Body>(route: string, method = 'GET', body?: unknown) =>
      config.request<Body>({
        url: base + route,
        method,
        signal,
        headers: { Authorization, ...(body !== undefined && { 'Content-Type': 'application/json' }) },
        body: body === undefined ? undefined : JSON.stringify(body),
      })
    return {
      request,
      get: async <Body>(route: string) => (await request<Body>(route)).body,
      ask: async ({ route, read }) => read((await request(route)).body),
      async write(method, route, body, failure) {
        if (!(await request<{ title?: string } | null>(route, method, body)).body?.title) throw new Error(failure)
      },
    }
  }
}
