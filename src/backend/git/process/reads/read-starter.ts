import { spawn, type ChildProcess } from 'node:child_process'
import { tmpdir } from 'node:os'
import { entryFile } from '#backend/foundation/entries.ts'
import type { ProcessOptions, ProcessOutcome } from '../start-process.ts'
import type { ReadJob, ReadReply, ReadRequest } from './read-messages.ts'

export interface ReadStarter {
  /** Says how many reads are about to come. */
  expect(count: number): void
  /** Runs a program in a helper process. Answers nothing when there is none, or it could not: the caller runs it then. */
  run(
    program: string,
    args: readonly string[],
    options: Omit<ReadJob, 'program' | 'args'> & Pick<ProcessOptions, 'cancellation'>,
  ): Promise<ProcessOutcome | undefined> | undefined
}

interface Host {
  child: ChildProcess
  isReady: boolean
  /** How each read that the process runs is answered, by the read's id. */
  runs: Map<number, (outcome: ProcessOutcome | undefined) => void>
  idle?: NodeJS.Timeout
}

/** A back end that reads less than this gains nothing from a further process. */
const readsBeforeHelp = 10
/** A host starts one program at a time, and on a busy machine each start waits for its turn. */
const mostHosts = 3
const runsBeforeNextHost = 4
const idleMs = 60_000

/** Keeps small processes that start git's reads, while there are many. They never keep the back end alive. */
export function createReadStarter(): ReadStarter {
  const hosts = new Set<Host>()
  let [directReads, lastId] = [0, 0]

  function startHost() {
    const child = spawn(process.execPath, [entryFile('git-reads')], {
      cwd: tmpdir(),
      // Each read brings its own environment. This one is for machines on which Node.js doesn't start without.
      env: { LD_LIBRARY_PATH: process.env.LD_LIBRARY_PATH },
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
    })
    const host: Host = { child, isReady: false, runs: new Map() }
    const lose = () => {
      hosts.delete(host)
      for (const answer of host.runs.values()) answer(undefined)
    }
    hosts.add(host)
    child.on('message', (reply: ReadReply) => {
      if (reply.type === 'ready') host.isReady = true
      else host.runs.get(reply.id)?.(reply.outcome)
    })
    child.on('error', lose)
    child.on('disconnect', lose)
    child.unref()
    child.channel?.unref()
    directReads = 0
  }

  function end(host: Host) {
    hosts.delete(host)
    if (host.child.connected) host.child.disconnect()
  }

  function findHost(): Host | undefined {
    const ready = [...hosts].filter(({ isReady }) => isReady)
    const [host] = ready.sort((a, b) => a.runs.size - b.runs.size)
    const isShort = host ? host.runs.size >= runsBeforeNextHost : ++directReads > readsBeforeHelp
    if (isShort && ready.length === hosts.size && hosts.size < mostHosts) startHost()
    return host
  }

  return {
    expect(count) {
      const needed = Math.min(mostHosts, Math.floor(count / readsBeforeHelp))
      while (hosts.size < needed) startHost()
    },

    run(program, args, { cancellation, ...options }) {
      const host = cancellation?.aborted ? undefined : findHost()
      if (!host) return undefined
      const { child, runs } = host
      const id = ++lastId
      // A message that can't be sent goes to a host that is lost, which `disconnect` tells.
      const send = (request: ReadRequest) => child.connected && child.send(request, () => {})
      const abort = () => send({ type: 'abort', id })

      clearTimeout(host.idle)
      child.channel?.ref()
      cancellation?.addEventListener('abort', abort, { once: true })
      return new Promise<ProcessOutcome | undefined>((resolve) => {
        runs.set(id, resolve)
        send({ type: 'run', id, job: { ...options, program, args } })
      }).finally(() => {
        cancellation?.removeEventListener('abort', abort)
        runs.delete(id)
        if (runs.size > 0) return
        child.channel?.unref()
        host.idle = setTimeout(end, idleMs, host).unref()
      })
    },
  }
}
