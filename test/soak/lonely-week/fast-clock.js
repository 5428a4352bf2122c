/** Loaded into every Node program of a server, so that they share a clock that somebody else moves on, as a sleep would. */
import { readFileSync } from 'node:fs'

const { now: realNow } = Date
const rereadMs = 50
let aheadMs = 0
let readAt = -Infinity

function now() {
  if (performance.now() - readAt > rereadMs) {
    readAt = performance.now()
    try {
      aheadMs = Number(readFileSync(process.env.ORVANE_TEST_CLOCK ?? '', 'utf8')) || aheadMs
    } catch {
      // It is being written.
    }
  }
  return realNow() + aheadMs
}

globalThis.Date = new Proxy(Date, {
  construct: (target, parts, created) => Reflect.construct(target, parts.length > 0 ? parts : [now()], created),
  get: (target, name) => (name === 'now' ? now : Reflect.get(target, name)),
})

/** What looks around every few seconds does so more often. */
globalThis.setInterval = new Proxy(setInterval, {
  apply: (target, self, [run, ms, ...rest]) => Reflect.apply(target, self, [run, ms >= 10_000 ? 1000 : ms, ...rest]),
})
