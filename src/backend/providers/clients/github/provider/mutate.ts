import { recordOf } from '#common/json/read.ts'
import { declareVariables, type TypedVariables } from '../app/aliases.ts'
import { required, type GitHubConnection } from './connection.ts'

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
  const { declarations, variables } = declareVariables([input])
  const members = Object.keys(input).map((name) => `${name}: $${name}`)
  const steps = changed.split('.')
  const selection = steps.reduceRight((inner, step) => `${step} { ${inner} }`, 'id')
  const answer = await github.graphql<object>(
    `mutation ${operation}(${declarations}) { ${field}(input: { ${members.join(', ')} }) { ${selection} } }`,
    variables,
  )
  // A step into a list takes its first node.
  const step = (value: unknown, name: string) => [recordOf(value)?.[name.replace(/\(.*/, '')]].flat()[0]
  return required([field, ...steps, 'id'].reduce(step, answer.data) as string | undefined, answer, failure)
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
