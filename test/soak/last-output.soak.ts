/*
 * Lets a program print the numbers from 1 to 4000 in a hosted terminal and checks that the text
 * arrives whole. The text has two sources, the snapshot at the time of attaching and the frames
 * after it, and both go through the same function in order.
 */
import { launchOf, startOrbiter } from '#orbiter/testing/running-orbiter.ts'
import type { Soak } from './soak.ts'

const lastNumber = 4000

export default {
  what: 'programs in hosted terminals that print 20 KB and end at once',
  rounds: 300,
  async run(rounds) {
    for (let round = 0; round < rounds; round += 1) {
      await using orbiter = await startOrbiter()
      const connection = await orbiter.connect()
      await connection.spawn({ ...launchOf('seq', '1', `${lastNumber}`), pty: { cols: 80, rows: 24 } })
      let text = ''
      const take = ({ b64 }: { b64: string }) => void (text += Buffer.from(b64, 'base64').toString())
      let isOver = false
      await connection.attachPty((snapshot) => {
        snapshot.output.forEach(take)
        isOver = snapshot.exit !== undefined
      }, take)
      // A program that ended before the attachment has its exit in the snapshot, and then no frame
      // is awaited.
      while (!isOver) {
        const frame = await connection.nextPtyFrame()
        if (frame.t === 'pty_output') take(frame)
        isOver = frame.t === 'pty_exit'
      }
      // The terminal ends lines with both characters, and the last break leaves an empty piece, so
      // 4000 numbers make 4001 pieces.
      const lines = text.split('\r\n')
      const isWhole =
        lines.length === lastNumber + 1 && lines.every((line, index) => line === `${index + 1}` || line === '')
      if (!isWhole)
        throw new Error(`In round ${round} only ${lines.length - 1} of ${lastNumber} lines came: ${text.slice(-200)}`)
    }
  },
} satisfies Soak
