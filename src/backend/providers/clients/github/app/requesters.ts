import type { ProviderReference } from '#common/providers/models/item-parts.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { sessionAuthorization } from '#backend/providers/clients/core/authorization.ts'
import { statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import { ProviderClientError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import { toTypedError } from '#backend/providers/clients/core/map-provider-error.ts'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import { createClientFrame, type ClientCall } from '#backend/providers/clients/frame/client-frame.ts'
import type { ApiClientContext, CallingIntegration } from '#backend/providers/clients/frame/context.ts'
import type { GitHubInstallations } from '../host/installations.ts'
import type { Found, GitHubQuery, GitHubRead } from '../host/read.ts'
import type { AnswerOf, GitHubRoute, ParametersOf } from '../host/routes.ts'
import { reachGitHub, type SendOptions } from '../host/transport.ts'
import { nextGlobalIdHeader } from '../model/github-service.ts'
import { GitHubGraphQLError, type GitHubAnswer } from '../model/graphql-errors.ts'
import type { GitHubAbilities } from '../model/selections.ts'

export interface GitHubCall extends ClientCall {
  integration: (CallingIntegration & ProviderReference) | undefined
  /** The API root of an Enterprise Server; absent for GitHub's own service. */
  baseUrl?: string
}

interface RestOptions extends SendOptions {
  deferFailure?: boolean
}

/** Sends requests to GitHub for one call: with its token, to its installation, until its signal aborts. */
export interface GitHubRequests {
  readonly call: GitHubCall
  readonly isCloud: boolean
  /** The provider that all items of this call name. */
  readonly provider: ProviderReference
  rest<Route extends GitHubRoute>(
    route: Route,
    parameters: ParametersOf<Route>,
    options?: RestOptions,
  ): Promise<ProviderResponse<AnswerOf<Route>>>
  /** Sends a read. Fails when the whole request does. What an error means for a single item, the read decides. */
  ask<Value>(read: GitHubRead<Value>): Promise<Value>
  settle<Item>(found: Found<Item>): SettledItem<Item>
  /** The value of a found item; undefined for one that doesn't exist. Throws the failure when it couldn't be read. */
  valueOf<Item>(found: Found<Item>): Item | undefined
  /** Sends a read and answers its `valueOf`. */
  find<Item>(read: GitHubRead<Found<Item>>): Promise<Item | undefined>
  findEach<Item>(read: GitHubRead<Found<Item>[]>): Promise<SettledItem<Item>[]>
  /** Sends a mutation. Any error in the answer fails the call. */
  mutate<Data>(this: void, mutation: GitHubQuery): Promise<Data | null | undefined>
  /** Sends a write. It fails with the original error, so that the caller can tell what the host did. */
  writeGraphql<Data>(write: (abilities: GitHubAbilities) => GitHubQuery, onUnauthorized: () => void): Promise<Data>
  /** Fetches an address that isn't part of the API, without the token. */
  fetch(url: string, headers: Record<string, string>): Promise<Response>
  getEnterpriseVersion(): Promise<string | undefined>
}

const cloudProvider: ProviderReference = { id: 'github', name: 'GitHub', domain: 'github.com', icon: 'github' }

/** A media type without which some installations leave out whether a pull request can be merged. */
const mergeInfoType = { Accept: 'application/vnd.github.merge-info-preview+json' }

export function createRequesters(
  context: ApiClientContext,
  installations: GitHubInstallations,
): (call: GitHubCall) => GitHubRequests {
  const frame = createClientFrame(context, 'github')
  const request = createProviderRequest(context.http, 'GitHub')

  return (call) => {
    const { baseUrl, session, signal } = call
    const host = reachGitHub(installations, (sent) => frame.withCertificateChoice(call, () => request(sent)), {
      baseUrl,
      token: session.accessToken,
      scopes: session.scopes,
      headers: { Authorization: sessionAuthorization(session) },
      signal,
    })

    /**
     * Throws the failure of a whole request. It says nothing about single items, so none of them may pass for missing.
     */
    function failWhole(thrown: unknown): never {
      try {
        return frame.handleRequestError(call, thrown)
      } catch (error) {
        throw ProviderNotFoundError.is(error) ? new ProviderClientError(error.original) : error
      }
    }

    async function ask<Value>({ what, write, read }: GitHubRead<Value>): Promise<Value> {
      const answer = await host.graphql(write).catch(failWhole)
      if (answer.data) return read(answer)
      return failWhole(
        answer.errors ? new GitHubGraphQLError(answer) : new Error(`GitHub returned no data for the ${what}`),
      )
    }

    function settle<Item>(found: Found<Item>): SettledItem<Item> {
      if (found.is === 'found') return { status: 'fulfilled', value: found.value }
      if (found.is === 'absent') return { status: 'fulfilled', value: undefined }
      const { because } = found
      // A detail that is gone doesn't make its item missing.
      const typed = because.errors[0]?.type === 'NOT_FOUND' ? undefined : toTypedError(session, because)
      return { status: 'rejected', reason: typed ?? because }
    }

    function valueOf<Item>(found: Found<Item>): Item | undefined {
      const item = settle(found)
      if (item.status === 'rejected') throw item.reason
      return item.value
    }

    const requireSuccess = <Data>(answer: GitHubAnswer<Data>): Data | null | undefined => {
      if (answer.errors) throw new GitHubGraphQLError(answer)
      return answer.data
    }

    return {
      call,
      isCloud: host.isCloud,
      provider: call.integration ?? cloudProvider,
      rest: (route, parameters, { deferFailure = call.deferFailure, ...options } = {}) =>
        host
          .rest(route, parameters, options)
          .catch((error: unknown) => frame.handleRequestError({ ...call, deferFailure }, error)),
      ask,
      settle,
      valueOf,
      find: async (read) => valueOf(await ask(read)),
      findEach: async (read) => (await ask(read)).map((found) => settle(found)),
      mutate: <Data>(mutation: GitHubQuery) =>
        host
          .graphql<Data>(() => mutation)
          .then(requireSuccess)
          .catch((error: unknown) => frame.handleRequestError(call, error)),
      async writeGraphql<Data>(write: (abilities: GitHubAbilities) => GitHubQuery, onUnauthorized: () => void) {
        const headers = { ...mergeInfoType, ...(host.isCloud && nextGlobalIdHeader) }
        try {
          const answer = await host.graphql<Data>(write, { headers, redirect: host.isCloud ? undefined : 'error' })
          return requireSuccess(answer) as Data
        } catch (error) {
          if (statusOfFailure(error) === 401) onUnauthorized()
          throw error
        }
      },
      fetch: (url, headers) => frame.withCertificateChoice(call, () => context.http.fetch(url, { headers, signal })),
      getEnterpriseVersion: host.getEnterpriseVersion,
    }
  }
}
