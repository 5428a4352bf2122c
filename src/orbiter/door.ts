/*
 * Keeps a connection waiting until its hello shows the token, then hands each later command to the
 * taker that `admit` gave. `take` holds the stage: first it accepts nothing but a hello, then it
 * throws at any command while `admit` is being answered, and at last it is that taker. An error
 * thrown while a chunk is handled drops the connection through the link.
 */
import { createHash, timingSafeEqual } from 'node:crypto'
import type { Socket } from 'node:net'
import { LineBuffer } from '#backend/foundation/files/line-buffer.ts'
import { wireLimits, type OrbiterCommand } from '#common/orbiter/frames.ts'
import { CommandError, parseCommand } from './commands.ts'
import { BackEndLink } from './link.ts'
import { log } from './log.ts'

const helloTimeoutMs = 10_000

/** Takes the commands of one connection. */
export type CommandTaker = (command: OrbiterCommand) => void

/** Lets in who shows the token: `admit` is asked what becomes of the commands after `hello`. */
export function watchDoor(
  socket: Socket,
  token: string,
  admit: (link: BackEndLink, isProbe: boolean) => CommandTaker | Promise<CommandTaker>,
): void {
  const link = new BackEndLink(socket)
  const lines = new LineBuffer(wireLimits.maxFrameBytes)
  let take: CommandTaker = (command) => {
    if (command.t !== 'hello') throw new CommandError(`a ${command.t} came before the hello`)
    clearTimeout(patience)
    if (!isSame(command.token, token)) return link.refuse('auth')
    // Even if `admit` answers at once, its taker is set in a later microtask, so a command in the
    // same chunk as the hello still ends here.
    take = () => {
      throw new CommandError('a command came before the welcome')
    }
    void Promise.resolve(admit(link, command.probe === true)).then((taker) => (take = taker))
  }
  const patience = setTimeout(() => socket.destroy(), helloTimeoutMs)

  socket.on('data', (chunk: Buffer) => {
    try {
      for (const line of lines.push(chunk)) {
        if (!link.isOpen) return
        take(parseCommand(Buffer.from(line.buffer, line.byteOffset, line.length).toString()))
      }
    } catch (err) {
      link.fail(err)
    }
  })
  socket.on('error', (err) => log('lost the back end', err))
  socket.on('close', () => clearTimeout(patience))
}

/** Takes as long for a wrong token as for the right one. */
function isSame(given: string, expected: string): boolean {
  // `timingSafeEqual` throws when lengths differ; digests are 32 bytes each, whatever the length
  // of the given token.
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(given), digest(expected))
}
