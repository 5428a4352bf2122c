/** What the kinds of connections tell apart by. */
interface ConnectionTarget {
  sshHost?: string
  sshUser?: string
  sshPort?: number
  sshAlias?: string
  wslDistro?: string
}

/** What a kind of connection allows. Ask this table instead of the kind. */
export interface ConnectionKindTraits {
  /** How commands reach the host. */
  hostAccess: 'ssh' | 'wsl' | 'none'
  offersCleanupWithoutKnownHosts: boolean
  /** The host's paths can be opened from Windows, below `\\wsl$`. */
  pathsReachableFromWindowsShell: boolean
  /** An editor reaches the host only through an alias in the configuration of SSH. */
  editorNeedsSshConfigAlias: boolean
  serverKey(target: ConnectionTarget): string | undefined
  /** Whether another program that names a host means this one. @uncalled */
  matchesHandoffName(target: ConnectionTarget, name: string | undefined): boolean
}

export type ConnectionType = 'ssh' | 'wsl' | 'loopback' | 'local-daemon'

export const defaultSshPort = 22

/** A server on this machine itself. */
const ownMachine: ConnectionKindTraits = {
  hostAccess: 'none',
  offersCleanupWithoutKnownHosts: false,
  pathsReachableFromWindowsShell: false,
  editorNeedsSshConfigAlias: false,
  serverKey: () => undefined,
  matchesHandoffName: () => false,
}

export const connectionKinds: Readonly<Record<ConnectionType, ConnectionKindTraits>> = {
  wsl: {
    hostAccess: 'wsl',
    offersCleanupWithoutKnownHosts: true,
    pathsReachableFromWindowsShell: true,
    editorNeedsSshConfigAlias: false,
    serverKey: ({ wslDistro }) => (wslDistro ? `wsl:${wslDistro.toLowerCase()}` : undefined),
    matchesHandoffName: ({ wslDistro }, name) => !!name && name === wslDistro,
  },
  ssh: {
    hostAccess: 'ssh',
    offersCleanupWithoutKnownHosts: false,
    pathsReachableFromWindowsShell: false,
    editorNeedsSshConfigAlias: true,
    serverKey: ({ sshHost, sshUser = '', sshPort = defaultSshPort }) =>
      sshHost ? `ssh:${sshHost.toLowerCase()}|${sshUser}|${sshPort}` : undefined,
    matchesHandoffName: ({ sshHost, sshAlias }, name) => !!name && (name === sshHost || name === sshAlias),
  },
  loopback: ownMachine,
  'local-daemon': ownMachine,
}

export const isConnectionType = (value: unknown): value is ConnectionType =>
  typeof value === 'string' && Object.hasOwn(connectionKinds, value)
