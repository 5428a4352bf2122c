/*
 * Sends events one at a time to the address in a signed endpoint file, and counts one as delivered
 * only when the reply carries the matching MAC. The sequence number, the queue and the loss record
 * belong to the module, so all runs in a process share them.
 */
import { post, readObject, replaceObject } from './exchange.ts'

/** The sending side of `envelope-codec.ts`. */

interface Run {
  token: string
  runId: string
  epoch: string
  endpointFile: string
}

const mostWaiting = 256
const maxEventBytes = 512 * 1024

let lastSeq = 0
let waiting = 0
let lastSend: Promise<unknown> = Promise.resolve()
let loss: { revision: number; from: number; to: number } | undefined

/** Events go out in order. One that cannot is reported as lost, in a file that the back end reads. */
export function sendSealedEvent(run: Run, facts: { event: string; hookInput: unknown }): Promise<unknown> {
  // A refused event uses up its number too, so the receiver finds a gap there.
  const seq = ++lastSeq
  const payload = JSON.stringify({ ...facts, kind: 'event', seq, hostPid: process.pid })
  if (waiting >= mostWaiting) return Promise.resolve(reportLoss(run, seq, 'capacity'))
  if (Buffer.byteLength(payload) > maxEventBytes) return Promise.resolve(reportLoss(run, seq, 'size'))
  waiting++
  lastSend = lastSend.then(async () => {
    // The failure is caught here, so the chain goes on and later events are still sent.
    if (!(await send(run, payload).catch(() => false))) reportLoss(run, seq, 'delivery')
    waiting--
  })
  return lastSend
}

async function send(run: Run, payload: string): Promise<boolean> {
  // Read anew for each event, so a replaced endpoint file counts from the next one on.
  const { url, mac: signature } = readObject(run.endpointFile) ?? {}
  if (typeof url !== 'string' || signature !== macOf(run, 'descriptor', url)) return false
  const { port, pathname } = new URL(url)
  const mac = macOf(run, 'request', payload)
  const { body } = await post(Number(port), pathname, { runId: run.runId, payload, mac })
  // The acknowledgement signs the MAC of this very request, so one for another event doesn't
  // match.
  return body?.mac === macOf(run, 'ack', mac)
}

function reportLoss(run: Run, seq: number, reason: string): void {
  // One span covers all losses so far: after 3 and then 7 are lost, it is revision 2, from 3 to 7,
  // even if 5 arrived.
  loss = {
    revision: (loss?.revision ?? 0) + 1,
    from: Math.min(loss?.from ?? seq, seq),
    to: Math.max(loss?.to ?? 0, seq),
  }
  const payload = JSON.stringify({ kind: 'loss', hostPid: process.pid, ...loss, seq: loss.to, reason })
  try {
    replaceObject(`${run.endpointFile}.loss`, { payload, mac: macOf(run, 'loss', payload) })
  } catch {
    // The gap in the numbers tells the same with the next event.
  }
}

function macOf({ token, runId, epoch }: Run, purpose: string, content: string): string {
  const { createHash, createHmac } = process.getBuiltinModule('node:crypto')
  const key = createHash('sha256').update(token).digest('hex')
  // The purpose is signed too, so a MAC made for a request can't pass as an acknowledgement.
  return createHmac('sha256', key).update([purpose, runId, epoch, content].join('\0')).digest('hex')
}
