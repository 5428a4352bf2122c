import { recordOf, textOf } from '#common/json/read.ts'
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import { writeDocument, type TypedVariables } from '../host/read.ts'
import type { GitHubConnection } from './connection.ts'

interface Mutation {
  operation: string
  field: string
  /** The input of the mutation. Each member becomes a variable with the same name. */
  input: TypedVariables
  /** The path from the payload to the changed node, such as `commentEdge.node`. The node's id proves success. */
  changed: string
  failure: string
}

/** Runs a mutation, and answers the id of the changed node. */
export async function mutate(
  github: GitHubConnection,
  { operation, field, input, changed, failure }: Mutation,
): Promise<string> {
  const members = Object.keys(input).map((name) => `${name}: $${name}`)
  const steps = changed.split('.')
  const selection = steps.reduceRight((inner, step) => `${step} { ${inner} }`, 'id')
  const change = `${field}(input: { ${members.join(', ')} }) { ${selection} }`
  const { data, errors } = await github.mutate(writeDocument(`mutation ${operation}`, input, change))
  // A step into a list takes its first node.
  const step = (value: unknown, name: string) => [recordOf(value)?.[name.replace(/\(.*/, '')]].flat()[0]
  const id = textOf([field, ...steps, 'id'].reduce(step, data))
  if (id === undefined) throw new ProviderGraphQLError(failure, errors)
  return id
}

/**
 * The node id of something that the caller has. `what` names it in the refusal when the id is missing, such as
 * `reviewer`.
 */
export function nodeIdOf({ graphQLId }: { graphQLId?: string }, what?: string): string {
  if (!graphQLId) throw new Error(`GitHub requires ${what ? `${what} ` : ''}"graphQLId" for this function.`)
  return graphQLId
}

export function requireText(text: string | null | undefined, refusal: string): string {
  if (!text?.trim()) throw new Error(refusal)
  return text
}
