export const gitHubApiUrl = 'https://api.github.com'

/** Whether an API base is GitHub's own service. Every other one is an Enterprise Server. */
export const isGitHubCloud = (baseUrl: string | undefined): boolean =>
  baseUrl === undefined || URL.parse(baseUrl)?.origin === gitHubApiUrl

/**
 * Headers with the version of the REST API. The endpoints for stacks and for asynchronous merges answer only to
 * requests that name one.
 */
export const versionedRestHeaders = { accept: 'application/vnd.github+json', 'x-github-api-version': '2022-11-28' }

/** Makes GitHub answer node ids in their current format. */
export const nextGlobalIdHeader = { 'x-github-next-global-id': '1' }

export interface NoReplyEmail {
  /** The host name of the installation. */
  authority: string
  login: string
  userId?: string
}

/** Reads `123+ada@users.noreply.github.com`, and the older form without the id. */
export function parseNoReplyEmail(email: string): NoReplyEmail | undefined {
  const [, userId, login, authority] = /^(?:(\d+)\+)?([\w-]+(?:\[bot\])?)@users\.noreply\.(.+)$/i.exec(email) ?? []
  return login && authority ? { authority: authority.toLowerCase(), login, userId } : undefined
}

/** Whether a revision is the id of a commit. All zeros stand for changes that aren't committed yet. */
export const isCommitId = (revision: string): boolean => /^(?!0+$)[\da-f]{40}$/i.test(revision)
