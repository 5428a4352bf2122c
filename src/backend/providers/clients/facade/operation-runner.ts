import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { ProviderPage } from '#common/providers/provider-records.ts'
import { ProviderNotFoundError } from '../core/errors.ts'
import type { HttpClient } from '../core/http-client.ts'
import { isProviderNotFoundError, mapProviderError } from '../core/map-provider-error.ts'
import { createProviderRequest, type ProviderRequestFunction, type ProviderRequestOptions } from '../core/request.ts'
import { isPersonalToken, type TokenInfo, type TokenWithInfo } from '../core/token.ts'
import type { AnswerOf, InputOf, OperationName, PagingInput, ProviderDescriptor } from './descriptor.ts'
import { drainPages, type DrainedRead } from './drain-pages.ts'
import type { PagedResult } from './page-cursor.ts'
import { readPagedResult } from './paged-result.ts'
import { createProviderApis, type SharedKnowledge } from './provider-apis.ts'
import { providerTable } from './provider-table.ts'

export interface ProvidersApiOptions extends SharedKnowledge {
  http: HttpClient
  /** Finds the token for a call whose token record has none. */
  getProviderToken(providerId: IntegrationId, connectionId: string | undefined): Promise<TokenWithInfo | undefined>
}

export type TokenRecord = TokenInfo & { accessToken?: string }

/** Options for how a call reaches its host. `isPAT` is optional for a personal token. */
export type CallOptions = Pick<ProviderRequestOptions, 'isPAT' | 'baseUrl' | 'signal'>

/**
 * The options of a facade method: the operation's own input without the method's other arguments, and the call options.
 */
export type OptionsOf<Name extends OperationName, Taken extends string = never> = Omit<InputOf<Name>, Taken> &
  CallOptions

type DataOf<Name extends OperationName> = NonNullable<AnswerOf<Name>> extends ProviderPage<infer Data> ? Data : never
type ItemOf<Name extends OperationName> = DataOf<Name> extends (infer Item)[] ? Item : never

/** Finds the descriptor and token of a call, runs one operation, and gives its failure a type. */
export class OperationRunner {
  readonly azureWorkItemTypeStates
  readonly azureWorkItemDescriptions
  /** Sends requests for reads that no API class offers. Their failures must be passed to `handleProviderError`. */
  readonly request: ProviderRequestFunction
  readonly #providers = new Map<IntegrationId, ProviderDescriptor>()
  readonly #getProviderToken

  constructor(options: ProvidersApiOptions) {
    this.azureWorkItemTypeStates = options.azureWorkItemTypeStates
    this.azureWorkItemDescriptions = options.azureWorkItemDescriptions
    this.request = createProviderRequest(options.http)
    this.#getProviderToken = options.getProviderToken.bind(options)
    const bindings = createProviderApis({ request: this.request }, options)
    for (const row of Object.values(providerTable)) {
      const bound = bindings[row.id]
      if (bound) this.#providers.set(row.id, { ...row, ...bound })
    }
  }

  dispose(): void {
    this.#providers.clear()
  }

  async ensureProviderToken(
    token: TokenRecord,
  ): Promise<{ provider: ProviderDescriptor; tokenWithInfo: TokenWithInfo }> {
    const { providerId, accessToken, connectionId } = token
    const provider = this.#providers.get(providerId)
    if (!provider) throw new Error(`Provider with id ${providerId} not registered`)
    if (provider.id !== providerId)
      throw new Error(`Provider id mismatch: expected ${providerId} but got ${provider.id}`)
    const tokenWithInfo = accessToken
      ? { ...token, accessToken }
      : await this.#getProviderToken(providerId, connectionId)
    if (!tokenWithInfo?.accessToken) throw new Error(`Not connected to provider ${providerId}`)
    return { provider, tokenWithInfo }
  }

  /** The request options of a call, for a read that uses a descriptor's API object or `request` directly. */
  requestOptions(token: TokenWithInfo, { isPAT, baseUrl, signal }: CallOptions = {}): ProviderRequestOptions {
    return { token: token.accessToken, isPAT: isPAT === true || isPersonalToken(token), baseUrl, signal }
  }

  handleProviderError(token: TokenInfo, error: unknown): never {
    return mapProviderError(token, error)
  }

  /** Runs an operation. Undefined when the provider lacks it. The call options may stand among the input. */
  async run<Name extends OperationName>(
    token: TokenRecord,
    name: Name,
    { isPAT, baseUrl, signal, ...input }: InputOf<Name> & CallOptions,
  ): Promise<AnswerOf<Name> | undefined> {
    const { provider, tokenWithInfo } = await this.ensureProviderToken(token)
    const operation = provider[name] as ((input: object, options: ProviderRequestOptions) => unknown) | undefined
    try {
      return (await operation?.(
        input,
        this.requestOptions(tokenWithInfo, { isPAT, baseUrl, signal }),
      )) as AnswerOf<Name>
    } catch (error) {
      return this.handleProviderError(tokenWithInfo, error)
    }
  }

  /** The `data` of an operation's answer. */
  async read<Name extends OperationName>(token: TokenRecord, name: Name, input: InputOf<Name> & CallOptions) {
    const page = (await this.run(token, name, input)) as ProviderPage<DataOf<Name>> | undefined
    return page?.data ?? undefined
  }

  /** `read`, but undefined for an item that the provider says does not exist. */
  async readIfExists<Name extends OperationName>(token: TokenRecord, name: Name, input: InputOf<Name> & CallOptions) {
    try {
      return await this.read(token, name, input)
    } catch (error) {
      if (isMissingItem(token.providerId, error)) return undefined
      throw error
    }
  }

  /** Reads one page of a list. The `cursor` of the input is a page cursor. */
  getPagedResult<Name extends OperationName>(
    token: TokenRecord,
    name: Name,
    input: InputOf<Name> & CallOptions & PagingInput,
  ): Promise<PagedResult<ItemOf<Name>>> {
    const readPage = (paged: typeof input) => this.run(token, name, paged) as Promise<ProviderPage<ItemOf<Name>[]>>
    return readPagedResult(input, input.cursor, readPage)
  }

  /** Reads every page of a list, up to the usual limit. When a page fails, the rows before it are kept. */
  getAllPages<Name extends OperationName>(
    token: TokenRecord,
    name: Name,
    input: InputOf<Name> & CallOptions,
  ): Promise<DrainedRead<ItemOf<Name>>> {
    const readPage = (cursor?: string) => this.getPagedResult<Name>(token, name, Object.assign({}, input, { cursor }))
    return drainPages(readPage, undefined, { providerId: token.providerId })
  }
}

function isMissingItem(providerId: IntegrationId, error: unknown): boolean {
  const original = error instanceof Error && 'original' in error ? error.original : error
  if (isProviderNotFoundError(providerId, original)) return true
  return ProviderNotFoundError.is(error) && providerId !== 'jira' && providerId !== 'jira-server'
}
