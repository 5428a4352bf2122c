import { withQuery } from '#backend/providers/clients/core/addresses.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import type { ClientCall, ClientFrame } from '#backend/providers/clients/frame/client-frame.ts'
import type { CallingIntegration } from '#backend/providers/clients/frame/context.ts'
import { queryKnownFields } from '../known-fields.ts'
import { gitLabUrl } from '../model/records.ts'
import { queryProject } from '../moved-projects.ts'

export interface GitLabCall extends ClientCall {
  integration: CallingIntegration
  /** The installation's address followed by `/api`; absent for GitLab's own service. */
  baseUrl?: string
}

export interface ProjectName {
  owner: string
  repo: string
}

export const fullPathOf = ({ owner, repo }: ProjectName): string => `${owner}/${repo}`

/** Sends requests to GitLab for one call. Nothing is retried. */
export interface GitLabRequests {
  readonly call: GitLabCall
  /** Sends a request to the REST API. `path` begins with `v4/`. */
  request<Body>(path: string, query?: Parameters<typeof withQuery>[1]): Promise<ProviderResponse<Body>>
  /** Sends a query and answers its `data`. An answer with errors fails. */
  graphql<Data>(query: string, variables: Record<string, unknown>): Promise<Data | null | undefined>
}

export function createRequests(frame: ClientFrame, call: GitLabCall): GitLabRequests {
  const root = call.baseUrl ?? `${gitLabUrl}/api`
  return {
    call,
    request: (path, query = {}) => frame.requestWithHeaders(call, withQuery(`${root}/${path}`, query)),
    async graphql<Data>(document: string, given: Record<string, unknown>) {
      const { data } = await queryProject(
        (variables) =>
          queryKnownFields(document, (query) => frame.graphql<Data>(call, `${root}/graphql`, { query, variables })),
        (address) => frame.requestWithHeaders(call, `${root}/v4${address}`),
        given,
      )
      return data
    },
  }
}
