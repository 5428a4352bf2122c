import { join } from 'node:path'
import { awaitAnswer, exchange, hooksFolder, readOrigin, replaceObject, type Json } from './exchange.ts'

const path = '/agents/hooks'

/** Answers what the hook is to print, which only one that `waits` gets. */
export async function deliverHookEvent(facts: Json, waits: boolean): Promise<Json | undefined> {
  const origin = readOrigin()
  const id = [process.pid, Date.now(), Math.random().toString(36).slice(2)].join('-')
  const event = { ...facts, origin, delivery: { id }, updatedAt: new Date().toISOString(), relayed: true, waits }
  const { status, body } = await exchange(path, event)
  // It was held and the back end has gone, or a new back end has not found the session again yet.
  if ((status === 200 && !body) || status === 503) return awaitAnswer(path, event)
  if (status === 0 && origin.clientRunId) {
    // The last of each name: a notification must not take the place of the turn's end.
    const [run, name] = [origin.clientRunId, String(facts.event)].map((part) => part.replace(/[^\w-]/g, '_'))
    replaceObject(join(hooksFolder, 'undelivered', run!, `${name}.json`), event)
  }
  return body
}

let lastReport: Promise<unknown> = Promise.resolve()

/**
 * Reports an event for an extension, whose process is the program's own. Events go out in order; one that `waits` holds
 * up no other.
 */
export function reportHookEvent(facts: Json, { waits = false } = {}): Promise<Json | undefined> {
  const answer = lastReport.then(() => deliverHookEvent({ pid: process.pid, ...facts }, waits)).catch(() => undefined)
  if (!waits) lastReport = answer
  return answer
}
