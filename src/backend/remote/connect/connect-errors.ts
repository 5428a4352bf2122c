import { withDetails } from '../command-errors.ts'

/** Somebody stopped the server on purpose, and this connect must not start it again. */
export class RemoteServerStoppedError extends Error {
  override readonly name = 'RemoteServerStoppedError'

  constructor(host: string) {
    super(`The server on ${host} was stopped on purpose. Start it again to connect.`)
  }
}

/** The server doesn't even answer on its own host. */
export class RemoteServerNotRespondingError extends Error {
  override readonly name = 'RemoteServerNotRespondingError'

  constructor() {
    super(notResponding)
  }
}

/** The server answers on its host, but the SSH server refuses to forward connections to it. */
export class RemoteForwardingRefusedError extends Error {
  override readonly name = 'RemoteForwardingRefusedError'

  constructor(sshStderr: string) {
    super(withDetails(forwardingRefused, sshStderr))
  }
}

/**
 * Another forward already uses our local port. We pick a free one when the tunnel begins, so the other forward comes
 * from the person's own SSH configuration.
 */
export class ForwardedPortTakenError extends Error {
  override readonly name = 'ForwardedPortTakenError'

  constructor(sshStderr: string) {
    super(withDetails(forwardedPortTaken, sshStderr))
  }
}

/** A connection that is valid, but of a kind that this desktop can't make. */
export class UnsupportedConnectionError extends Error {
  override readonly name = 'UnsupportedConnectionError'

  constructor(type: string) {
    super(`Orvane can't open connections of the type "${type}".`)
  }
}

/** Nobody is signed in here, and a server on another machine works with this desktop's sign-in. */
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

/** Whether a failure is `RemoteServerNotRespondingError`, also where only its message is left. */
export const saysNotResponding = (message: string): boolean => message.includes(notResponding)
export const saysForwardingRefused = (message: string): boolean => message.includes(forwardingRefused)
export const saysWslRelayUnreachable = (message: string): boolean => message.includes(relayUnreachable)
