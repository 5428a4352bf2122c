import { settings } from '#contract/settings/values.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { createRelaySshDialer } from '#backend/remote/ssh/relay-dialer.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import { sleepInhibitorCommand } from '../keep-awake/inhibitor-command.ts'
import { createKeepAwake } from '../keep-awake/keep-awake.ts'
import { createSleepInhibitor } from '../keep-awake/sleep-inhibitor.ts'
import { createReplyReader } from '../push/last-reply.ts'
import { createPushNotifier, type PushNotifierOptions } from '../push/push-notifier.ts'
import type { ServiceContext } from '../services.ts'
import { guardAgainstOrphans } from './orphan-dial.ts'
import { parseRelayHostKeys } from './relay-host-keys.ts'
import { createRemoteAccessTunnel, tunnelTimes, type RemoteAccessTunnel } from './remote-access-tunnel.ts'
import { createTunnelApi } from './tunnel-api.ts'

interface Neighbours extends Pick<PushNotifierOptions, 'listTerminals' | 'isDesktopAttended'> {
  events: BackendEventEmitter
  accounts: ReturnType<typeof createAccountServices>
  agent: AgentSessionManager
  approvals: ApprovalQueue
  fetch: Fetch
  /** Settles when the agents that had continued were found again. */
  recovered: Promise<unknown>
}

/** Creates the tunnel, Web Push and keep-awake. Building them starts no process and sends nothing. */
export function createRemoteAccessServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, dataDir, logger, makerServices, background } = context
  const { events, accounts, agent, recovered } = neighbours
  const tunnelLogger = logger.child('tunnel')
  const dialer = guardAgainstOrphans(createRelaySshDialer(), dataDir, tunnelLogger)
  const hasRelay = makerServices.account !== '' && makerServices.relay !== ''

  const tunnel: RemoteAccessTunnel = createRemoteAccessTunnel({
    db,
    events,
    dataDir,
    dialer,
    logger: tunnelLogger,
    api: createTunnelApi(accounts.http),
    account: {
      getAccessToken: () => accounts.holders.getAccessToken()?.reveal(),
      getUserId: async () => (await accounts.account.whoami())?.user.id ?? null,
      getOrgId: () => accounts.activeOrganization.orgId(),
      confirmRejected: async (token) => (await accounts.accessTokenProbe(token)) === 'rejected',
    },
    consoleUrl: makerServices.relay,
    relayHostKeys: parseRelayHostKeys(hasRelay ? makerServices.relayHostKeys : ''),
    getLocalServerPort: context.getLocalServerPort,
    dropDeviceGrants: (reason) => push.unpair(reason, ({ role }) => role === 'client'),
    times: tunnelTimes,
  })
  const getTunnelState = () => tunnel.getState()
  context.onRelease(listen(events, { 'auth-changed': (change) => tunnel.onAuthChanged(change) }))
  context.onShutdown(() => tunnel.dispose())

  const push = createPushNotifier({
    ...neighbours,
    db,
    getTunnelState,
    logger: logger.child('push'),
    readLastReply: createReplyReader(agent),
  })
  // Without a device, the first look at all sessions is in no hurry.
  const hasDevices = db.listPushSubscriptions(new Date().toISOString()).length > 0
  const ready = Promise.allSettled([recovered, hasDevices || context.started])
  push.start(ready).catch((err: unknown) => logger.error('push notices could not be started', { err }))
  // Before the agents are let go of, which would withdraw the notices of those that go on waiting.
  background.addEventListener('abort', () => push.stop())
  context.onRelease(() => push.stop())

  const sleepInhibitor = createSleepInhibitor({
    command: sleepInhibitorCommand(process.platform, process.pid),
    onStatus: (status) => events.emit('sleep-blocking-status-changed', status),
    logger: logger.child('keep-awake'),
  })

  async function start() {
    if (background.aborted || db.isClosed()) return
    const isEnabled = () => db.getSettingParsed(settings['general.keep-machine-awake'].key) !== false
    const listSessions = () => agent.listSessions()
    context.onRelease(createKeepAwake({ events, listSessions, getTunnelState, inhibitor: sleepInhibitor, isEnabled }))
    await dialer.endOrphan()
    if (!background.aborted) await tunnel.resume()
  }
  context.started.then(start).catch((err: unknown) => logger.error('remote access could not be started', { err }))

  return { tunnel, push, sleepInhibitor }
}
