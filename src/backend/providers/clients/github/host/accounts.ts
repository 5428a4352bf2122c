/** People: who asks, who wrote a commit, and whose an address is. */
import type { ActorNode, Connection, PagedConnection } from '../model/nodes.ts'
import { emailField, pageInfoFields, select, type GitHubAbilities } from '../model/selections.ts'
import { lookUp, lookUpEach, lookUpInRepository, type RepositoryName } from './read.ts'

export const accountFieldNames = ['name', 'email', 'avatarUrl', 'url'] as const
export type AccountFieldName = (typeof accountFieldNames)[number]

/** The size of the picture is the variable `avatarSize`. */
function userFields(abilities: GitHubAbilities, names: readonly AccountFieldName[] = accountFieldNames): string {
  const selections = {
    name: 'name',
    email: emailField(abilities),
    avatarUrl: 'avatarUrl(size: $avatarSize)',
    url: 'url',
  }
  return select('id databaseId login', ...names.map((name) => selections[name]))
}

const sized = (avatarSize: number | undefined) => ({ avatarSize: ['Int', avatarSize] }) as const

/** An address is anybody's text. With a qualifier in it, it would find a user of the author's choice. */
const emailQuery = (email: string): string =>
  `in:email ${/[\s:"]/.test(email) ? `"${email.replace(/["\\]/g, '')}"` : email}`

export const readViewer = (
  operation: string,
  { avatarSize, fields = accountFieldNames }: { avatarSize?: number; fields?: readonly AccountFieldName[] },
) =>
  lookUp<ActorNode>(
    operation,
    // GitHub refuses a query with a variable that nothing uses.
    fields.includes('avatarUrl') ? sized(avatarSize) : {},
    (abilities) => `viewer { ${userFields(abilities, fields)} }`,
    'viewer',
  )

export const readUser = (username: string, avatarSize?: number) =>
  lookUp<ActorNode>(
    'getUserForUsername',
    { username: ['String!', username], ...sized(avatarSize) },
    (abilities) => `user(login: $username) { ${userFields(abilities)} }`,
    'user',
  )

export const readUserOfEmail = (email: string, avatarSize?: number) =>
  lookUp<Connection<ActorNode>>(
    'getAccountForEmail',
    { query: ['String!', emailQuery(email)], ...sized(avatarSize) },
    (abilities) => `search(type: USER, query: $query, first: 1) { nodes { ... on User { ${userFields(abilities)} } } }`,
    'search',
  )

export const readLoginsOfEmails = (emails: readonly string[]) =>
  lookUpEach<string, Connection<ActorNode>>(emails, {
    operation: 'getAccountsForEmails',
    what: 'accounts of e-mail addresses',
    alias: 'e',
    variables: (email, i) => ({ [`q${i}`]: ['String!', emailQuery(email)] }),
    select: (_, i) => `search(type: USER, query: $q${i}, first: 1) { nodes { ... on User { login } } }`,
  })

export interface CommitAuthorNode extends Record<'name' | 'email' | 'avatarUrl', string | null> {
  /** Nobody's, for an address that belongs to no account. */
  user: { login: string } | null
}

export const readCommitAuthor = (operation: string, name: RepositoryName, oid: string, avatarSize?: number) =>
  lookUpInRepository<{ author?: CommitAuthorNode | null }>(
    name,
    operation,
    { oid: ['GitObjectID!', oid], ...sized(avatarSize) },
    'object(oid: $oid) { ... on Commit { author { name email avatarUrl(size: $avatarSize) user { login } } } }',
    'object',
  )

export interface ListPage {
  first: number
  cursor: string | undefined
}

const people = ({ first }: ListPage, fields: string) =>
  `(first: ${first}, after: $cursor) { ${pageInfoFields} nodes { ${fields} } }`

const personFields = (abilities: GitHubAbilities) =>
  select('id databaseId login name avatarUrl url', emailField(abilities))

export const readAssignableUsers = (name: RepositoryName, page: ListPage) =>
  lookUpInRepository<PagedConnection<ActorNode>>(
    name,
    'getAccountsForRepo',
    { cursor: ['String', page.cursor] },
    (abilities) => `assignableUsers${people(page, personFields(abilities))}`,
    'assignableUsers',
  )

export const readOrganizations = (page: ListPage) =>
  lookUp<PagedConnection<ActorNode>>(
    'getOrgsForCurrentUser',
    { cursor: ['String', page.cursor] },
    (abilities) => `viewer { organizations${people(page, personFields(abilities))} }`,
    'viewer',
    'organizations',
  )

export const readMembers = (org: string, page: ListPage) =>
  lookUp<PagedConnection<ActorNode>>(
    'getOrgMember',
    { org: ['String!', org], cursor: ['String', page.cursor] },
    (abilities) => `viewer { organization(login: $org) { membersWithRole${people(page, personFields(abilities))} } }`,
    'viewer',
    'organization',
    'membersWithRole',
  )
