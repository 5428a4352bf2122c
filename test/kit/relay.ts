/*
 * Runs a small tunnel relay within the test process. A client first registers its public key over
 * `route`, which opens a session, and then logs in to the SSH server with the session's id as user
 * name and asks for a forward. From then on, sockets that reach the `entrance` server are piped
 * through that SSH connection. The maps of sessions and tokens are shared by the HTTP route, the
 * SSH login and the returned object, so a deleted session can't log in again.
 */
import { createPublicKey, hash, randomUUID, verify } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import ssh2, { type Connection } from 'ssh2'
import { formatOpenSshKey, generateKey, publicKeyBlob } from '#backend/server/tunnel/openssh-key.ts'
import type { AccountRoute } from './account-service.ts'

const consoleUrl = 'https://console.example'

/**
 * The maker's relay on loopback: an SSH server that takes the forward of port 80 without binding it. Put its `route` in
 * front of the account service's, which makes that the identity service.
 */
export async function startRelay() {
  const hostKey = generateKey()
  const sessions = new Map<string, { userId: string; blob: Buffer; keyFingerprint: string }>()
  const connectTokens = new Map<string, { userId: string; sessionId: string }>()
  const connections = new Set<Connection>()
  const forwards: Connection[] = []
  const sockets = new Set<Socket>()
  let dials = 0

  const ssh = new ssh2.Server({ hostKeys: [formatOpenSshKey(hostKey, 'relay')] }, (connection) => {
    connections.add(connection)
    // An `error` event without a listener would throw and end the test process; the tidying up is
    // done on `close`.
    connection.on('error', () => {})
    connection.on('close', () => {
      connections.delete(connection)
      if (forwards.includes(connection)) forwards.splice(forwards.indexOf(connection), 1)
    })
    connection.on('authentication', (attempt) => {
      // The key must be the very one registered for this session. Other methods are refused with
      // the hint that only `publickey` will do.
      if (attempt.method === 'publickey' && sessions.get(attempt.username)?.blob.equals(attempt.key.data)) {
        attempt.accept()
      } else attempt.reject(['publickey'])
    })
    connection.on('request', (accept, reject, name, { bindAddr, bindPort }) => {
      if (name !== 'tcpip-forward' || bindAddr !== '' || bindPort !== 80) return reject?.()
      forwards.push(connection)
      dials++
      accept?.()
    })
  })
  await once(ssh.listen(0, '127.0.0.1'), 'listening')

  const entrance = createServer((socket) => {
    sockets.add(socket.on('error', () => {}))
    // The newest forward wins, so a client that has dialled again gets the traffic even while its
    // old connection lingers.
    const connection = forwards.at(-1)
    if (!connection) return void socket.destroy()
    // The first two arguments repeat the address and port that the client asked to forward, by
    // which it finds the forward; the other two are the caller it is told of.
    connection.forwardOut('', 80, '203.0.113.7', 4711, (err, channel) => {
      if (err) return void socket.destroy()
      socket.pipe(channel.on('close', () => socket.destroy())).pipe(socket)
    })
  })
  await once(entrance.listen(0, '127.0.0.1'), 'listening')

  function register(userId: string, { publicKey, signature }: Record<'publicKey' | 'signature', string>) {
    const blob = Buffer.from(publicKey.split(' ')[1]!, 'base64')
    const keyFingerprint = `SHA256:${hash('sha256', blob, 'base64').replace(/=+$/, '')}`
    // An Ed25519 blob ends with the 32 bytes of the raw key, after the type's name and the length
    // fields, and a JWK wants just these as `x`.
    const x = blob.subarray(-32).toString('base64url')
    const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x } })
    // The signed text names both user and key, so a signature made for one user doesn't register
    // the key for another.
    const proof = Buffer.from(`orvane-tunnel-key-v1:${userId}:${keyFingerprint}`)
    if (!verify(null, proof, key, Buffer.from(signature, 'base64'))) return undefined
    const id = randomUUID()
    sessions.set(id, { userId, blob, keyFingerprint })
    const sshPort = (ssh.address() as AddressInfo).port
    return { id, url: `${id}.localhost`, sshHost: 'localhost', sshPort, shareUrl: `${consoleUrl}/share/${id}` }
  }

  const route: AccountRoute = ({ account, request: { method }, url, body }) => {
    if (!url.pathname.startsWith('/v1/tunnels')) return undefined
    // `/v1/tunnels` and `/v1/tunnels/` both leave an empty rest, which registers on a POST;
    // `/v1/tunnels/abc` leaves `abc`, the session's id on a DELETE.
    const rest = url.pathname.slice('/v1/tunnels/'.length)
    if (method === 'DELETE') return [sessions.delete(rest) ? 200 : 404]
    if (method === 'GET') {
      const own = [...sessions].filter(([, { userId }]) => userId === account.id)
      return [200, { tunnelSessions: own.map(([id, { keyFingerprint }]) => ({ id, keyFingerprint })) }]
    }
    if (rest === '') {
      const registered = register(account.id, body as never)
      return registered ? [200, registered] : [400, { message: 'The signature is wrong.' }]
    }
    const { token } = body as { token: string }
    const issued = connectTokens.get(token)
    // Deleted before the answer, so a second try with the same token gets 404.
    connectTokens.delete(token)
    return issued ? [200, { ...issued, callerUserId: issued.userId, scope: 'read' }] : [404]
  }

  // Both servers go on listening and the sessions stay, so a client can dial again with the id it
  // has.
  const cut = () => {
    for (const connection of connections) connection.end()
    for (const socket of sockets) socket.destroy()
  }

  return {
    route,
    sessions,
    /** The environment of a back end, beside `ORVANE_ACCOUNT_URL`. */
    env: {
      ORVANE_RELAY_URL: consoleUrl,
      ORVANE_RELAY_HOST_KEYS: `localhost ssh-ed25519 ${publicKeyBlob(hostKey.publicKey).toString('base64')}`,
    },
    /** Stands for the tunnel's public address. */
    origin: `http://127.0.0.1:${(entrance.address() as AddressInfo).port}`,
    /** The forwarded connections that stand now; `countDials` has all that ever stood. */
    countForwards: () => forwards.length,
    countDials: () => dials,
    /** What the console puts into a pairing link. It works once. */
    issueConnectToken(userId: string, sessionId: string): string {
      const token = randomUUID()
      connectTokens.set(token, { userId, sessionId })
      return token
    },
    cut,
    // Closing a server only stops new connections, so the open ones are cut first.
    [Symbol.dispose]() {
      cut()
      ssh.close()
      entrance.close()
    },
  }
}
