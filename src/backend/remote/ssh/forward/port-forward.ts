import { endChild, hasExited } from '#backend/foundation/processes/kill.ts'
import { once } from '#common/collections/once.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { storedPasswordAskpass } from '../askpass/handles.ts'
import { buildPortForwardArgs } from '../command-line.ts'
import { resolveDialAlias } from '../dial-alias.ts'
import { startSsh } from '../run-ssh.ts'
import { cancelMasterForward } from './tunnel.ts'
import { waitForTunnelPort } from './wait-for-port.ts'

export interface PortForwardOptions {
  config: ConnectionConfig
  controlPath?: string | undefined
  localPort: number
  remotePort: number
  /** The target's address as the host sees it. */
  remoteHost?: string
  password?: string | undefined
  signal?: AbortSignal | undefined
  readyTimeoutMs?: number
  /** Called when the forward has ended by itself. A forward of a master connection doesn't report that. */
  onExit: (code: number | null) => void
}

const standardReadyMs = 15_000

/** Forwards a port of this machine to any address that the host reaches. */
export async function openPortForward({
  config,
  controlPath,
  localPort,
  remotePort,
  remoteHost = '127.0.0.1',
  password,
  signal,
  readyTimeoutMs = standardReadyMs,
  onExit,
}: PortForwardOptions): Promise<{ close(): Promise<void> }> {
  if (!config.sshHost) throw new Error('SSH port forward requires an SSH connection')
  const withPassword = controlPath === undefined && !!password
  const dialConfig = await resolveDialAlias(config, { signal, withPassword })
  const askpass = withPassword ? await storedPasswordAskpass(dialConfig, password, signal) : undefined

  const forward = { localPort, remoteHost, remotePort }
  const args = buildPortForwardArgs(dialConfig, forward, { askpass, controlPath })
  const child = startSsh(args, { askpass, signal, stdio: ['ignore', 'ignore', 'ignore'] })
  const close = once(async () => {
    if (controlPath !== undefined) await cancelMasterForward(dialConfig, controlPath, forward)
    // Until it is gone, it keeps the port.
    if (!hasExited(child)) {
      const gone = new Promise((resolve) => child.once('close', resolve))
      endChild(child)
      await gone
    }
    await askpass?.cleanup()
  })
  try {
    const muxHandoff = controlPath !== undefined
    await waitForTunnelPort(localPort, readyTimeoutMs, signal, child, { muxHandoff, hold: askpass?.prompts })
  } catch (err) {
    await close()
    throw askpass?.prompts.abortReason() ?? err
  }

  let isClosing = false
  const leave = (code: number | null) => {
    if (!isClosing) void close().then(() => onExit(code))
  }
  child.on('error', () => {})
  if (controlPath === undefined) {
    if (child.exitCode !== null) leave(child.exitCode)
    else child.once('exit', leave)
  }
  return {
    close() {
      isClosing = true
      return close()
    },
  }
}
