/*
 * Builds the set of factories from which host links get their SSH parts, by binding the functions
 * of the neighbouring modules to one interface. The askpass factories share one `exec`, and both
 * tunnel openers share one `waitForHealth`. Nothing is started or kept here until a factory is
 * called.
 */
import { connectAnswersAskpass, masterAskpass, passwordAskpass, sessionAnswersAskpass } from '../askpass/handles.ts'
import { promptingAskpass } from '../askpass/prompting-askpass.ts'
import { resolveDialAlias } from '../dial-alias.ts'
import { openProbeTunnel, openSshTunnel } from '../forward/tunnel.ts'
import { hasMasterSupport, isMasterAlive, isMasterAnswering, startMasterConnection } from '../master-connection.ts'
import { runSsh } from '../run-ssh.ts'
import type { WaitForRemoteHealth } from '#backend/remote/server-health.ts'
import type { HostLinkFactories } from './host-link.ts'

export interface SshFactoryPorts extends Pick<
  HostLinkFactories,
  'canPrompt' | 'retargetForward' | 'readHints' | 'saveHints'
> {
  /**
   * Taken out of the ports before they are spread, so it reaches the tunnel openers but not the
   * returned object.
   */
  waitForHealth: WaitForRemoteHealth
}

/** Creates links with the system's own OpenSSH programs. */
export function createSshFactories({ waitForHealth, ...ports }: SshFactoryPorts): HostLinkFactories {
  const exec = runSsh
  return {
    ...ports,
    hasMaster: hasMasterSupport,
    resolveDialAlias: (config, withPassword, signal) => resolveDialAlias(config, { withPassword, signal }),
    prepareAskpass: (password, target) => passwordAskpass(password, { target, exec }),
    prepareConnectAnswersAskpass: (target, { password, passphrases, memory }) =>
      connectAnswersAskpass({ target, exec, storedPassword: password, sessionPassphrases: passphrases, memory }),
    prepareSessionAnswersAskpass: (target, { password, passphrases }) =>
      sessionAnswersAskpass({ target, exec, storedPassword: password, sessionPassphrases: passphrases }),
    prepareMasterAskpass: (password, target) => masterAskpass({ password, target, exec }),
    // `prompting` is spread first, so the target, runner and secrets named after it win over
    // fields of the same name.
    preparePromptingAskpass: (target, { password, passphrases }, prompting) =>
      promptingAskpass({
        ...prompting,
        target,
        exec,
        connectionName: target.name,
        storedPassword: password,
        sessionPassphrases: passphrases,
      }),
    isMasterAlive,
    isMasterAnswering,
    startMaster: startMasterConnection,
    openTunnel: (config, daemonPort, askpass, controlPath, signal) =>
      openSshTunnel(config, daemonPort, askpass, controlPath, 'no-command', signal, waitForHealth),
    // The health check must come last: a caller that passed fewer arguments would shift it into an
    // earlier parameter's place.
    openProbeTunnel: (...connection) => openProbeTunnel(...connection, waitForHealth),
  }
}
