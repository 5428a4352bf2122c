/*
 * Maps channel names to the work on saved hosts, their keys and their removal. What a page sends
 * arrives as unknown values, so handlers narrow their arguments first and pass on only the result:
 * configs go through `parseConnectionConfig`, texts that must be there through `requireText`. The
 * work itself is done by `saved`, by the other functions of `SavedHosts`, or by the setup and key
 * helpers.
 */
import { join } from 'node:path'
import { recordOf, textOf } from '#common/json/read.ts'
import { connectionConfigProblem, isPort, parseConnectionConfig } from '#common/remote/connection-config.ts'
import type { HostAddress, RemovalOptions } from '#common/remote/remote-bridge.ts'
import { writeKnownHostsFile } from '#backend/remote/ssh/known-hosts.ts'
import type { NativeChannels } from '../../native/channels.ts'
import { listFoundMachines } from './found-machines.ts'
import { scanSshKeyFolder } from './keys/local-keys.ts'
import type { SavedHosts } from './saved-hosts.ts'
import { readHostKeys } from './setup/host-fingerprint.ts'
import { detectSshToolchain } from './setup/ssh-toolchain.ts'
import { testSshConnection } from './setup/test-connection.ts'

/** What pages of this computer ask of saved hosts, and of the way to a new one. */
export function createHostChannels(
  { saved, cleanup, ...hosts }: SavedHosts,
  {
    home,
    dataDir,
    sessionPasswordOf,
  }: { home: string; dataDir: string; sessionPasswordOf: (id: string) => string | undefined },
): NativeChannels {
  // An empty password counts as none, hence `||` and not `??`: the one that the session has for
  // this connection is used then, if there is one.
  const readPassword = (value: unknown, id: string) => textOf(value) || sessionPasswordOf(id)

  return {
    'native:remote:get-saved': () => saved.getSaved(),
    'native:remote:list-targets': (_page, kind) =>
      listFoundMachines(kind === 'wsl' ? 'wsl' : 'ssh', { home, saved: () => saved.getSaved() }),
    'native:remote:save': (_page, config) => saved.save(parseConnectionConfig(config)),
    'native:remote:save-with-host-key': (_page, input) => {
      // Without the empty object, destructuring would throw a bare TypeError when `recordOf` gives
      // nothing. This way the checks below get `undefined` and refuse it in their own words.
      const { config, hostKeys } = recordOf(input) ?? {}
      return hosts.saveWithHostKey(parseConnectionConfig(config), requireText(hostKeys, 'host keys'))
    },
    'native:remote:remove': (_page, id) => hosts.remove(requireText(id, 'connection')),
    'native:remote:remove-with-cleanup': (_page, id, options, password) =>
      hosts.removeWithCleanup(
        requireText(id, 'connection'),
        readRemovalOptions(options),
        textOf(password) || undefined,
      ),

    'native:remote:preview-authorized-keys-cleanup': (_page, value, password) => {
      const config = parseConnectionConfig(value)
      // The session's password is looked up by the id of the parsed config, so parsing has to come
      // first.
      return hosts.previewKeyCleanup(config, readPassword(password, config.id))
    },
    'native:remote:probe-daemon-usage': (_page, value, password) => {
      const config = parseConnectionConfig(value)
      return hosts.probeUsage(config, readPassword(password, config.id))
    },

    'native:remote:detect-ssh-toolchain': () => detectSshToolchain(),
    'native:remote:list-local-ssh-keys': () => scanSshKeyFolder(join(home, '.ssh')),
    'native:remote:get-host-fingerprint': (_page, address) => readHostKeys(parseHostAddress(address)),
    'native:remote:write-known-hosts': (_page, input) => {
      const { id, raw } = recordOf(input) ?? {}
      // Only the id is required. A missing `raw` is passed on as an empty text.
      const file = { id: requireText(id, 'connection'), raw: textOf(raw) ?? '', userDataPath: dataDir }
      return writeKnownHostsFile(file)
    },
    'native:remote:test-ssh-connection': (_page, config, given) =>
      testSshConnection(parseConnectionConfig(config), credentials(textOf(recordOf(given)?.password))),
    'native:remote:install-ssh-key-with-password': (_page, request) => {
      const { config, password } = recordOf(request) ?? {}
      // The password has to come with the request: the session's one doesn't step in here.
      return hosts.setUpKey(parseConnectionConfig(config), requireText(password, 'password'))
    },
    'native:remote:rollback-ssh-key-install': (_page, install) => {
      const { config, sshIdentityFile, password } = recordOf(install) ?? {}
      // `sshIdentityFile` comes last so that it replaces the one in the config: the undo is about
      // the key that this install names. If the request names none, the config's own is
      // overwritten with `undefined` as well.
      const installed = parseConnectionConfig({ ...recordOf(config), sshIdentityFile })
      return hosts.undoKeySetup(installed, textOf(password) || undefined)
    },
    'native:remote:prune-stale-identities': () => saved.pruneStaleWizardIdentities(),
  }
}

/**
 * Without a password, or with an empty one, the object has no `password` property at all.
 */
const credentials = (password: string | undefined) => (password ? { password } : {})

/**
 * An empty text is refused like a missing one. The name only serves the message, as in "The
 * password is missing."
 */
function requireText(value: unknown, name: string): string {
  const text = textOf(value)
  if (!text) throw new Error(`The ${name} is missing.`)
  return text
}

/**
 * An option is chosen only by exactly `true`. A missing one, `1` or `'true'` becomes `false`, so
 * that no part of a removal starts from a value that is merely truthy.
 */
function readRemovalOptions(value: unknown): RemovalOptions {
  const options = recordOf(value)
  const isChosen = (name: keyof RemovalOptions) => options?.[name] === true
  return {
    knownHosts: isChosen('knownHosts'),
    localKey: isChosen('localKey'),
    remoteAuthorizedKeys: isChosen('remoteAuthorizedKeys'),
    remoteUninstall: isChosen('remoteUninstall'),
    forceRemoteUninstall: isChosen('forceRemoteUninstall'),
  }
}

/** The names end up on a command line, and follow the rules of a connection. */
function parseHostAddress(value: unknown): HostAddress {
  // A port that `isPort` refuses, such as 0, is dropped and not reported, so the address goes on
  // without one. A missing host becomes an empty text and is left to the check below.
  const { sshHost, sshPort, sshAlias } = recordOf(value) ?? {}
  const address: HostAddress = {
    sshHost: textOf(sshHost)?.trim() ?? '',
    ...(isPort(sshPort) && { sshPort }),
    ...(textOf(sshAlias) && { sshAlias: textOf(sshAlias)! }),
  }
  // The type is added for this check alone, and the returned address goes without it. A problem
  // comes back as text and becomes the message of the error.
  const problem = connectionConfigProblem({ type: 'ssh', ...address })
  if (problem) throw new Error(problem)
  return address
}
