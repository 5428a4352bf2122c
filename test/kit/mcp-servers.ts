import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import type { McpServerSpec } from '#common/agents/mcp-servers.ts'

/** The protocol's own reference server. Among its tools is `echo`. */
export const referenceServer = {
  transport: 'stdio',
  command: process.execPath,
  args: [fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'))],
  env: {},
} satisfies McpServerSpec

/** A remote server that wants a sign-in, and is its own authorisation server: it lets in whoever asks. */
export async function serveGuardedMcp() {
  const token = 'token-of-the-guarded-server'
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, origin())
    const json = (body: object, status = 200) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    void text(request).then((sent) => {
      if (pathname.includes('oauth-protected-resource'))
        return json({ resource: `${origin()}/mcp`, authorization_servers: [origin()] })
      if (pathname.includes('oauth-authorization-server')) {
        return json({
          issuer: origin(),
          authorization_endpoint: `${origin()}/authorize`,
          token_endpoint: `${origin()}/token`,
          registration_endpoint: `${origin()}/register`,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
        })
      }
      if (pathname === '/register') return json({ ...JSON.parse(sent), client_id: 'client' }, 201)
      if (pathname === '/token') return json({ access_token: token, token_type: 'Bearer', expires_in: 3600 })
      if (pathname === '/authorize') {
        const location = `${searchParams.get('redirect_uri')}?code=code&state=${searchParams.get('state')}`
        return response.writeHead(302, { location }).end()
      }
      if (pathname !== '/mcp') return json({}, 404)
      if (request.headers.authorization !== `Bearer ${token}`) {
        response.setHeader(
          'www-authenticate',
          `Bearer resource_metadata="${origin()}/.well-known/oauth-protected-resource"`,
        )
        return json({ error: 'invalid_token', got: request.headers['x-team'] }, 401)
      }
      if (request.method !== 'POST') return json({}, 405)
      const { id, method, params } = JSON.parse(sent)
      if (id === undefined) return response.writeHead(202).end()
      const greeting = {
        protocolVersion: params?.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: 'guarded', version: '1' },
      }
      const result = { initialize: greeting, 'tools/list': { tools: [] } }[method as string]
      return json({
        jsonrpc: '2.0',
        id,
        ...(result ? { result } : { error: { code: -32601, message: 'No such method' } }),
      })
    })
  })
  const origin = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `${origin()}/mcp`,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections()
      await server[Symbol.asyncDispose]()
    },
  }
}
