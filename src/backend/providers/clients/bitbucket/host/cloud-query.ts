import type { ProviderPullRequestState } from '#common/providers/provider-records.ts'
import { providerStates } from '../model/cloud-records.ts'

/* The language of Bitbucket Cloud's `q`. */

/** Quotes a value for a query, so that nothing in it can end the quotes. */
export const quote = (value: string): string => `"${value.replace(/[\\"]/g, '\\$&')}"`

export const anyOf = (conditions: readonly string[]): string => `(${conditions.join(' OR ')})`

export function stateClause(states: readonly ProviderPullRequestState[] | undefined): string {
  const wanted = states?.length ? states : ['OPEN']
  const conditions = Object.entries(providerStates)
    .filter(([, state]) => wanted.includes(state))
    .map(([word]) => `state="${word}"`)
  return conditions.length > 1 ? anyOf(conditions) : conditions.join('')
}

export function textClause(query: string | undefined): string | undefined {
  const text = query?.trim()
  return text ? anyOf([`title ~ ${quote(text)}`, `description ~ ${quote(text)}`]) : undefined
}
