import { withDetails } from '../command-errors.ts'

/** Somebody stopped the server on purpose, and this connect was not to start it again. */
export class RemoteServerStoppedError extends Error {
  override readonly name = 'RemoteServerStoppedError'

  constructor(host: string) {
    super(`The server on ${host} was stopped on purpose. Start it again to connect.`)
  }
}

/** Not even on its own host. */
export class RemoteServerNotRespondingError extends Error {
  override readonly name = 'RemoteServerNotRespondingError'

  constructor() {
    super(notResponding)
  }
}

/** The server is well, but the SSH server lets nobody through to it. */
export class RemoteForwardingRefusedError extends Error {
  override readonly name = 'RemoteForwardingRefusedError'

  constructor(sshStderr: string) {
    super(withDetails(forwardingRefused, sshStderr))
  }
}

/** Ours is free when the tunnel begins, so it is one of the person's own. */
export class ForwardedPortTakenError extends Error {
  override readonly name = 'ForwardedPortTakenError'

  constructor(sshStderr: string) {
    super(withDetails(forwardedPortTaken, sshStderr))
  }
}

/** A connection that is valid, but that nothing here can make. */
export class UnsupportedConnectionError extends Error {
  override readonly name = 'UnsupportedConnectionError'

  constructor(type: string) {
    super(`Orvane can't open connections of the type "${type}".`)
  }
}

/** A server on another machine works with this desktop's sign-in, and there is none. */
export class MissingLocalAuthTokenError extends Error {
  override readonly name = 'MissingLocalAuthTokenError'

  constructor() {
    super('Sign in here first: the server on the other machine uses your account.')
  }
}

export class WslRelayUnreachableError extends Error {
  override readonly name = 'WslRelayUnreachableError'

  constructor() {
    super(relayUnreachable)
  }
}

const relayUnreachable =
  'Nothing inside the WSL distribution leads to the server there. Restart the distribution and try again'
const notResponding = 'The server runs on the host but does not answer. Restart it, or look into its log there'
const forwardedPortTaken =
  'Your SSH configuration forwards a port with each connection to this host, and the port is taken. Remove the forward or end what uses the port, then connect again'
const forwardingRefused =
  'The SSH server of the host refuses to forward ports. Allow it in its sshd_config (AllowTcpForwarding yes), then connect again'

/** Also of a failure that came as a text. */
export const saysNotResponding = (message: string): boolean => message.includes(notResponding)
export const saysForwardingRefused = (message: string): boolean => message.includes(forwardingRefused)
export const saysWslRelayUnreachable = (message: string): boolean => message.includes(relayUnreachable)
