/*
 * Answers a GraphQL document from the state and reports separately what a sound client would not
 * have sent. A document is parsed and checked against the chosen schema once, then kept by its
 * text. Each request next passes two gates, names that the schema lacks and fields that the viewer
 * may not read, and only then runs on a graph built for that viewer. The caches outlive a single
 * state, so nothing that depends on state or viewer may go into them.
 */
import { readFileSync } from 'node:fs'
import {
  buildClientSchema,
  defaultFieldResolver,
  executeSync,
  isNonNullType,
  NoDeprecatedCustomRule,
  parse,
  TypeInfo,
  validate,
  visit,
  visitWithTypeInfo,
  type DocumentNode,
  type GraphQLFieldResolver,
  type GraphQLSchema,
} from 'graphql'
import { createGraph } from './github-graph.ts'
import { createMutations } from './github-mutations.ts'
import type { GitHubSchema, GitHubState, GitHubViewer } from './github-state.ts'

/** The published schema of now, and of a time when an Enterprise Server was made. */
const packages: Record<GitHubSchema, () => string> = {
  // A function, so that a package is resolved only once its schema is asked for.
  current: () => import.meta.resolve('@octokit/graphql-schema'),
  older: () => import.meta.resolve('older-graphql-schema'),
}
const schemas = new Map<GitHubSchema, GraphQLSchema>()

const schemaOf = (name: GitHubSchema): GraphQLSchema =>
  schemas.getOrInsertComputed(name, () => {
    // Relative to the resolved module, whose file name `schema.json` replaces.
    const file = new URL('schema.json', packages[name]())
    return buildClientSchema(JSON.parse(readFileSync(file, 'utf8')), { assumeValid: true })
  })

interface Prepared {
  document: DocumentNode
  /** What GitHub would refuse. */
  faults: string[]
  /** What it is about to remove. An Enterprise Server may lack what takes its place. */
  deprecated: string[]
  /** What the schema lacks, in GitHub's words. */
  unknown: object[]
  fields: string[]
}

/** Validation is most of the cost of a request, and few documents differ. */
const documents = new Map<string, Prepared>()

const unknownField = (typeName: string | undefined, fieldName: string) => ({
  message: `Field '${fieldName}' doesn't exist on type '${typeName}'`,
  path: ['query', fieldName],
  extensions: { code: 'undefinedField', typeName, fieldName },
})

const unknownType = (typeName: string) => ({
  message: `No such type ${typeName}, so it can't be a fragment condition`,
  extensions: { code: 'undefinedType', typeName },
})

function prepare(query: string, name: GitHubSchema): Prepared {
  // The schema's name is part of the key, as one text can be valid in one schema and not in the
  // other. Text that doesn't parse throws from here, and nothing is kept.
  return documents.getOrInsertComputed(`${name} ${query}`, () => {
    const schema = schemaOf(name)
    const document = parse(query)
    const types = new TypeInfo(schema)
    const fields = new Set<string>()
    const unknown: object[] = []
    const condition = ({ typeCondition }: { typeCondition?: { name: { value: string } } }) => {
      const typeName = typeCondition?.name.value
      if (typeName && !schema.getType(typeName)) unknown.push(unknownType(typeName))
    }
    const visitor = {
      Field({ name: field }: { name: { value: string } }) {
        const parent = types.getParentType()
        fields.add(`${parent?.name}.${field.value}`)
        // `visitWithTypeInfo` moves `types` along before the visitor runs, so the parent is that
        // of this field. Below an unknown field there is no parent type, so only the outermost
        // unknown name is reported.
        if (parent && !types.getFieldDef()) unknown.push(unknownField(parent.name, field.value))
      },
      InlineFragment: condition,
      FragmentDefinition: condition,
    }
    visit(document, visitWithTypeInfo(types, visitor))
    const isOlder = name === 'older'
    // On the older schema a lacking field is an answer that the client may be probing for, not a
    // fault, so validation is skipped when there is one.
    const errors = isOlder && unknown.length > 0 ? [] : validate(schema, document)
    return {
      document,
      faults: errors.map(({ message }) => message),
      deprecated: validate(schema, document, [NoDeprecatedCustomRule]).map(({ message }) => message),
      unknown: isOlder ? unknown : [...errors],
      fields: [...fields],
    }
  })
}

/** Executes a document on the real schema. `faults` are errors that GitHub would never answer a sound client. */
export function executeGitHubQuery(
  state: GitHubState,
  viewer: GitHubViewer,
  { query, variables }: { query: string; variables?: Record<string, unknown> },
): { answer: object; faults: string[] } {
  const { document, deprecated, unknown, fields, ...prepared } = prepare(query, state.schema)
  const faults = [...prepared.faults, ...(state.installedVersion ? [] : deprecated)]
  if (unknown.length > 0) return { answer: { errors: unknown }, faults }
  // Goes by the fields in the document before anything runs, so one forbidden field refuses the
  // whole answer, even where its value would have been null.
  const refused = fields.flatMap((field) => refusalOfField(state, viewer, field) ?? [])
  if (refused.length > 0) return { answer: { errors: refused }, faults }

  const graph = createGraph(state, viewer)
  // Resolvers have to be synchronous: `executeSync` throws if one returns a promise.
  const { data, errors = [] } = executeSync({
    schema: schemaOf(state.schema),
    document,
    rootValue: { ...graph.queries, ...createMutations(state, viewer, graph) },
    variableValues: variables,
    fieldResolver: state.withholdsDetails ? withholdDetails : undefined,
  })
  const worded = errors.map(({ extensions, path, message }) => ({ type: extensions.type, path, message }))
  // An error without a `type` wasn't raised through `refusal`, so it points to a mistake in the
  // query or the state. Pagination errors do have one, but the client could have avoided them.
  // Both stay in the answer as well.
  const unworded = worded.filter(({ type }) => typeof type !== 'string' || type.includes('PAGINATION'))
  return {
    answer: { data, errors: worded.length > 0 ? worded : undefined },
    faults: [...faults, ...unworded.map(({ message }) => message)],
  }
}

/** The ways to an item, which an answer of it can't leave out. */
const ways = /^(repository|issue|pullRequest|issueOrPullRequest|ref|object|node|nodes|edges|blame|history|refs)$/

/** Whatever may be null is null. */
const withholdDetails: GraphQLFieldResolver<unknown, unknown> = (source, args, context, info) =>
  info.path.prev && !isNonNullType(info.returnType) && !ways.test(info.fieldName)
    ? null
    : defaultFieldResolver(source, args, context, info)

function refusalOfField(state: GitHubState, viewer: GitHubViewer, field: string) {
  const [typeName, fieldName = ''] = field.split('.')
  // A field can be lacked by the state although the schema has it, and is then answered like an
  // unknown one.
  if (state.lackedFields.has(field)) return unknownField(typeName, fieldName)
  // Null scopes belong to a fine-grained token and pass here, while an empty list doesn't.
  const mayReadEmail = viewer.scopes?.some((scope) => ['user', 'read:user', 'user:email'].includes(scope)) ?? true
  if (!state.forbiddenFields.has(field) && (field !== 'User.email' || mayReadEmail)) return undefined
  const message = `Your token has not been granted the required scopes to execute this query. The '${fieldName}' field requires other scopes.`
  return { type: 'INSUFFICIENT_SCOPES', message }
}
