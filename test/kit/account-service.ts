/*
 * Runs an account service on loopback that keeps its accounts and login codes in memory. A login
 * takes three steps: addAccount yields a token, signInAt turns a login address and that token into
 * a code, and the back end exchanges the code for the token. Other requests are matched to an
 * account by their bearer token and then offered to the routes in order. Tests can extend the
 * routes array while the server runs, since it is read anew for each request.
 */
import { hash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

/**
 * Routes get this object itself, not a copy, so what they write to it is there for the next
 * request.
 */
export interface StandInAccount {
  id: string
  username: string
  email: string
  organizations: { id: string; name: string; role?: string; isDefault?: boolean }[]
  /** Absent until it was written once. */
  userData?: unknown
}

/**
 * The body is already parsed here, because a request's stream can be read just once.
 */
export interface AccountRequest {
  account: StandInAccount
  request: IncomingMessage
  url: URL
  body: unknown
}

/** Answers a status and a JSON body, or nothing for a request that is not its own. */
export type AccountRoute = (request: AccountRequest) => Answer | undefined | Promise<Answer | undefined>
type Answer = [status: number, body?: unknown]

/** The maker's account service on loopback. Give its `url` to a back end as `ORVANE_ACCOUNT_URL`. */
export async function startAccountService() {
  const accounts = new Map<string, StandInAccount>()
  // Keyed by the code; the challenge is kept until the exchange, where the verifier is checked
  // against it.
  const codes = new Map<string, { token: string; challenge: string | null }>()
  /** The first that answers wins; tests put theirs in front. */
  const routes: AccountRoute[] = [answerAboutAccount]
  const requests: string[] = []

  async function answer(request: IncomingMessage): Promise<Answer> {
    const url = new URL(request.url!, 'http://localhost')
    const body: unknown = JSON.parse((await text(request)) || 'null')
    // Noted before any check, so refused requests are in the list too, for example as "GET /user".
    requests.push(`${request.method} ${url.pathname}`)
    // Comes before the bearer check, as the caller has no token until this is answered.
    if (url.pathname === '/oauth/token') {
      const { code, codeVerifier } = body as { code: string; codeVerifier: string }
      const issued = codes.get(code)
      // Deleted before the verifier is compared, so a code is used up by a failed exchange as
      // well.
      codes.delete(code)
      // The challenge must be the base64url SHA-256 of the verifier, as in PKCE. An unknown code
      // or a login address without a challenge can't match and gets 400.
      return issued?.challenge === hash('sha256', codeVerifier, 'base64url')
        ? [200, { accessToken: issued.token }]
        : [400]
    }
    const account = accounts.get(request.headers.authorization?.replace('Bearer ', '') ?? '')
    if (!account) return [401]
    for (const route of routes) {
      const answered = await route({ account, request, url, body })
      if (answered) return answered
    }
    return [404]
  }

  const server = createServer(async (request, response) => {
    // An answer without a body is sent as an empty object, so the client can parse JSON in every
    // case.
    const [status, body = {}] = await answer(request)
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  })
  // Port 0 lets the system pick a free port, which is known once the server listens; the url below
  // depends on that.
  await once(server.listen(0, '127.0.0.1'), 'listening')

  /** Answers a token of a new account of that name. */
  function addAccount(username: string, more: Partial<StandInAccount> = {}): string {
    const token = `account-token-${randomUUID()}`
    // The name "ada" gives the id "id-ada". What is passed in more comes last and so replaces
    // these defaults.
    accounts.set(token, {
      id: `id-${username}`,
      username,
      email: `${username}@example.com`,
      organizations: [],
      ...more,
    })
    return token
  }

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    routes,
    addAccount,
    revoke: (token: string) => void accounts.delete(token),
    /** What the website shows to whoever opened the login address and signed in to the token's account. */
    signInAt(loginUrl: string, token: string): string {
      const code = randomUUID()
      codes.set(code, { token, challenge: new URL(loginUrl).searchParams.get('code_challenge') })
      return code
    },
    [Symbol.dispose]() {
      // close alone takes no new connections but leaves busy ones open, so those are ended as
      // well.
      server.close()
      server.closeAllConnections()
    },
  }
}

function answerAboutAccount({ account, request, url, body }: AccountRequest): Answer | undefined {
  const { id, username, email, organizations } = account
  switch (`${request.method} ${url.pathname}`) {
    case 'GET /user':
      return [200, { id, username, email, name: username, status: 'active' }]
    case 'GET /user/organizations':
      // The roles are left out here and served by GET /roles, where an organization without a role
      // gets no entry.
      return [200, organizations.map(({ role: _role, ...organisation }) => organisation)]
    case 'GET /roles':
      return [200, organizations.flatMap(({ id: organizationId, role }) => (role ? [{ organizationId, role }] : []))]
    case 'GET /v1/user-data':
      // Compares with undefined, so a stored null counts as written and is not a 404.
      return account.userData === undefined ? [404] : [200, { data: { data: account.userData } }]
    case 'POST /v1/user-data':
      account.userData = (body as { data: unknown }).data
      return [200]
    case 'POST /v1/connect-links':
      return [200, { url: `https://account.example/connect/${(body as { providerId: string }).providerId}` }]
    case 'GET /v1/ai-credits':
      // Credits are answered just for an organization that the account belongs to. Node gives
      // header names in lower case.
      return organizations.some((each) => each.id === request.headers['qm-org-id'])
        ? [200, { data: { own: { limit: 1000, used: 250 } } }]
        : [404]
    case 'GET /v1/feature-flags':
      return [200, { flags: [{ key: 'new-start', enabled: true, variant: username }] }]
    // Nothing returned means that the next route is asked.
    default:
      return undefined
  }
}
