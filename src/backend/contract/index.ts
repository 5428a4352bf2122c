/*
 * Gathers the request groups under one object, whose keys are the group names. Eight groups come
 * ready-made from their own modules; `terminal` and `tunnel` are written out here and go through
 * `defineRequestGroup`. In these two, an entry states its lane and, where needed, its path and how
 * its arguments travel: entries marked `get` that take arguments list them with `positionalQuery`,
 * the others use `namedBody`, except `start`, which has `first-arg`. An entry is description only
 * and runs nothing itself. Since back end and pages build from the same object, a changed path or
 * argument name has to reach both sides together.
 */
import { accountRequests } from './requests/account.ts'
import { agentRequests } from './requests/agent.ts'
import { aiTriggerRequests } from './requests/ai-triggers.ts'
import { appRequests } from './requests/app.ts'
import { defineRequestGroup } from './requests/define.ts'
import { namedBody, positionalQuery } from './requests/forms.ts'
import { gitRequests } from './requests/git.ts'
import { insightsRequests } from './requests/insights.ts'
import { providerRequests } from './requests/provider.ts'
import { syncRequests } from './requests/sync.ts'

/**
 * Every request that a page can make of the back end. The back end, the desktop shell and the pages compile in this
 * one table and build their routes, channels and clients from it; nobody writes a route by hand.
 */
export const RequestContract = {
  app: appRequests,
  git: gitRequests,
  agent: agentRequests,
  provider: providerRequests,
  account: accountRequests,
  aiTriggers: aiTriggerRequests,
  terminal: defineRequestGroup('terminal', {
    // Terminals
    list: { get: true, lane: 'interactive' },
    start: { lane: 'interactive', body: 'first-arg' },
    sendInput: { path: '/terminal/input', lane: 'interactive', body: namedBody(['terminalId', 'input']) },
    resize: { lane: 'interactive', body: namedBody(['terminalId', 'cols', 'rows']) },
    stageAttachments: {
      path: '/terminal/attachments/stage',
      lane: 'interactive',
      body: namedBody(['terminalId', 'attachments']),
    },
    getBuffer: { get: true, path: '/terminal/buffer', lane: 'interactive', query: positionalQuery(['terminalId']) },
    getProtocol: { get: true, path: '/terminal/protocol', lane: 'interactive' },
    listBusy: { path: '/terminal/busy-list', lane: 'interactive', body: namedBody(['places']) },
    probeBusy: { get: true, path: '/terminal/busy', lane: 'interactive', query: positionalQuery(['terminalId']) },
    getTerminalProgramStatus: {
      get: true,
      path: '/terminal/program-status',
      lane: 'interactive',
      query: positionalQuery(['terminalId']),
    },
    close: { lane: 'interactive', body: namedBody(['terminalId', 'opts']) },

    // Terminal views, their leases and ordered actions
    attachView: {
      path: '/terminal/view/attach',
      lane: 'interactive',
      body: namedBody(['terminalId', 'request']),
      ownHandler: ['ipc'],
    },
    renewView: { path: '/terminal/view/renew', lane: 'interactive', body: namedBody(['view']) },
    resumeProducer: { path: '/terminal/view/resume', lane: 'interactive', body: namedBody(['view', 'nextSeq']) },
    setViewAnswering: {
      path: '/terminal/view/answering',
      lane: 'interactive',
      body: namedBody(['view', 'answering', 'cursor']),
    },
    closeView: { path: '/terminal/view/close', lane: 'interactive', body: namedBody(['view']) },
    claimGeometry: {
      path: '/terminal/view/geometry',
      lane: 'interactive',
      body: namedBody(['view', 'cols', 'rows', 'ifVacant']),
    },
    applyAction: { path: '/terminal/action', lane: 'interactive', body: namedBody(['action']) },
    reconcileAction: { path: '/terminal/action/reconcile', lane: 'interactive', body: namedBody(['request']) },
    viewAttached: { lane: 'interactive', body: namedBody(['terminalId']) },
    viewDetached: { lane: 'interactive', body: namedBody(['terminalId']) },
  }),
  tunnel: defineRequestGroup('tunnel', {
    // Remote access and Web Push
    getState: { get: true, path: '/tunnel/state', lane: 'interactive' },
    enable: { lane: 'interactive' },
    disable: { lane: 'interactive' },
    retry: { lane: 'interactive' },
    listDevices: { get: true, path: '/tunnel/devices', lane: 'interactive' },
    revokeDevice: { path: '/tunnel/devices/revoke', lane: 'interactive', body: namedBody(['deviceId']) },
    getPushConfig: { get: true, path: '/tunnel/push/config', lane: 'interactive' },
    subscribePush: { path: '/tunnel/push/subscribe', lane: 'interactive', body: namedBody(['subscription']) },
    unsubscribePush: { path: '/tunnel/push/unsubscribe', lane: 'interactive', body: namedBody(['endpoint']) },
    getPushStatus: { get: true, path: '/tunnel/push/status', lane: 'interactive' },
    sendTestPush: { path: '/tunnel/push/test', lane: 'interactive' },
  }),
  sync: syncRequests,
  insights: insightsRequests,
} as const

/**
 * Shares its name with the constant, which TypeScript allows because types and values have
 * separate namespaces; one import of `RequestContract` brings both, and `import type` brings the
 * type without loading the request modules. Being taken from the constant, it follows the table
 * without further work: `keyof RequestContract` is the union of the ten group names, and a new
 * group joins it at once. The `as const` above makes the group keys readonly but doesn't reach
 * into the arguments of `defineRequestGroup`, so how exact the types inside `terminal` and
 * `tunnel` are depends on what that function returns.
 */
export type RequestContract = typeof RequestContract
