/*
 * Lets a shell in a hosted terminal print a million numbers and times them until a client in
 * another process has received the last one over a WebSocket. After each round the same command
 * runs in a bare pseudo-terminal as the yardstick. The client reports over its standard output:
 * once when it is attached, and then after each round with the amount it received. The results
 * tell the speed and also how much of the output was sent, because leaving some out would look
 * like speed.
 */
import { spawn as spawnPty } from '@lydell/node-pty'
import { writeSocketQuery } from '#common/server/socket.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { furnishProfile } from '#test/kit/lived-in/profile.ts'
import { endProcessesNaming, startProgram } from '#test/kit/processes.ts'
import type { Bench } from './bench.ts'
import { median } from './watched-browser.ts'

const megabyte = 1024 ** 2
/** The first ones fall into what the back end does after so many tasks have come at once. */
const rounds = 60
/**
 * Both sides run this same command. The numbers have 5,888,896 digits, and with the two characters
 * of each line end that makes 7,888,896 bytes, or about 7.5 MB.
 */
const printNumbers = ['seq', '1', '1000000'] as const
/** The command itself ends with the last number too. */
const lastLines = '999999\r\n1000000\r\n'

/** A page of a process of its own, which takes the output of one terminal as fast as it comes. */
const client = `
  const [address, terminalId, lastLines] = process.argv.slice(1)
  const { WebSocket } = await import('ws')
  const socket = new WebSocket(address)
  const tell = (type, data) => socket.send(JSON.stringify({ type, data }))
  const view = { viewId: 'view' }
  const attach = () => tell('terminal.attachView', { requestId: 'r', terminalId, request: view })
  let [handled, round, units, tail, isAttaching] = [0, 0, 0, '', true]
  const take = ({ epoch, throughSeq, data }) => {
    Object.assign(view, { epoch, afterSeq: throughSeq })
    units += data.length
    tail = (tail + data).slice(-lastLines.length)
  }
  socket.on('open', attach)
  socket.on('message', (content) => {
    const text = content.toString()
    handled += text.length
    tell('delivery.confirm', { handled })
    const { type, data } = JSON.parse(text)
    if (type === 'terminal-output-v2' && !isAttaching) take(data)
    if (type === 'terminal.delivery.notice') {
      isAttaching = true
      attach()
    }
    if (type === 'terminal.attachView.result') {
      if (!view.resumeToken) console.log('attached')
      isAttaching = false
      view.resumeToken = data.attachment.binding.lease
      take(data.attachment.replay)
    }
    if (tail === lastLines) {
      console.log('received', ++round, units)
      units = 0
      tail = ''
    }
  })`

/** Output of a terminal, as fast as it comes, in the back end of a heavy user. */
export default (async () => {
  // Declared before the `try`, so the folder is removed after the `finally` block has ended
  // everything that may still use it.
  using folder = temporaryFolder()
  const { logger } = createRecordingLogger()
  const root = openScratchBackend(folder.path, logger)
  using _profile = await furnishProfile(root, 'large')
  // Port 0 lets the system choose a free port, which the client's address then takes from the
  // server.
  const server = await startBackendServer({ root, pagesFolder: folder.path, port: 0, version: {} })
  try {
    const { terminalId } = await root.terminal.startTerminal({ command: 'sh', extraEnv: { PS1: '' } })
    const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
    const wishes = { scopesSessionStreams: true, offersViewRequests: true, legacyOutputScoped: true }
    const query = writeSocketQuery({
      token,
      clientId: 'bench-page',
      deliveryGeneration: 1,
      countsEvents: true,
      ...wishes,
    })
    // With `-e` there is no script path in `process.argv`, so the client's `slice(1)` begins with
    // the address.
    await using page = await startProgram({
      command: process.execPath,
      args: ['--input-type=module', '-e', client, `ws://127.0.0.1:${server.port}/ws?${query}`, terminalId, lastLines],
    })
    // Without an attached view, the first round would also time the start of the client's process
    // and its connection.
    await page.waitForOutput(/attached/)
    const seconds = { ours: [] as number[], yardstick: [] as number[] }
    // Each round overwrites these, as every round prints the same amount. The times are kept for
    // all rounds.
    let [sent, printed] = [0, 0]
    // Starts at 1 because the client raises its counter before it reports, so its first line is
    // `received 1`.
    for (let round = 1; round <= rounds; round++) {
      const startedAt = performance.now()
      root.terminal.sendInput(terminalId, `${printNumbers.join(' ')}\n`)
      // The space after the number keeps round 1 from matching `received 10`, and the line end
      // makes sure that the amount has arrived with all its digits. The client counts characters,
      // which are bytes here because the output is ASCII.
      const [, units] = await page.waitForOutput(new RegExp(`received ${round} (\\d+)\\n`), 60_000)
      seconds.ours.push((performance.now() - startedAt) / 1000)
      // Runs after the hosted round has ended, so that the two do not compete, yet close enough to
      // meet the same state of the machine.
      const bare = await timeBarePty()
      seconds.yardstick.push(bare.seconds)
      sent = Number(units)
      printed = bare.bytes
    }
    // Both speeds divide the same printed amount by their median time, so they compare time alone:
    // 7.5 MB in 0.25 s are 30 MB/s. Whether the view was sent all of it is left to the second
    // result.
    return [
      {
        what: 'output of a hosted terminal at a view, against the bare pseudo-terminal',
        ours: printed / megabyte / median(seconds.ours),
        yardstick: printed / megabyte / median(seconds.yardstick),
        unit: 'MB/s',
        wanted: { atLeast: 0.9 },
      },
      {
        what: 'how much of it the view was sent',
        ours: sent / megabyte,
        yardstick: printed / megabyte,
        unit: 'MB',
        wanted: { atLeast: 0.99 },
      },
    ]
  } finally {
    // The client has already been ended here, as it belongs to the `try` block. The server goes
    // before the back end that it serves, and processes that still name the folder go last.
    await server.close()
    await root.shutdown({ endSessions: true })
    endProcessesNaming(folder.path)
  }
}) satisfies Bench

async function timeBarePty(): Promise<{ bytes: number; seconds: number }> {
  const [file, ...args] = printNumbers
  const startedAt = performance.now()
  let bytes = 0
  // Without an encoding the output comes as buffers, so `length` counts bytes and no time goes
  // into decoding.
  const pty = spawnPty(file, args, { encoding: null })
  pty.onData((output) => (bytes += output.length))
  await new Promise((resolve) => pty.onExit(resolve))
  return { bytes, seconds: (performance.now() - startedAt) / 1000 }
}
