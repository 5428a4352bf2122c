/*
 * Puts the manager together: first the ground that the rooms share, then the rooms, each after
 * those that it is given. Where a lower room has to call a higher one, it gets a port of small
 * functions that look the higher room up only when they are called. Those calls work once the
 * whole build has run, and throw a ReferenceError if made before the constant behind them is set.
 * At the end the inbox is bound to delivery and records, and the ground is returned beside the
 * rooms.
 */
import { managerOf, type AgentSessionManager, type ManagerRooms } from './agent-session-manager.ts'
import { deliveryGround } from './delivery/delivery-room.ts'
import { createDelivery } from './delivery/delivery.ts'
import { historyGround } from './history/history-room.ts'
import { createHistory } from './history/history.ts'
import { limitsGround } from './limits/limits-room.ts'
import { createLimits } from './limits/limits.ts'
import { createLiveKinds } from './live-kinds.ts'
import { createGround, type ManagerGround } from './manager-ground.ts'
import type { ManagerPorts } from './manager-ports.ts'
import type { ManagerTimes } from './manager-times.ts'
import { namingGround } from './naming/naming-room.ts'
import { createNaming } from './naming/naming.ts'
import { optionsGround } from './options/options-room.ts'
import { createOptions } from './options/options.ts'
import { promptsGround } from './prompts/prompts-room.ts'
import { createPrompts } from './prompts/prompts.ts'
import { reconnectingGround } from './reconnect/reconnecting-room.ts'
import { createReconnecting } from './reconnect/reconnecting.ts'
import { recordsGround } from './records/records-room.ts'
import { createRecords } from './records/records.ts'
import { recoveryGround } from './recovery/recovery-room.ts'
import { createRecovery } from './recovery/recovery.ts'
import { removalGround } from './removal/removal-room.ts'
import { createRemoval } from './removal/removal.ts'
import { startingGround } from './start/starting-room.ts'
import { createStarting } from './start/starting.ts'
import { stoppingGround } from './stopping/stopping-room.ts'
import { createStopping } from './stopping/stopping.ts'
import { streamGround } from './stream/stream-room.ts'
import { createStream } from './stream/stream.ts'
import type { LimitsPort, FirstTurnPort } from './upward-ports.ts'

export interface ManagerOptions extends ManagerPorts {
  /**
   * Goes to createGround along with the ports, because the whole options object is passed on.
   */
  times?: Partial<ManagerTimes>
}

/** Builds the manager, once for each back end. */
export function createAgentSessionManager(options: ManagerOptions): AgentSessionManager {
  // Hands on the rooms alone. Whoever needs the ground as well has to call createManagerParts.
  return managerOf(createManagerParts(options).rooms)
}

/** Builds the rooms, lowest first. Each gets the members of the ground that it names, and rooms that stand before it. */
export function createManagerParts(ports: ManagerOptions): { ground: ManagerGround; rooms: ManagerRooms } {
  // The three callbacks name constants that are declared further down. The ground may keep them,
  // but must not call them while it is being created.
  const ground = createGround(ports, {
    liveKinds: () => liveKinds,
    listSessions: () => records.listSessions(),
    announce: (id) => records.broadcastSession(id),
  })
  // Copies the named members into a new object: take(['operations', 'terminals', 'unseen']) has
  // just those three keys. The members themselves are shared, but one that is later replaced on
  // the ground stays the old one in the rooms. The cast is needed because Object.fromEntries
  // forgets which keys it was given.
  const take = <Name extends keyof ManagerGround>(names: readonly Name[]) =>
    Object.fromEntries(names.map((name) => [name, ground[name]])) as Pick<ManagerGround, Name>
  // Each entry is an arrow function on purpose. Writing `limits.turnRetryOf` directly would read
  // `limits` here, before it is set, and throw.
  const limitsPort: LimitsPort = {
    turnRetryOf: (...args) => limits.turnRetryOf(...args),
    endedTurnRetryOf: (...args) => limits.endedTurnRetryOf(...args),
    limitDecisionOf: (...args) => limits.limitDecisionOf(...args),
    limitWaitingOf: (...args) => limits.limitWaitingOf(...args),
    holdsStateChange: (...args) => limits.holdsStateChange(...args),
    noteAcceptedSend: (...args) => limits.noteAcceptedSend(...args),
    noteTurnFailed: (...args) => limits.noteTurnFailed(...args),
    noteFailureLeft: (...args) => limits.noteFailureLeft(...args),
    continuesAfterLimit: () => limits.continuesAfterLimit(),
    decideAfterLimitCutoff: (...args) => limits.decideAfterLimitCutoff(...args),
    retryDeferredAutomaticMove: (...args) => limits.retryDeferredAutomaticMove(...args),
  }
  // Breaks a circle: delivery needs reconnecting, reconnecting needs starting, and starting needs
  // this one function of delivery.
  const firstTurnPort: FirstTurnPort = { holdFirstTerminalTurn: (...args) => delivery.holdFirstTerminalTurn(...args) }

  const records = createRecords({ ...take(recordsGround), limits: limitsPort })
  const stream = createStream({ ...take(streamGround), records, limits: limitsPort })
  const stopping = createStopping({ ...take(stoppingGround), records, stream })
  const history = createHistory({ ...take(historyGround) })
  const prompts = createPrompts({ ...take(promptsGround), history, stream, limits: limitsPort })
  const starting = createStarting({
    ...take(startingGround),
    records,
    stream,
    stopping,
    prompts,
    delivery: firstTurnPort,
    limits: limitsPort,
  })
  const reconnecting = createReconnecting({
    ...take(reconnectingGround),
    records,
    stream,
    stopping,
    prompts,
    starting,
    limits: limitsPort,
  })
  // Needs prompts and reconnecting, so it cannot move up to where starting would get it directly.
  const delivery = createDelivery({ ...take(deliveryGround), prompts, reconnecting, limits: limitsPort })
  // From here on the limits port leads somewhere. Nothing above may call through it while it is
  // being built.
  const limits = createLimits({ ...take(limitsGround), records, stream, prompts, reconnecting, delivery })
  const options = createOptions({ ...take(optionsGround), records, stream, reconnecting })
  const naming = createNaming({ ...take(namingGround), records, starting })
  // Gets limits itself and not the port, as the room already exists at this point.
  const removal = createRemoval({ ...take(removalGround), records, stopping, limits })
  const recovery = createRecovery({
    ...take(recoveryGround),
    records,
    stream,
    stopping,
    starting,
    reconnecting,
    removal,
  })

  // Sets what the ground's first callback returns. It needs delivery, and is not among the rooms
  // that are returned.
  const liveKinds = createLiveKinds({ ...take(['operations', 'terminals', 'unseen']), stream, stopping, delivery })
  // Delivery takes the inbox from the ground, and the inbox needs delivery to wake an agent.
  // Binding it after both exist closes that circle.
  ground.inbox.bindAgent({
    status: delivery.inboxWakeStatus,
    sendPointer: delivery.deliverInboxPointer,
    announce: records.broadcastSession,
  })
  return {
    ground,
    rooms: {
      records,
      stream,
      stopping,
      history,
      prompts,
      starting,
      reconnecting,
      delivery,
      limits,
      options,
      naming,
      removal,
      recovery,
    },
  }
}
