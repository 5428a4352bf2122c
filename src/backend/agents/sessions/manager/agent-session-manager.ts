/*
 * Turns the thirteen rooms into one flat object, the manager that the rest of the back end calls.
 * Nearly every member is a function taken from a room as it is, so a call goes straight to the
 * room and no logic or state is added here. Only the terminal reports are made on the spot, from
 * all the rooms together. The type of the manager is derived from the object that is returned, so
 * a name added to or removed from it changes the type for every caller at once.
 */
import type { Delivery } from './delivery/delivery.ts'
import type { History } from './history/history.ts'
import type { Limits } from './limits/limits.ts'
import type { Naming } from './naming/naming.ts'
import type { Options } from './options/options.ts'
import type { Prompts } from './prompts/prompts.ts'
import type { Reconnecting } from './reconnect/reconnecting.ts'
import type { Records } from './records/records.ts'
import type { Recovery } from './recovery/recovery.ts'
import type { Removal } from './removal/removal.ts'
import type { Starting } from './start/starting.ts'
import type { Stopping } from './stopping/stopping.ts'
import type { Stream } from './stream/stream.ts'
import { createTerminalSessionReports } from './terminal-reports.ts'

/** The services that the manager is made of, lowest first. Each has a folder, and a `…-room.ts` that says what it takes. */
export interface ManagerRooms {
  /**
   * Built before all other rooms and handed to most of them, so it can reach limits only through a
   * port that is filled in later.
   */
  records: Records
  stream: Stream
  /**
   * Puts only worktree operations on the manager. Its stopSession comes from removal, which is
   * built on top of this room.
   */
  stopping: Stopping
  /**
   * Takes no other room, only members of the ground. Prompts is the one room that is given it.
   */
  history: History
  prompts: Prompts
  /**
   * Must stand before reconnecting, naming and recovery, which are each given it, while it reaches
   * delivery, built later, through a port.
   */
  starting: Starting
  reconnecting: Reconnecting
  /**
   * Built on prompts and reconnecting. Limits is given the room itself, and starting gets just one
   * function of it.
   */
  delivery: Delivery
  /**
   * Six lower rooms call up into this one through a port, since it is built after them. Removal
   * stands higher and gets it directly.
   */
  limits: Limits
  /**
   * No other room is given this one, so a change to its operations is felt through the manager
   * alone. The same goes for naming and recovery.
   */
  options: Options
  naming: Naming
  removal: Removal
  /**
   * Stands last because it is given removal and, with it, most of the lower rooms.
   */
  recovery: Recovery
}

/** Owns every agent session of the profile. Whatever else wants something of a session asks here. */
export type AgentSessionManager = Readonly<ReturnType<typeof managerOf>>

/**
 * The operations of the manager. To add one, write it in the room of its subject, list it in that room's `operations`,
 * and name it here.
 */
