/** Reads about people: the token's owner, the authors of commits, and the owners of e-mail addresses. */
import type { ActorNode, PagedConnection } from '../model/nodes.ts'
import { emailField, pageInfoFields, select, type GitHubAbilities, type Selection } from '../model/selections.ts'
import { lookUp, lookUpAll, lookUpIn, type RepositoryName, type TypedVariables } from './read.ts'

/**
 * Serves both as the default list at run time and, through `as const`, as the source of the union
 * below. A name added here also needs an entry in `selections` of `userFields`, or the lookup
 * there no longer compiles.
 */
export const accountFieldNames = ['name', 'email', 'avatarUrl', 'url'] as const
export type AccountFieldName = (typeof accountFieldNames)[number]

/** The fields of a user. The variable `avatarSize` sets the size of the picture. */
function userFields(abilities: GitHubAbilities, names: readonly AccountFieldName[] = accountFieldNames): string {
  const selections = {
    name: 'name',
    email: emailField(abilities),
    avatarUrl: 'avatarUrl(size: $avatarSize)',
    url: 'url',
  }
  // The ids and the login are asked for whatever `names` holds, so an empty list still selects
  // something.
  return select('id databaseId login', ...names.map((name) => selections[name]))
}

/**
 * Pairs the GraphQL type with the value. `Int` without an exclamation mark is nullable, so the
 * size may stay undefined.
 */
const sized = (avatarSize: number | undefined) => ({ avatarSize: ['Int', avatarSize] }) as const

/**
 * A search for an e-mail address. The address may be any text, and is quoted, since a qualifier in it would find a user
 * of the author's choice.
 */
const emailQuery = (email: string): string =>
  `in:email ${/[\s:"]/.test(email) ? `"${email.replace(/["\\]/g, '')}"` : email}`

export const readViewer = (
  operation: string,
  { avatarSize, fields = accountFieldNames }: { avatarSize?: number; fields?: readonly AccountFieldName[] },
) =>
  // GitHub refuses a query with a variable that nothing uses.
  lookUp<ActorNode>(operation, fields.includes('avatarUrl') ? sized(avatarSize) : {}, ['viewer'], (abilities) =>
    userFields(abilities, fields),
  )

/**
 * Unlike `readViewer`, this takes no choice of fields. The picture is among them by default, so
 * `$avatarSize` is used and may be declared unconditionally.
 */
export function readUser(username: string, avatarSize?: number) {
  const variables: TypedVariables = { username: ['String!', username], ...sized(avatarSize) }
  return lookUp<ActorNode>('getUserForUsername', variables, ['user(login: $username)'], (abilities) =>
    userFields(abilities),
  )
}

/**
 * The steps end at `nodes`, so the answer is typed as a list, not as one user. With `first: 1` it
 * holds at most one entry, none when nobody matches, and that entry may be null.
 */
export function readUserOfEmail(email: string, avatarSize?: number) {
  const variables: TypedVariables = { query: ['String!', emailQuery(email)], ...sized(avatarSize) }
  const steps = ['search(type: USER, query: $query, first: 1)', 'nodes as User']
  return lookUp<(ActorNode | null)[]>('getAccountForEmail', variables, steps, (abilities) => userFields(abilities))
}

/**
 * Asks for all addresses in one operation. The position keeps aliases and variables apart: the
 * second address becomes `e1: search(type: USER, query: $q1, first: 1)`, with its text in `q1`.
 */
export const readLoginsOfEmails = (emails: readonly string[]) =>
  lookUpAll<(ActorNode | null)[][]>(
    'getAccountsForEmails',
    emails.map((email, i) => ({
      variables: { [`q${i}`]: ['String!', emailQuery(email)] },
      steps: [`e${i}: search(type: USER, query: $q${i}, first: 1)`, 'nodes as User'],
      // No picture is read here, so `avatarSize` must not be declared.
      fields: () => 'login',
    })),
  )

export interface CommitAuthorNode extends Record<'name' | 'email' | 'avatarUrl', string | null> {
  /** The account; null for an address that belongs to none. */
  user: { login: string } | null
}

/**
 * Name, address and picture come from the commit's author entry, which exists also without an
 * account; only `user` depends on one.
 */
export function readCommitAuthor(operation: string, name: RepositoryName, oid: string, avatarSize?: number) {
  const variables: TypedVariables = { oid: ['GitObjectID!', oid], ...sized(avatarSize) }
  const fields = 'name email avatarUrl(size: $avatarSize) user { login }'
  return lookUpIn<CommitAuthorNode>(name, operation, variables, ['object(oid: $oid) as Commit', 'author'], () => fields)
}

/**
 * `cursor` is undefined for the first page, and afterwards the end of the page before.
 */
export interface ListPage {
  first: number
  cursor: string | undefined
}

type People = PagedConnection<ActorNode>
const after = ({ cursor }: ListPage) => ({ cursor: ['String', cursor] }) as const
/**
 * The page size is written into the query, while the cursor travels as a variable. A size of 50
 * gives `organizations(first: 50, after: $cursor)`, so a query with this step must also declare
 * the variable from `after`.
 */
const listOf = (list: string, { first }: ListPage) => `${list}(first: ${first}, after: $cursor)`
const listFields: Selection = (abilities) =>
  `${pageInfoFields} nodes { id databaseId login name avatarUrl url ${emailField(abilities)} }`

export const readAssignableUsers = (name: RepositoryName, page: ListPage) =>
  lookUpIn<People>(name, 'getAccountsForRepo', after(page), [listOf('assignableUsers', page)], listFields)

export const readOrganizations = (page: ListPage) =>
  lookUp<People>('getOrgsForCurrentUser', after(page), ['viewer', listOf('organizations', page)], listFields)

/**
 * The organization is looked up below `viewer`, which finds only those that the token's owner
 * belongs to.
 */
export function readMembers(org: string, page: ListPage) {
  const steps = ['viewer', 'organization(login: $org)', listOf('membersWithRole', page)]
  return lookUp<People>('getOrgMember', { org: ['String!', org], ...after(page) }, steps, listFields)
}
