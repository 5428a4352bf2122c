/*
 * Measures what a page that stops reading costs the others and the back end. Each page is a
 * Node.js process of its own with a WebSocket to a server in this process, which emits 800 frames
 * of terminal output. A reading page subtracts the time stamped on each frame from its own time
 * and prints the median. That median is taken once alone and once beside a paused page, and the
 * memory held before and after gives the second row.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { writeSocketQuery } from '#common/server/socket.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import type { Bench } from './bench.ts'

/**
 * Has to stay even, because the client script reads its median at index `frames / 2`, here 400.
 * Together the frames make 800 × 64 KiB = 50 MB.
 */
const frames = 800
const frameLength = 64 * 1024
const megabyte = 1024 * 1024

/** A page of a process of its own: one that keeps up, or one that stops reading as soon as it is connected. */
const client = `
  const [address, mode] = process.argv.slice(1)
  const { WebSocket } = await import('ws')
  const socket = new WebSocket(address)
  const delays = []
  let handled = 0
  socket.on('message', (content) => {
    const text = content.toString()
    handled += text.length
    const { type, data } = JSON.parse(text)
    if (type === 'server.hello') console.log('connected')
    if (mode === 'still') return socket.pause()
    if (data?.at) delays.push(performance.timeOrigin + performance.now() - data.at)
    socket.send(JSON.stringify({ type: 'delivery.confirm', data: { handled } }))
    if (delays.length === ${frames}) console.log('median', delays.sort((a, b) => a - b)[${frames / 2}])
  })`

const bench: Bench = async () => {
  using folder = temporaryFolder()
  const { logger } = createRecordingLogger()
  const root = openScratchBackend(folder.path, logger)
  const server = await startBackendServer({ root, pagesFolder: folder.path, port: 0, version: {} })
  // Resolves when the client has printed `connected`, so no output is emitted before the page is
  // there to get it. A client in `still` mode pauses on its first message and confirms nothing.
  const connect = async (clientId: string, mode: string) => {
    const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
    const wishes = { scopesSessionStreams: false, offersViewRequests: false, legacyOutputScoped: false }
    const query = writeSocketQuery({ token, clientId, deliveryGeneration: 1, countsEvents: true, ...wishes })
    const address = `ws://127.0.0.1:${server.port}/ws?${query}`
    // With `-e`, the arguments after the script start at index 1 of `process.argv`, which is where
    // the client looks for address and mode.
    const page = await startProgram({
      command: process.execPath,
      args: ['--input-type=module', '-e', client, address, mode],
    })
    await page.waitForOutput(/connected/)
    return page
  }
  const timeOutput = async (clientId: string) => {
    await using page = await connect(clientId, 'fast')
    await emitOutput(root)
    return Number((await page.waitForOutput(/median ([\d.]+)/, 30_000))[1])
  }

  try {
    // Its time is dropped: it takes the cost of first calls away from the two runs that are
    // compared.
    await timeOutput('warm-up-page')
    const alone = await timeOutput('lonely-page')
    // Read after the first two runs, so that what they leave behind is not charged to the page
    // that stands still.
    const before = heldBytes()
    // Stays connected to the end of the try block, so it misses the whole next run and still holds
    // its share when memory is read.
    await using _still = await connect('still-page', 'still')
    const beside = await timeOutput('other-page')
    const held = (heldBytes() - before) / megabyte
    return [
      {
        what: 'the way of terminal output to a page, with another page that stands still, against without',
        ours: beside,
        yardstick: alone,
        unit: 'ms',
        wanted: { atMost: 2 },
      },
      {
        what: 'memory that the page which stands still costs, against the output that it missed',
        ours: held,
        yardstick: (frames * frameLength) / megabyte,
        unit: 'MB',
        wanted: { atMost: 0.2 },
      },
    ]
  } finally {
    await server.close()
    await root.shutdown()
  }
}

export default bench

async function emitOutput({ events }: BackendRoot): Promise<void> {
  const data = 'x'.repeat(frameLength)
  for (let seq = 0; seq < frames; seq++) {
    // `timeOrigin` plus `now()` is a time that two processes can compare; `now()` alone counts
    // from the start of each.
    events.emit('terminal-output', { terminalId: 't1', data, at: performance.timeOrigin + performance.now() })
    // Pauses after frames 0, 4, 8 and so on, 200 times in all. Without these pauses the loop would
    // never let go of the event loop, and sockets could neither send nor read confirmations.
    if (seq % 4 === 0) await sleep(4)
  }
}

function heldBytes(): number {
  setFlagsFromString('--expose-gc')
  // A flag set after the start only reaches contexts made later, so `gc` is taken from a new one.
  const collect = runInNewContext('gc') as () => void
  collect()
  // `external` adds the buffers that lie outside the JavaScript heap, where bytes waiting for a
  // socket may be.
  const { heapUsed, external } = process.memoryUsage()
  return heapUsed + external
}
