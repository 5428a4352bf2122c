import { randomUUID } from 'node:crypto'
import { stripVTControlCharacters } from 'node:util'
import type { SignInAddress, SignInFlowIdentity, SignInFlowOutcome } from '#common/agents/sign-in.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { AgentAdapterId, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { SignInSpec } from '#backend/agents/adapters/members/sign-in.ts'
import { startPipedProgram, stopProgram, type ProgramToRun, type RunningProgram } from '../piped-program.ts'
import type { HiddenAuthTerminalHost } from './auth-terminals.ts'

/** Sign-ins whose program runs unseen. Those of one agent take turns, because its programs wait at the same port. */
export interface SignInFlows {
  /** Begins a flow, in place of the account's earlier one. `accountId` is an answer of `AccountScopes.scope`. */
  start: (adapterId: AgentAdapterId, methodId: string, accountId: string | null) => Promise<{ flowId: string }>
  submitCode: (flowId: string, code: string) => void
  /** Cancels a flow, which then announces nothing. */
  cancel: (flowId: string) => Promise<void>
  cancelForAccount: (adapterId: AgentAdapterId, accountId: string | null) => Promise<void>
  cancelAll: () => Promise<void>
}

export interface SignInFlowsOptions {
  getAdapterMap: GetAdapterMap
  resolveSpawn(adapterId: AgentAdapterId, methodId: string, accountId: string | null): Promise<ProgramToRun>
  terminal: HiddenAuthTerminalHost
  emitUrl(address: SignInAddress): void
  emitComplete(outcome: SignInFlowIdentity & SignInFlowOutcome): void
  /** Looks at the login again. Answers whether the account is signed in now, and announces it. */
  revalidate(adapterId: AgentAdapterId, accountId: string | null): Promise<boolean>
  reportError(error: unknown, adapterId: AgentAdapterId, methodId: string): void
  timeoutMs?: number
}

interface Flow {
  identity: SignInFlowIdentity
  cancelled: AbortController
  program?: RunningProgram
  done?: Promise<void>
}

/** How long a flow may last: device codes are valid for a quarter of an hour. */
const flowTimeoutMs = 15 * 60_000
/** How long a program may go on after its line of success: it may still be writing its login. */
const lingerMs = 3000
const watchedCharacters = 65_536
/** How much is shown of the output of a sign-in that failed. */
const shownCharacters = 2000
/** The size of the hidden terminal, so wide that no address is broken into lines. */
const hiddenSize = { cols: 2000, rows: 24 }

