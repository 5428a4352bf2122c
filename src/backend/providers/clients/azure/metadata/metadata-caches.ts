import { isCancellation } from '#common/async/cancellation.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { recordOf } from '#common/json/read.ts'
import { type IntegrationId, isAzureIntegration } from '#common/providers/integration-ids.ts'
import { encodePathSegment } from '#backend/providers/clients/core/addresses.ts'
import { type AzureHtmlField, selectAzureHtmlFields } from '../model/descriptions.ts'
import type { AzureWorkItemState } from '../model/state-categories.ts'
import {
  validateWorkflowCategoryMappings,
  validateWorkItemStates,
  validateWorkItemTypes,
  type WorkflowCategoryMappings,
} from './validation.ts'

/**
 * How many entries a cache holds. A list of issues asks for the states of each type of each project, and a project has
 * some twenty types.
 */
const capacity = 16_384
const catalogueLifetimeMs = 3_600_000
const statesLifetimeMs = 300_000
const failureLifetimeMs = 30_000

/** An organization or collection, as one credential sees it. */
export interface AzureTarget {
  baseUrl: string
  namespace: string
  token: string | undefined
  isPAT: boolean
}

export interface AzureProjectTarget extends AzureTarget {
  project: string
}

export interface AzureTypeStates {
  states: AzureWorkItemState[]
  /**
   * Whether the categories were taken from the project's backlog configuration, because the server is too old to name
   * them itself.
   */
  usesLegacyMappings: boolean
}

/** Requests data and answers what Azure DevOps sent, unchecked. */
type Fetch = (signal: AbortSignal) => Promise<unknown>

type SettledCache<T> = PromiseCache<string, PromiseSettledResult<T>>

/** Caches the rich-text fields of each organization. */
export class AzureWorkItemDescriptionsCache {
  readonly #fields: SettledCache<AzureHtmlField[]> = new PromiseCache({ createTTL: catalogueLifetimeMs, capacity })

  async getFields(
    provider: IntegrationId,
    target: AzureTarget,
    fetch: Fetch,
    signal?: AbortSignal,
  ): Promise<AzureHtmlField[]> {
    if (!isAzureIntegration(provider)) return []
    encodePathSegment(target.namespace)
    return read(this.#fields, keyOf(target), signal, async (loadSignal) => {
      const catalogue = recordOf(await fetch(loadSignal))?.value
      if (!Array.isArray(catalogue)) throw new Error('Azure DevOps returned no work item field catalog')
      return selectAzureHtmlFields(catalogue)
    })
  }

  clear(): void {
    this.#fields.clear()
  }
}

/** Caches the work item types of each project, and their states. */
export class AzureWorkItemStatesCache {
  readonly #types: SettledCache<string[]> = new PromiseCache({ createTTL: statesLifetimeMs, capacity })
  readonly #states: SettledCache<AzureTypeStates> = new PromiseCache({ createTTL: statesLifetimeMs, capacity })
  readonly #mappings: SettledCache<WorkflowCategoryMappings> = new PromiseCache({
    createTTL: statesLifetimeMs,
    capacity,
  })

  getTypes(target: AzureProjectTarget, fetch: Fetch, signal?: AbortSignal): Promise<string[]> {
    const key = keyOf(target, target.project)
    return read(this.#types, key, signal, async (loadSignal) => validateWorkItemTypes(await fetch(loadSignal)))
  }

  getStates(
    target: AzureProjectTarget,
    type: string,
    fetchStates: Fetch,
    signal?: AbortSignal,
    fetchMappings?: Fetch,
  ): Promise<AzureTypeStates> {
    return read(this.#states, keyOf(target, target.project, type), signal, async (loadSignal) => {
      const states = validateWorkItemStates(await fetchStates(loadSignal), fetchMappings !== undefined)
      if (!fetchMappings || states.every((state) => state.category)) return { states, usesLegacyMappings: false }
      const mappings = await read(this.#mappings, keyOf(target, target.project), loadSignal, async (mappingsSignal) =>
        validateWorkflowCategoryMappings(await fetchMappings(mappingsSignal)),
      )
      return {
        states: states.map(({ name, category }) => ({ name, category: category ?? mappings.get(type)?.get(name) })),
        usesLegacyMappings: true,
      }
    })
  }

  clear(): void {
    this.#types.clear()
    this.#states.clear()
    this.#mappings.clear()
  }
}

function keyOf({ baseUrl, namespace, token, isPAT }: AzureTarget, ...names: string[]): string {
  const lowerCased = names.map((name) => name.toLowerCase())
  return JSON.stringify([baseUrl.replace(/\/$/, ''), namespace.toLowerCase(), token, isPAT, ...lowerCased])
}

/**
 * Reads through a cache. A failure is kept for a short while, because otherwise every work item of a page would ask a
 * broken server again.
 */
async function read<T>(
  cache: SettledCache<T>,
  key: string,
  cancellation: AbortSignal | undefined,
  load: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const entry = await cache.getOrCreate(
    key,
    async (_, signal) => ({ status: 'fulfilled', value: await load(signal) }),
    {
      cancellation,
      onError: (reason) =>
        isCancellation(reason)
          ? undefined
          : { value: { status: 'rejected', reason }, createTTL: failureLifetimeMs, suppress: true },
    },
  )
  if (entry.status === 'rejected') throw entry.reason
  return entry.value
}
