import { readFileSync } from 'node:fs'
import {
  buildClientSchema,
  executeSync,
  parse,
  TypeInfo,
  validate,
  visit,
  visitWithTypeInfo,
  type DocumentNode,
  type GraphQLError,
  type GraphQLSchema,
} from 'graphql'
import { createGraph } from './github-graph.ts'
import { createMutations } from './github-mutations.ts'
import type { GitHubState, GitHubViewer } from './github-state.ts'

let schema: GraphQLSchema | undefined

/** GitHub's published schema. */
function gitHubSchema(): GraphQLSchema {
  const file = new URL('schema.json', import.meta.resolve('@octokit/graphql-schema'))
  return (schema ??= buildClientSchema(JSON.parse(readFileSync(file, 'utf8')), { assumeValid: true }))
}

/** Validation is most of the cost of a request, and few documents differ. */
const documents = new Map<string, { document: DocumentNode; errors: readonly GraphQLError[]; fields: string[] }>()

function prepare(query: string) {
  return documents.getOrInsertComputed(query, () => {
    const document = parse(query)
    const types = new TypeInfo(gitHubSchema())
    const fields = new Set<string>()
    const Field = ({ name }: { name: { value: string } }) =>
      void fields.add(`${types.getParentType()?.name}.${name.value}`)
    visit(document, visitWithTypeInfo(types, { Field }))
    return { document, errors: validate(gitHubSchema(), document), fields: [...fields] }
  })
}

/** Executes a document on the real schema. `faults` are errors that GitHub would never answer a sound client. */
export function executeGitHubQuery(
  state: GitHubState,
  viewer: GitHubViewer,
  { query, variables }: { query: string; variables?: Record<string, unknown> },
): { answer: object; faults: string[] } {
  const { document, errors: invalid, fields } = prepare(query)
  if (invalid.length > 0) return { answer: { errors: invalid }, faults: invalid.map(({ message }) => message) }
  const refused = fields.flatMap((field) => refusalOfField(state, viewer, field) ?? [])
  if (refused.length > 0) return { answer: { errors: refused }, faults: [] }

  const graph = createGraph(state, viewer)
  const rootValue = { ...graph.queries, ...createMutations(state, viewer, graph) }
  const { data, errors = [] } = executeSync({ schema: gitHubSchema(), document, rootValue, variableValues: variables })
  const worded = errors.map(({ extensions, path, message }) => ({ type: extensions.type, path, message }))
  const faults = worded.filter(({ type }) => typeof type !== 'string' || type.includes('PAGINATION'))
  return { answer: { data, errors: worded.length > 0 ? worded : undefined }, faults: faults.map((e) => e.message) }
}

function refusalOfField(state: GitHubState, viewer: GitHubViewer, field: string) {
  const [typeName, fieldName] = field.split('.')
  if (state.lackedFields.has(field)) {
    const message = `Field '${fieldName}' doesn't exist on type '${typeName}'`
    return { message, path: ['query', fieldName], extensions: { code: 'undefinedField', typeName, fieldName } }
  }
  const mayReadEmail = viewer.scopes?.some((scope) => ['user', 'read:user', 'user:email'].includes(scope)) ?? true
  if (!state.forbiddenFields.has(field) && (field !== 'User.email' || mayReadEmail)) return undefined
  const message = `Your token has not been granted the required scopes to execute this query. The '${fieldName}' field requires other scopes.`
  return { type: 'INSUFFICIENT_SCOPES', message }
}
