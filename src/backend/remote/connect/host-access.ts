import { once } from '#common/collections/once.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { createPosixHost, createWindowsHost } from '../install/host-system.ts'
import type { StopOptions } from '../install/posix/running-server.ts'
import { storedPasswordAskpass } from '../ssh/askpass/handles.ts'
import { resolveDialAlias } from '../ssh/dial-alias.ts'
import type { DialConfig } from '../ssh/dial-config.ts'
import { explainSshFailure } from '../ssh/ssh-errors.ts'
import { SshCommandExecutor } from '../ssh/ssh-executor.ts'
import { detectWindows } from './detect-windows.ts'

/** Access to a host outside of a connect: the settings need it to stop what runs there or to clean up. */
export interface HostAccess {
  executor: SshCommandExecutor
  windows: boolean
  /** `folderName` lies below the home folder. */
  stopServer(folderName: string, options: StopOptions): Promise<void>
  release(): Promise<void>
}

export async function openHostAccess(
  config: ConnectionConfig,
  { password }: { password?: string } = {},
): Promise<HostAccess> {
  if (!config.sshHost) throw new Error('Not an SSH or WSL connection')
  const askpass = await storedPasswordAskpass(config, password)
  const release = once(async () => askpass?.cleanup())
  let dialConfig: DialConfig = config
  try {
    dialConfig = await resolveDialAlias(config, { withPassword: !!password })
    const executor = new SshCommandExecutor(dialConfig, askpass)
    const windows = await detectWindows(executor)
    return {
      executor,
      windows,
      stopServer(remoteDirName, options) {
        const host = windows
          ? createWindowsHost(executor, { dialConfig, askpass, signal: undefined, remoteDirName })
          : createPosixHost(executor, remoteDirName)
        return host.stop(options)
      },
      release,
    }
  } catch (err) {
    await release()
    if (err instanceof Error) err.message = explainSshFailure(err.message, askpass, dialConfig)
    throw err
  }
}
