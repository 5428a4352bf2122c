import { recordOf, textOf } from '#common/json/read.ts'
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import { writeDocument, type TypedVariables } from '../host/read.ts'
import type { GitHubConnection } from './connection.ts'

interface Mutation {
  operation: string
  field: string
  /** Each member of the mutation's input travels as a variable of its own name. */
  input: TypedVariables
  /** The way from the payload to the changed node, whose id proves success: `commentEdge.node`. */
  changed: string
  failure: string
}

/** Answers the id of the changed node. */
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

/** `what` names whose id it is, for the refusal: `reviewer`. */
export function nodeIdOf({ graphQLId }: { graphQLId?: string }, what?: string): string {
  if (!graphQLId) throw new Error(`GitHub requires ${what ? `${what} ` : ''}"graphQLId" for this function.`)
  return graphQLId
}

export function requireText(text: string | null | undefined, refusal: string): string {
  if (!text?.trim()) throw new Error(refusal)
  return text
}
