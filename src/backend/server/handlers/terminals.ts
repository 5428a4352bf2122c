import { z } from 'zod'
import { isPromptAttachment } from '#common/session/attachments.ts'
import { isRecord } from '#common/json/read.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { isTerminalActionRequest } from '#common/terminal/actions.ts'
import { isTerminalAttachRequest, type TerminalViewRef } from '#common/terminal/views.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { TerminalViewError } from '#backend/terminals/views/view-error.ts'
import { currentRequestContext } from '../request-context.ts'
import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

/** Terminals, and what pages do with their views beside typing. */
export const createTerminalHandlers = ({ terminal }: Pick<BackendServices, 'terminal'>) =>
  ({
    list: () => terminal.listTerminals(),
    start: (request) => terminal.startTerminal(read(startRequest, request)).catch(explainStart),
    sendInput: (terminalId, input) => terminal.sendInput(text(terminalId), text(input)),
    resize: (terminalId, cols, rows) => terminal.resize(text(terminalId), Number(cols), Number(rows)),
    stageAttachments(terminalId, attachments) {
      if (!Array.isArray(attachments) || !attachments.every(isPromptAttachment)) throw refuse('attachments')
      return terminal.stageAttachments(text(terminalId), attachments)
    },
    getBuffer: (terminalId) => terminal.getBuffer(text(terminalId)),
    getProtocol: () => terminal.getProtocol(),
    probeBusy: (terminalId) => terminal.probeBusy(text(terminalId)),
    getTerminalProgramStatus: (terminalId) => terminal.getProgramStatusRecords(text(terminalId)),
    close: (terminalId, options) =>
      terminal.closeTerminal(text(terminalId), { force: isRecord(options) && options.force === true }),

    attachView(terminalId, request) {
      if (!isTerminalAttachRequest(request)) throw refuse('request')
      return terminal.channel.attachViewOnRequest(text(terminalId), request, caller())
    },
    renewView: (view) => terminal.renewView(read(viewRef, view), caller()),
    resumeProducer: (view, nextSeq) => terminal.resumeProducer(read(viewRef, view), Number(nextSeq), caller()),
    setViewAnswering: (view, answering) => terminal.setViewAnswering(read(viewRef, view), answering === true, caller()),
    closeView: (view) => terminal.closeView(read(viewRef, view), caller()),
    claimGeometry: (view, cols, rows, ifVacant) =>
      terminal.channel.claimGeometry(
        read(viewRef, view),
        { cols: Number(cols), rows: Number(rows), ifVacant: ifVacant === true },
        caller(),
      ),
    applyAction(action) {
      if (!isTerminalActionRequest(action)) throw refuse('action')
      return terminal.channel.applyAction(action, caller())
    },
    reconcileAction(request) {
      if (!isTerminalActionRequest(request)) throw refuse('request')
      return terminal.reconcileAction(request, caller())
    },
    viewAttached: (terminalId) => terminal.markViewAttached(text(terminalId), caller()),
    viewDetached: (terminalId) => terminal.markViewDetached(text(terminalId), caller()),
  }) satisfies HandlerSet<'terminal'>

/** Programs, arguments, environments and who opened a terminal are for the back end alone to say. */
const startRequest = z.object({
  taskId: z.string().nullish(),
  worktreeId: z.string().optional(),
  repoId: z.string().optional(),
  label: z.string().optional(),
  cols: z.int().min(1).max(2000).optional(),
  rows: z.int().min(1).max(1000).optional(),
  initialCommand: z.string().optional(),
  commandId: z.string().optional(),
})

const viewRef: z.ZodType<TerminalViewRef> = z.object({
  terminalId: z.string(),
  incarnation: z.string(),
  viewId: z.string(),
  lease: z.string(),
})

/** A page shows what kept an Orbiter from starting. */
function explainStart(err: unknown): never {
  const { code, message, orbiter } = toLaunchErrorWire(err)
  throw orbiter ? new CodedError(code, message, { data: { orbiter }, cause: err }) : err
}

/** Views belong to the page that holds them, which only its connection proves. */
function caller() {
  const { connection } = currentRequestContext()
  if (!connection) throw new TerminalViewError('no-connection', 'Terminal view binding requires a connection')
  return connection
}

function read<Value>(schema: z.ZodType<Value>, value: unknown): Value {
  const { data, error } = schema.safeParse(value)
  if (error) throw refuse(error.issues[0]?.path.join('.') || 'request')
  return data as Value
}

function text(value: unknown): string {
  if (typeof value !== 'string') throw refuse('terminalId')
  return value
}

const refuse = (name: string) => invalidRequest(`${name} is missing or malformed`)
