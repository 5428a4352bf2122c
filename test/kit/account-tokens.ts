/*
 * Keeps the provider tokens of the accounts in memory and answers the requests about them.
 * Everything works on one array per username, whose order has a meaning: within a provider the
 * earliest row is the primary. Rows come in through an upload or directly through add, and a test
 * reads them back with of.
 */
import type { AccountRoute } from './account-service.ts'

export interface CloudToken {
  tokenId: string
  provider: string
  domain: string
  type: string
  accessToken: string
  accountName?: string
}

/**
 * The provider tokens of the account service: `service.routes.push(tokens.route)`. It never merges rows, so an upload that
 * is sent twice shows. The first row of a provider is its primary.
 */
export function createAccountTokens() {
  const byAccount = new Map<string, CloudToken[]>()
  // Creates the list at first use and returns the stored array itself, so changes made to it last.
  const of = (username: string) => byAccount.getOrInsert(username, [])
  let count = 0

  function add(username: string, token: Omit<CloudToken, 'tokenId' | 'type'> & { type?: string }): CloudToken {
    // The id is set last, so one in the uploaded body is overridden, whereas an uploaded type
    // replaces "pat".
    const row = { type: 'pat', ...token, tokenId: `cloud-${++count}` }
    of(username).push(row)
    return row
  }

  const route: AccountRoute = ({ account: { username }, request: { method }, url, body }) => {
    const path = /^\/v1\/provider-tokens(?:\/tokens\/([^/]+)(\/primary|\/refresh)?)?$/.exec(url.pathname)
    if (!path) return undefined
    const [, tokenId, suffix] = path
    const rows = of(username)
    if (!tokenId && method === 'POST') return [201, { data: { tokenId: add(username, body as CloudToken).tokenId } }]
    if (!tokenId) {
      // The list hides the access token; a request for a single row does return it.
      const listed = rows.map(({ accessToken: _secret, ...row }) => row)
      const groups = [...Map.groupBy(listed, ({ provider }) => provider).values()]
      return [200, { data: groups.map(([first, ...secondaries]) => ({ ...first, secondaries })) }]
    }
    const row = rows.find((each) => each.tokenId === tokenId)
    if (!row) return [404]
    if (method === 'GET' || suffix === '/refresh') return [200, { data: row }]
    // Other methods take the row out. For a new primary it then goes back in at the front: making
    // b primary turns [a, b] into [b, a], while a DELETE ends with the removal.
    if (method === 'PUT') Object.assign(row, body)
    else rows.splice(rows.indexOf(row), 1)
    if (suffix === '/primary') rows.unshift(row)
    return [200]
  }

  return { route, of, add }
}