export function managerOf(rooms: ManagerRooms) {
  // The rooms are taken apart once, when the manager is made. Replacing a room in the object
  // afterwards would not change what the manager calls.
  const {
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
  } = rooms
  // Functions are passed on without their room, so one that relied on `this` would get the manager
  // instead. Two go by another name here: reconnectSession is requestReconnect, and
  // announceSession is broadcastSession. Terminal reports are created once, while this object is
  // built, so the rooms must be complete by then.
  return {
    startSession: starting.startSession,
    startPanelSession: naming.startPanelSession,
    findPanelLocation: naming.findPanelLocation,
    setPanelLocation: naming.setPanelLocation,
    panelLocationBlock: naming.panelLocationBlock,
    continueConversation: naming.continueConversation,
    ownedHookEvents: naming.ownedHookEvents,
    drives: naming.drives,
    announceSessions: naming.announceSessions,
    announceSession: records.broadcastSession,
    bindTerminalConversation: stream.bindTerminalConversation,
    noteSignInRecovered: reconnecting.noteSignInRecovered,

    sendPrompt: delivery.sendPrompt,
    resumeCutOffPrompts: delivery.resumeCutOffPrompts,
    interruptAndSend: delivery.interruptAndSend,
    cancel: delivery.cancel,
    dropQueuedPrompts: prompts.dropQueuedPrompts,
    restoreHeldPrompts: prompts.restoreHeldPrompts,
    confirmHeldPromptRestore: prompts.confirmHeldPromptRestore,
    sendToSubagent: delivery.sendToSubagent,
    stopSubagent: delivery.stopSubagent,
    stopBackgroundTask: delivery.stopBackgroundTask,
    probeSession: stream.probeSession,
    submitStagedTerminalPrompt: delivery.submitStagedTerminalPrompt,
    pasteReference: prompts.pasteReference,
    answerPermission: delivery.answerPermission,
    answerQuestion: delivery.answerQuestion,
    answerPlanReview: delivery.answerPlanReview,
    readInboxNow: delivery.readInboxNow,
    markSessionRead: records.markSessionRead,
    markSessionUnread: records.markSessionUnread,
    settleUiOffer: records.settleUiOffer,
    renameSession: naming.renameSession,

    reconnectSession: reconnecting.requestReconnect,
    resumeAnyway: recovery.resumeAnyway,
    restartSession: reconnecting.restartSession,
    rewindSession: reconnecting.rewindSession,
    switchSessionStrategy: reconnecting.switchSessionStrategy,

    setSessionMode: options.setSessionMode,
    setSessionConfigOption: options.setSessionConfigOption,
    applySessionPreset: options.applySessionPreset,
    setSessionOverrides: options.setSessionOverrides,
    setSessionMcpServer: options.setSessionMcpServer,
    reapplyChangedMcp: options.reapplyChangedMcp,

    continueSessionAs: limits.continueSessionAs,
    resumeAccountMoves: limits.resumeAccountMoves,
    resumeDeferredMoves: limits.resumeDeferredMoves,
    continueSessionAfterReset: limits.continueSessionAfterReset,
    cancelContinueAfterReset: limits.cancelContinueAfterReset,
    deliverContinuationsAfterReset: limits.deliverContinuationsAfterReset,
    retryTurnNow: limits.retryTurnNow,
    keepRetryingTurn: limits.keepRetryingTurn,
    stopTurnRetry: limits.stopTurnRetry,
    createQuotaHoldPort: limits.createQuotaHoldPort,
    terminalReports: createTerminalSessionReports(rooms),
    readAccountPlanUsage: limits.readAccountPlanUsage,

    followWorktree: stopping.followWorktree,
    restWhereFolderIsGone: stopping.restWhereFolderIsGone,
    stopSession: removal.stopSession,
    stopTaskAgents: removal.stopTaskAgents,
    terminate: removal.terminate,
    closeSession: removal.closeSession,
    restoreSession: removal.restoreSession,
    deleteSession: removal.deleteSession,
    discardImportedSession: removal.discardImportedSession,
    removeRepositorySessions: removal.removeRepositorySessions,
    closeUntrackedAgentTerminals: removal.closeUntrackedAgentTerminals,
    hasRunningSessions: removal.hasRunningSessions,
    accountRemovalImpact: removal.accountRemovalImpact,
    removeAccountSessions: removal.removeAccountSessions,

    listSessions: records.listSessions,
    listOpenSessions: records.listOpenSessions,
    listTaskSessions: records.listTaskSessions,
    listArchivedSessions: removal.listArchivedSessions,
    findSessionRecord: records.findSessionRecord,
    getSessionCommands: records.getSessionCommands,
    countBusySessions: records.countBusySessions,
    hasBusySessions: records.hasBusySessions,
    getLiveSessionsForWorktree: removal.getLiveSessionsForWorktree,
    sessionsStillInWorktree: removal.sessionsStillInWorktree,
    getSessionHistory: history.getSessionHistory,
    getSessionHistoryEarlier: history.getSessionHistoryEarlier,
    getSessionHistoryAround: history.getSessionHistoryAround,
    getSubagentHistory: history.getSubagentHistory,
    readWholeTranscript: history.readWholeTranscript,
    listRecentTranscripts: history.listRecentTranscripts,

    recoverOrbiterSessions: recovery.recoverOrbiterSessions,
    parkMcpForDrain: recovery.parkMcpForDrain,
    resumeMcpAfterDrain: recovery.resumeMcpAfterDrain,
    beginShutdown: recovery.beginShutdown,
    detachOrbitersForShutdown: recovery.detachOrbitersForShutdown,
    endOrbitersForShutdown: recovery.endOrbitersForShutdown,
    terminateAll: recovery.terminateAll,
  }
}
