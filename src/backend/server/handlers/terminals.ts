/*
 * Connects requests about terminals with the terminal service. Handlers that take arguments are
 * wrapped in checked, together with the schemas further down, and then hand the values to the
 * service or its channel. Those that act on a page's views or apply its actions also pass on
 * caller(), the connection of the current request, so the service can tell whose view it is. A
 * failed start takes a detour through explainStart, which adds the reason for pages.
 */
import { z } from 'zod'
import { CodedError } from '#common/server/coded-error.ts'
import { isTerminalActionRequest, type TerminalActionRequest } from '#common/terminal/actions.ts'
import { isTerminalAttachRequest, type TerminalAttachRequest } from '#common/terminal/views.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { connectionTransportEnv } from '#backend/terminals/pty/connection-transport-env.ts'
import { TerminalViewError } from '#backend/terminals/views/view-error.ts'
import { currentRequestContext } from '../request-context.ts'
import type { BackendServices } from '../services.ts'
import { promptAttachments } from './agent/prompt-arguments.ts'
import { checked, flag, id, optional } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Requests about terminals, and about what pages do with their views apart from typing. */
export const createTerminalHandlers = ({ terminal }: Pick<BackendServices, 'terminal'>) =>
  ({
    list: () => terminal.listTerminals(),
    start: checked([startRequest], ({ connectionTransport, ...request }) => {
      // The transport is taken out of the request and reaches the service only as the environment
      // made from it. When there is none, the extraEnv key is left out altogether.
      const extraEnv = connectionTransportEnv(connectionTransport)
      return terminal.startTerminal({ ...request, ...(extraEnv && { extraEnv }) }).catch(explainStart)
    }),
    sendInput: checked([id, z.string()], (terminalId, keys) => terminal.typeKeys(terminalId, keys)),
    resize: checked([id, size, size], (terminalId, cols, rows) => terminal.resize(terminalId, cols, rows)),
    stageAttachments: checked([id, promptAttachments], (terminalId, attachments) =>
      terminal.stageAttachments(terminalId, attachments),
    ),
    getBuffer: checked([id], (terminalId) => terminal.getBuffer(terminalId)),
    getProtocol: () => terminal.getProtocol(),
    listBusy: checked([places], ({ taskIds = [], worktreeIds = [], repoIds = [] }) =>
      terminal.listBusy(
        ({ taskId, worktreeId, repoId }) =>
          (taskId !== null && taskIds.includes(taskId)) || worktreeIds.includes(worktreeId) || repoIds.includes(repoId),
      ),
    ),
    probeBusy: checked([id], (terminalId) => terminal.probeBusy(terminalId)),
    getTerminalProgramStatus: checked([id], (terminalId) => terminal.getProgramStatusRecords(terminalId)),
    close: checked([id, optional(z.object({ force: flag }))], (terminalId, options) =>
      terminal.closeTerminal(terminalId, { force: options?.force ?? false }),
    ),

    attachView: checked([id, attachRequest], (terminalId, request) =>
      terminal.channel.attachViewOnRequest(terminalId, request, caller()),
    ),
    renewView: checked([viewRef], (view) => terminal.renewView(view, caller())),
    resumeProducer: checked([viewRef, z.number()], (view, nextSeq) => terminal.resumeProducer(view, nextSeq, caller())),
    setViewAnswering: checked([viewRef, flag], (view, answering) =>
      terminal.setViewAnswering(view, answering, caller()),
    ),
    closeView: checked([viewRef], (view) => terminal.closeView(view, caller())),
    claimGeometry: checked([viewRef, size, size, flag], (view, cols, rows, ifVacant) =>
      terminal.channel.claimGeometry(view, { cols, rows, ifVacant }, caller()),
    ),
    applyAction: checked([actionRequest], (action) => terminal.channel.applyAction(action, caller())),
    reconcileAction: checked([actionRequest], (request) => terminal.reconcileAction(request, caller())),
    viewAttached: checked([id], (terminalId) => terminal.markViewAttached(terminalId, caller())),
    viewDetached: checked([id], (terminalId) => terminal.markViewDetached(terminalId, caller())),
  }) satisfies HandlerSet<'terminal'>

/**
 * Each list may be missing, and listBusy then reads it as empty. One match is enough: taskIds
 * ['a'] with repoIds ['r'] finds a terminal of task 'b' in repo 'r', while {} finds nothing. These
 * schemas are constants declared below the function that uses them, so createTerminalHandlers must
 * not be called before this module has finished loading.
 */
const places = z.object({ taskIds: z.array(id), worktreeIds: z.array(id), repoIds: z.array(id) }).partial()

/**
 * What a page may ask of a new terminal. Only the back end can set programs, arguments, environments, and who opened
 * it.
 */
const startRequest = z.object({
  taskId: z.string().nullish(),
  worktreeId: z.string().optional(),
  repoId: z.string().optional(),
  label: z.string().optional(),
  cols: z.int().min(1).max(2000).optional(),
  rows: z.int().min(1).max(1000).optional(),
  initialCommand: z.string().optional(),
  commandId: z.string().optional(),
  connectionTransport: z.unknown().optional(),
})

const size = z.number()
/**
 * The shared type guards decide alone what is accepted here. A custom schema passes the value on
 * as it came, without removing unknown keys as z.object does.
 */
const attachRequest = z.custom<TerminalAttachRequest>(isTerminalAttachRequest)
const actionRequest = z.custom<TerminalActionRequest>(isTerminalActionRequest)

/**
 * Names a view for the requests that renew, resume, answer for, size or close it. All four strings
 * are required.
 */
const viewRef = z.object({
  terminalId: z.string(),
  incarnation: z.string(),
  viewId: z.string(),
  lease: z.string(),
})

/** Throws a failed start of a terminal with the reason that kept its Orbiter from starting, which pages show. */
function explainStart(err: unknown): never {
  const { code, message, orbiter } = toLaunchErrorWire(err)
  // Without an Orbiter reason the original error goes on unchanged, with its own type and code.
  // Both branches throw, so the catch in start never turns a failure into a result.
  throw orbiter ? new CodedError(code, message, { data: { orbiter }, cause: err }) : err
}

/** The page that sent the request. Views belong to the page that holds them, which only its connection can prove. */
function caller() {
  // The context is that of the request being handled, so this has to run within its handler. The
  // handlers call it while they gather the arguments for the service, so a request without a
  // connection fails before the service is called.
  const { connection } = currentRequestContext()
  if (!connection) throw new TerminalViewError('no-connection', 'Terminal view binding requires a connection')
  return connection
}