export function createSignInFlows(options: SignInFlowsOptions): SignInFlows {
  const { getAdapterMap, terminal, timeoutMs = flowTimeoutMs } = options
  const flows = new Map<string, Flow>()
  const locks = createKeyedQueue()

  function startInTerminal(adapterId: string, program: ProgramToRun, onData: (chunk: string) => void): RunningProgram {
    const request = { ...program, ...hiddenSize, adapterId, label: 'Sign in' }
    const { terminalId } = terminal.startHiddenAuthTerminal(request, { onData })
    // The terminal forces a program that doesn't end when it is closed.
    const close = () => terminal.closeTerminal(terminalId)
    return {
      exited: terminal.waitForTerminalExit(terminalId),
      submitLine: (line) => terminal.sendInput(terminalId, `${line}\r`),
      terminate: close,
      forceKill: close,
    }
  }

  async function run(flow: Flow, spec: SignInSpec, spawn: ProgramToRun): Promise<SignInFlowOutcome | undefined> {
    const { identity, cancelled } = flow
    const { adapterId, accountId } = identity
    if (cancelled.signal.aborted) return undefined
    const verdict = Promise.withResolvers<'succeeded' | 'exited' | 'invalid-code' | 'timeout' | 'cancelled'>()
    const timers = [setTimeout(verdict.resolve, timeoutMs, 'timeout').unref()]
    const seen = { raw: '', text: '', hasAddress: false, hasSucceeded: false }

    function watch(chunk: string): void {
      seen.raw = (seen.raw + chunk).slice(-watchedCharacters)
      seen.text = stripVTControlCharacters(seen.raw)
      const address = seen.hasAddress ? undefined : readSignInAddress(seen.text, spec)
      if (address) options.emitUrl({ ...identity, ...address })
      seen.hasAddress ||= address !== undefined
      if (spec.invalidCodePattern?.test(seen.text)) verdict.resolve('invalid-code')
      if (seen.hasSucceeded || !spec.successPattern?.test(seen.text)) return
      seen.hasSucceeded = true
      timers.push(setTimeout(verdict.resolve, lingerMs, 'succeeded').unref())
    }

    const program = spec.needsTerminal ? startInTerminal(adapterId, spawn, watch) : startPipedProgram(spawn, watch)
    flow.program = program
    cancelled.signal.addEventListener('abort', () => verdict.resolve('cancelled'))
    void program.exited.then(() => verdict.resolve('exited'))
    const ending = await verdict.promise
    timers.forEach(clearTimeout)
    flow.program = undefined
    const isGone = ending === 'exited' || (await stopProgram(program))
    if (cancelled.signal.aborted || ending === 'cancelled') return undefined
    if (!isGone) return { success: false, reason: 'cleanup-failed' }
    if (ending === 'invalid-code' || ending === 'timeout') return { success: false, reason: ending }
    const { exitCode, signal: exitSignal } = await program.exited
    if (!seen.hasSucceeded && exitCode !== 0) {
      const output = seen.text.trim().slice(-shownCharacters)
      return { success: false, reason: 'exited', exitCode, exitSignal, output }
    }
    return (await options.revalidate(adapterId, accountId))
      ? { success: true }
      : { success: false, reason: 'signed-out' }
  }

  async function cancelWhere(isMeant: (identity: SignInFlowIdentity) => boolean): Promise<void> {
    const meant = [...flows.values()].filter(({ identity }) => isMeant(identity))
    // One that waits behind another account's flow has nothing to end.
    const running = meant.flatMap(({ program, done }) => (program && done ? [done] : []))
    for (const { cancelled } of meant) cancelled.abort()
    await Promise.all(running)
  }
  const cancelForAccount: SignInFlows['cancelForAccount'] = (adapterId, accountId) =>
    cancelWhere((flow) => flow.adapterId === adapterId && flow.accountId === accountId)

  return {
    async start(adapterId, methodId, accountId) {
      const specs = getAdapterMap().get(adapterId)?.signInSpecs ?? {}
      if (!Object.hasOwn(specs, methodId)) throw invalidRequest(`Unknown sign-in '${methodId}' for '${adapterId}'`)
      const spawn = await options.resolveSpawn(adapterId, methodId, accountId)
      void cancelForAccount(adapterId, accountId)
      const identity = { flowId: randomUUID(), adapterId, accountId }
      const flow: Flow = { identity, cancelled: new AbortController() }
      flows.set(identity.flowId, flow)
      flow.done = locks
        .run(adapterId, () => run(flow, specs[methodId]!, spawn))
        .catch((err: unknown): SignInFlowOutcome => {
          options.reportError(err, adapterId, methodId)
          return { success: false, reason: 'exited', exitCode: null, exitSignal: null, output: '' }
        })
        .then((outcome) => {
          flows.delete(identity.flowId)
          if (outcome) options.emitComplete({ ...identity, ...outcome })
        })
      return { flowId: identity.flowId }
    },
    // A pasted line break would answer the program's next question too.
    submitCode: (flowId, code) => flows.get(flowId)?.program?.submitLine(code.replace(/\p{Cc}/gu, '').trim()),
    cancel: (flowId) => cancelWhere((flow) => flow.flowId === flowId),
    cancelForAccount,
    cancelAll: () => cancelWhere(() => true),
  }
}

/**
 * Finds address and code in the output. Only what a blank or a line break follows is complete: the rest may come with
 * the next chunk.
 */
function readSignInAddress(output: string, spec: SignInSpec): Pick<SignInAddress, 'url' | 'userCode'> | undefined {
  const whole = output.slice(0, Math.max(output.lastIndexOf('\n'), output.lastIndexOf(' ')) + 1)
  const find = (pattern: RegExp) => pattern.exec(whole)?.slice(0, 2).at(-1)
  const url = find(spec.urlPattern ?? /https:\/\/\S+/)
  if (!url || spec.kind !== 'device-code') return url ? { url } : undefined
  const userCode = find(spec.userCodePattern ?? /\b[A-Z\d]{4,5}-[A-Z\d]{4,5}\b/)
  return userCode ? { url, userCode } : undefined
}
