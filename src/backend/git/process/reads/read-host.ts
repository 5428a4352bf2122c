// Starts git's reads for the back end. To start a process, Linux copies the tables of all memory that its parent holds,
// and nothing else runs there meanwhile. This process holds little.
import { startProcess } from '../start-process.ts'
import type { ReadReply, ReadRequest } from './read-messages.ts'

const aborts = new Map<number, AbortController>()
const send = (reply: ReadReply) => void process.send?.(reply, () => {})

async function run({ id, job: { program, args, ...options } }: ReadRequest & { type: 'run' }) {
  const abort = new AbortController()
  aborts.set(id, abort)
  const outcome = await startProcess(program, args, { ...options, cancellation: abort.signal }).outcome
  aborts.delete(id)
  send({ type: 'ended', id, outcome: outcome.startError ? undefined : outcome })
}

process.on('message', (request: ReadRequest) => {
  if (request.type === 'run') void run(request)
  else aborts.get(request.id)?.abort()
})
process.on('disconnect', () => process.exit(0))
// A Ctrl+C in the terminal is meant for the back end, which still reads while it ends.
process.on('SIGINT', () => {})
// The back end may have ended while this file was loading.
if (!process.connected) process.exit(0)
send({ type: 'ready' })
