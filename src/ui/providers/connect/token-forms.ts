import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'

export interface TokenForm {
  /** The address of a service that has a single one. Else the person tells where it lies. */
  domain?: string
  /** What a person's own address looks like. */
  example?: string
  /** Makes the address of a connection that keeps only the name of its place on a public service. */
  addressOf?: (resourceName: string) => string
  /** What goes before the token. */
  prefix?: 'email' | 'apiKey'
  /** Where tokens are made. `address` ends without a slash. */
  tokenPage: (address: string) => string
  /** What the token has to allow. */
  scopes: readonly string[]
  /** What else may keep a token from showing anything. */
  accessHint?: PlainMessageKey
}

const githubScopes = ['repo', 'read:user', 'user:email', 'read:org']
const gitlabScopes = ['api', 'read_user', 'read_repository']
const azureScopes = [
  'Code (read & write)',
  'Work items (read)',
  'Project and team (read)',
  'User profile (read)',
  // Tells the person's teams, which reviews are asked of too.
  'Identity (read)',
]
const bitbucketScopes = [
  ...['user', 'workspace', 'repository', 'pullrequest', 'issue'].map((what) => `read:${what}:bitbucket`),
  // Git pushes with the token, too.
  'write:repository:bitbucket',
]
const atlassianTokens = () => 'https://id.atlassian.com/manage-profile/security/api-tokens'

const githubPage = (address: string) =>
  `${address}/settings/tokens/new?description=Orvane&scopes=${githubScopes.join()}`
const gitlabPage = (address: string) =>
  `${address}/-/user_settings/personal_access_tokens?name=Orvane&scopes=${gitlabScopes.join()}`
const azurePage = (address: string) => `${address}/_usersSettings/tokens`

/** What it takes to connect a provider with a personal token. */
export const tokenForms: Partial<Record<ProviderId, TokenForm>> = {
  github: {
    domain: 'https://github.com',
    tokenPage: githubPage,
    scopes: githubScopes,
    accessHint: 'providers.connect.singleSignOn',
  },
  githubEnterprise: { example: 'https://github.example.com', tokenPage: githubPage, scopes: githubScopes },
  gitlab: { domain: 'https://gitlab.com', tokenPage: gitlabPage, scopes: gitlabScopes },
  gitlabSelfHosted: { example: 'https://gitlab.example.com', tokenPage: gitlabPage, scopes: gitlabScopes },
  azure: {
    example: 'https://dev.azure.com/my-organization',
    addressOf: (organization) => `https://dev.azure.com/${organization}`,
    tokenPage: azurePage,
    scopes: azureScopes,
  },
  azureDevopsServer: { example: 'https://tfs.example.com/tfs', tokenPage: azurePage, scopes: azureScopes },
  bitbucket: {
    domain: 'https://bitbucket.org',
    prefix: 'email',
    tokenPage: atlassianTokens,
    scopes: bitbucketScopes,
  },
  bitbucketServer: {
    example: 'https://bitbucket.example.com',
    tokenPage: (address) => `${address}/plugins/servlet/access-tokens/manage`,
    scopes: ['PROJECT_READ', 'REPO_WRITE'],
  },
  jira: {
    example: 'https://my-site.atlassian.net',
    addressOf: (site) => `https://${site}`,
    prefix: 'email',
    tokenPage: atlassianTokens,
    scopes: [],
  },
  jiraServer: {
    example: 'https://jira.example.com',
    tokenPage: (address) => `${address}/secure/ViewProfile.jspa`,
    scopes: [],
  },
  linear: {
    domain: 'https://linear.app',
    tokenPage: (address) => `${address}/settings/account/security`,
    scopes: ['read'],
  },
  trello: {
    domain: 'https://trello.com',
    prefix: 'apiKey',
    tokenPage: (address) => `${address}/power-ups/admin`,
    scopes: ['read'],
  },
}
