/*
 * Assembles the part of the bridge that deals with connections to other machines, using the `call`
 * and `hear` of its caller, so that each method goes missing by the same rule as elsewhere. The
 * caller builds it only when `native:remote:get-state` is answered, which is why `getState` can be
 * counted on. Questions to the person come as events tied to the channel that takes the answer: a
 * page that couldn't answer an SSH prompt or an account choice isn't offered its listeners either.
 * The document's own connection is plain data read from a preset.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { isConnectionType } from '#common/remote/connection-kinds.ts'
import { windowEvents, windowPresets, type HostBridge } from '#contract/desktop-channels/host-bridge.ts'
import type { BridgeSide } from '../page-channels.ts'

/**
 * The contract lets the whole part be absent; here it is the part once it exists.
 */
type HostRemote = NonNullable<HostBridge['remote']>

/** Makes a member of the bridge, which is missing where the main process doesn't answer the channel. */
type MakeCall = <Args extends unknown[], Answer>(channel: string) => ((...args: Args) => Promise<Answer>) | undefined
/**
 * Makes a subscription to `event`, whose result ends it again. It is missing only when `channel`
 * is given and not answered; with no `channel` it is there regardless.
 */
type MakeHear = <Args extends unknown[]>(
  event: string,
  channel?: string,
) => ((listener: (...args: Args) => void) => () => void) | undefined

/** Connections to other machines, and the one that this document belongs to. */
export function createHostRemote(bridge: BridgeSide, call: MakeCall, hear: MakeHear): HostRemote {
  // Read once, when the document begins. If nothing usable was preset, the spread below leaves the
  // `connection` key out altogether.
  const connection = readConnection(bridge.preset(windowPresets.connection))
  return {
    ...(connection && { connection }),
    getSaved: call('native:remote:get-saved'),
    onSavedChanged: hear(windowEvents.savedConnectionsChanged),
    listTargets: call('native:remote:list-targets'),
    listSwitchTargets: call('native:remote:list-switch-targets'),
    save: call('native:remote:save'),
    saveWithHostKey: call('native:remote:save-with-host-key'),
    remove: call('native:remote:remove'),
    removeWithCleanup: call('native:remote:remove-with-cleanup'),
    previewAuthorizedKeysCleanup: call('native:remote:preview-authorized-keys-cleanup'),
    probeDaemonUsage: call('native:remote:probe-daemon-usage'),
    hostLiveStatus: call('native:remote:host-live-status'),
    setOwnDisplay: call('native:remote:set-own-display'),
    openTargetWindow: call('native:remote:open-target-window'),
    openTargetHere: call('native:remote:open-target-here'),
    connectSavedHere: call('native:remote:connect-saved-here'),
    connectSavedWindow: call('native:remote:connect-saved-window'),
    disconnect: call('native:remote:disconnect'),
    cancelConnect: call('native:remote:cancel-connect'),
    updateServer: call('native:remote:update-server'),
    restartServer: call('native:remote:restart-server'),
    stopOwnServer: call('native:remote:stop-own-server'),
    getRestartCost: call('native:remote:get-restart-cost'),
    reloadOwnDocument: call('native:remote:reload-own-document'),
    importCodexLogin: call('native:remote:import-codex-login'),
    detectSshToolchain: call('native:remote:detect-ssh-toolchain'),
    listLocalSshKeys: call('native:remote:list-local-ssh-keys'),
    getHostFingerprint: call('native:remote:get-host-fingerprint'),
    writeKnownHosts: call('native:remote:write-known-hosts'),
    testSshConnection: call('native:remote:test-ssh-connection'),
    installSshKeyWithPassword: call('native:remote:install-ssh-key-with-password'),
    rollbackSshKeyInstall: call('native:remote:rollback-ssh-key-install'),
    pruneStaleIdentities: call('native:remote:prune-stale-identities'),
    getState: call('native:remote:get-state'),
    onStateChanged: hear(windowEvents.connectionState),
    getConnectProgress: call('native:remote:get-connect-progress'),
    onConnectProgress: hear(windowEvents.connectProgress, 'native:remote:get-connect-progress'),
    openPortForward: call('native:remote:open-port-forward'),
    closePortForward: call('native:remote:close-port-forward'),
    listPortForwards: call('native:remote:list-port-forwards'),
    onPortForwardsChanged: hear(windowEvents.portForwardsChanged, 'native:remote:list-port-forwards'),
    openTaskWindow: call('native:remote:open-task-window'),
    onSshPrompt: hear(windowEvents.sshPrompt, 'native:remote:answer-ssh-prompt'),
    ackSshPrompt: call('native:remote:ack-ssh-prompt'),
    onSshPromptDismiss: hear(windowEvents.sshPromptDismiss, 'native:remote:answer-ssh-prompt'),
    answerSshPrompt: call('native:remote:answer-ssh-prompt'),
    onAccountChoice: hear(windowEvents.accountChoice, 'native:remote:answer-account-choice'),
    ackAccountChoice: call('native:remote:ack-account-choice'),
    onAccountChoiceDismiss: hear(windowEvents.accountChoiceDismiss, 'native:remote:answer-account-choice'),
    answerAccountChoice: call('native:remote:answer-account-choice'),
  }
}

/**
 * Checks the preset field by field, since it arrives as unknown data. Other fields in the record
 * are not passed on.
 */
function readConnection(value: unknown): HostRemote['connection'] {
  // The empty object lets a value that is no record take the same way out as one without a
  // `configId`.
  const { configId, type, name } = recordOf(value) ?? {}
  if (typeof configId !== 'string') return undefined
  // A bad optional field costs only itself: a record with `configId` `'c1'` and a `type` that
  // `isConnectionType` refuses still gives a connection, just without `type`.
  return { configId, ...(isConnectionType(type) && { type }), ...(textOf(name) && { name: String(name) }) }
}
