import { rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import {
  unknownRemains,
  type CleanupOptions,
  type CleanupOutcome,
  type CleanupRunResult,
  type DaemonUsageProbe,
  type KeyUndoReport,
  type RemovalReport,
} from '#common/remote/cleanup-report.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { KeyInstallResult, RemovalOptions } from '#common/remote/remote-bridge.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { saveWithKnownHosts } from '#backend/remote/ssh/known-hosts.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createHostCleanup, type HostCleanup, type JoinHost } from './cleanup/host-cleanup.ts'
import { readDesktopId } from './desktop-id.ts'
import { editorHostsFile, replaceEditorSshBlock } from './files/editor-ssh-config.ts'
import { removeGeneratedSshKey } from './keys/generated-keys.ts'
import { createSavedConfigs, type SavedConfigs } from './saved-configs.ts'
import { installSshKeyWithPassword } from './setup/key-setup.ts'
import { testSshConnection } from './setup/test-connection.ts'

export interface SavedHostsOptions {
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  dataDir: string
  home: string
  /** The folder of this profile's servers, below the home folders of hosts. */
  remoteDirName: string
  /** Windows are to read the saved connections again. */
  onChanged: () => void
  /** The password that the person typed for the connection in this run. */
  sessionPasswordOf: (id: string) => string | undefined
  joinHost: JoinHost
  /** Lets go of the host before its connection goes: windows that show it return to this computer. */
  leaveHost: (id: string) => Promise<void>
}

/** The person's hosts: what is saved of them here, and what we left on them. */
export interface SavedHosts {
  saved: SavedConfigs
  cleanup: HostCleanup
  /** The id by which hosts know this profile of this computer. */
  desktopId: string
  /** Leaves the host itself as it is. */
  remove(id: string): Promise<void>
  saveWithHostKey(config: ConnectionConfig, hostKeys: string): Promise<void>
  /** Whether the host lets us in to take a key back. */
  previewKeyCleanup(config: ConnectionConfig, password: string | undefined): Promise<{ warning?: string }>
  /** What the host's server runs. */
  probeUsage(config: ConnectionConfig, password: string | undefined): Promise<DaemonUsageProbe>
  setUpKey(config: ConnectionConfig, password: string): Promise<KeyInstallResult>
  /** Takes back a key that was set up and doesn't let in. */
  undoKeySetup(config: ConnectionConfig, password: string | undefined): Promise<KeyUndoReport>
  /** The connection goes, and its key with it, only when nothing is left of what was to go. */
  removeWithCleanup(id: string, options: RemovalOptions, password: string | undefined): Promise<RemovalReport>
}

export function createSavedHosts(options: SavedHostsOptions): SavedHosts {
  const { db, dataDir, home, remoteDirName, sessionPasswordOf, joinHost, leaveHost } = options
  const desktopId = readDesktopId(db)
  const saved = createSavedConfigs(options)
  const cleanup = createHostCleanup({ desktopId, joinHost })
  const keyHome = { home, desktopId }

  /** Whether another connection to the same account has this one's key. */
  const isKeyShared = ({ id, sshIdentityFile }: ConnectionConfig) =>
    !!sshIdentityFile && saved.getSaved().some((other) => other.id !== id && other.sshIdentityFile === sshIdentityFile)
  const sharedKey: CleanupOutcome = {
    status: 'skipped',
    warning: 'The key stays, since another saved host signs in with it.',
  }

  async function remove(id: string): Promise<void> {
    await leaveHost(id)
    // Editors know the host by it.
    await replaceEditorSshBlock(editorHostsFile(dataDir), id)
    saved.remove(id)
  }

  /** The key goes last: without it nobody could take back what is left. */
  async function cleanUpHost(
    config: ConnectionConfig,
    { remoteUninstall, forceRemoteUninstall, remoteAuthorizedKeys, keepsKey }: RemovalOptions & { keepsKey: boolean },
    password: string | undefined,
  ): Promise<RemovalReport> {
    const run = (step: Partial<CleanupOptions>) =>
      cleanup.runCleanup(
        config,
        { authorizedKeys: false, uninstall: false, forceUninstall: false, ...step },
        password,
        remoteDirName,
      )
    let report: CleanupRunResult = {}
    if (remoteUninstall) {
      report = await run({ uninstall: true, forceUninstall: forceRemoteUninstall })
      const { server, data, processes } = report.remains ?? unknownRemains
      if ([server, data, processes].some((part) => part !== 'gone')) {
        return { ...report, isRemoved: false, remains: report.remains ?? unknownRemains }
      }
    }
    const takesKey = remoteAuthorizedKeys && !keepsKey
    if (takesKey) report = { ...report, ...(await run({ authorizedKeys: true })) }
    const remains = report.remains ?? (await cleanup.look(config, password, remoteDirName))
    return { ...report, remains, isRemoved: !takesKey || remains.key === 'gone' }
  }

  return {
    saved,
    cleanup,
    remove,
    desktopId,

    async saveWithHostKey(config, hostKeys) {
      const file = { id: config.id, raw: hostKeys, userDataPath: dataDir }
      await saveWithKnownHosts(file, async (knownHostsPath) => saved.save({ ...config, knownHostsPath }))
    },

    async previewKeyCleanup(config, password) {
      if (config.type !== 'ssh') return {}
      const live = await joinHost(config)
      if (live) {
        await live.release()
        return {}
      }
      const { ok, stderr } = await testSshConnection(config, password ? { password } : {})
      return ok ? {} : { warning: stderr }
    },
    probeUsage: (config, password) => cleanup.probeRemoteDaemonUsage(config, password, remoteDirName),
    setUpKey: (config, password) => installSshKeyWithPassword(config, password, keyHome),

    async undoKeySetup(config, password) {
      if (isKeyShared(config)) return { authorizedKeys: sharedKey, localKey: sharedKey }
      const { sshIdentityFile: _refused, ...withoutKey } = config
      const authorizedKeys = await cleanup.removeAuthorizedKeyOverSsh(password ? withoutKey : config, password)
      return { authorizedKeys, localKey: await removeGeneratedSshKey(config, keyHome) }
    },

    async removeWithCleanup(id, chosen, password = sessionPasswordOf(id)) {
      const config = saved.getSaved().find((each) => each.id === id)
      if (!config) return { isRemoved: true, remains: unknownRemains }
      const keepsKey = isKeyShared(config)
      // Held while its windows leave. The host is reached with what goes after it.
      const live = await joinHost(config)
      const onHost = await leaveHost(id)
        .then(() => cleanUpHost(config, { ...chosen, keepsKey }, password))
        .finally(async () => live?.release())
      if (!onHost.isRemoved) return onHost
      const report: RemovalReport = {
        ...onHost,
        ...(chosen.remoteAuthorizedKeys && keepsKey && { authorizedKeys: sharedKey }),
        ...(chosen.knownHosts && { knownHosts: await forgetHostKeys(config, dataDir) }),
        ...(chosen.localKey && {
          localKey: keepsKey ? sharedKey : await removeGeneratedSshKey(config, keyHome),
        }),
      }
      await remove(id)
      return report
    },
  }
}

/**
 * Deletes the connection's own file of host keys, and nothing in the common one, on which other programs of the
 * person's rely.
 */
async function forgetHostKeys({ id, knownHostsPath }: ConnectionConfig, dataDir: string): Promise<CleanupOutcome> {
  if (!knownHostsPath || resolve(knownHostsPath) !== join(dataDir, 'known-hosts', id)) return { status: 'skipped' }
  return rm(knownHostsPath, { force: true }).then(
    () => ({ status: 'ok' }),
    (err: unknown) => ({ status: 'failed', warning: errorMessage(err) }),
  )
}
