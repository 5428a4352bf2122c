/*
 * Measures how fast output reaches a terminal view and how fast a paste reaches a program, with
 * one shell that serves all rounds. Output is compared with a bare terminal widget, and a paste
 * through `type` with the same text through `sendInput`. Each round measures all four, and the
 * fastest round of each gives its rate.
 */
import { statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openTerminalPages, type TerminalPage } from '#test/kit/terminal-pages.ts'
import type { Bench } from './bench.ts'

const megabyte = 1024 ** 2
const rounds = 3

const lineOf = (number: number) =>
  `${number}: the composer loses letters when a draft comes back late, \x1b[32mor so\x1b[0m\r\n`

/** What people wait for in front of a terminal, as a page shows it. */
const terminalView: Bench = async () => {
  using folder = temporaryFolder()
  const file = join(folder.path, 'output')
  let text = ''
  // All characters are ASCII, so the length of the text is also its size in bytes. The loop ends
  // with the first line that reaches 20 MB.
  for (let number = 0; text.length < 20 * megabyte; number++) text += lineOf(number)
  writeFileSync(file, text)

  await using pages = await openTerminalPages()
  const { terminalId } = await pages.root.terminal.startTerminal({ command: 'sh', extraEnv: { PS1: '$ ' } })
  const window = await pages.open([terminalId])
  // The prompt is known from `PS1`. Once it shows, the shell takes commands.
  await until(async () => (await window.call('lines', terminalId)).join('').includes('$'))

  const output = { ours: [] as number[], yardstick: [] as number[] }
  const paste = { ours: [] as number[], yardstick: [] as number[] }
  const target = join(folder.path, 'pasted')
  for (let round = 0; round < rounds; round++) {
    // The quotes keep the typed command from ending the measurement: the echo shows `the" "end 0`,
    // and just the output of the command reads `the end 0`.
    output.ours.push(
      await window.call('timeOutput', terminalId, `cat ${file}; echo the" "end ${round}\r`, `the end ${round}`),
    )
    output.yardstick.push(await window.call('timeBareWidget', lineOf(round), text.length))
    paste.ours.push(await timePaste(window, { terminalId, target: `${target}-${round}`, road: 'type' }))
    paste.yardstick.push(await timePaste(window, { terminalId, target: `${target}-plain-${round}`, road: 'sendInput' }))
  }
  return [
    {
      what: '20 MB of output to the last byte that a view has parsed, against the same text in a bare widget',
      ours: rate(text.length, output.ours),
      yardstick: rate(text.length, output.yardstick),
      unit: 'MB/s',
      wanted: { atLeast: 0.7 },
    },
    {
      what: 'a paste of 1 MB that arrives once and in order, against one that nobody proves',
      ours: rate(megabyte, paste.ours),
      yardstick: rate(megabyte, paste.yardstick),
      unit: 'MB/s',
      wanted: { atLeast: 0.7 },
    },
  ]
}

export default terminalView

async function timePaste(
  window: TerminalPage,
  { terminalId, target, road }: { terminalId: string; target: string; road: 'type' | 'sendInput' },
): Promise<number> {
  // Undefined as long as the file does not exist, which is different from an empty file.
  const size = () => statSync(target, { throwIfNoEntry: false })?.size
  await window.call('type', terminalId, `stty -echo; cat > ${target}\r`)
  // The shell creates the file when it starts `cat`, after `stty` has run. Size 0 therefore means
  // that the echo is off and the paste has a reader.
  await until(() => size() === 0)
  const started = performance.now()
  // 63 letters and a return make 64 bytes, and 16,384 such lines make exactly 1 MB. The terminal
  // hands input on line by line and limits the length of a line, so the text cannot be one long
  // line.
  await window.call(road, terminalId, `${'x'.repeat(63)}\r`.repeat(megabyte / 64))
  await until(() => size() === megabyte)
  const took = performance.now() - started
  // Ctrl-D at the start of a line ends the input of `cat`. The shell then runs the rest and turns
  // the echo on again for the next round.
  await window.call('type', terminalId, '\x04stty echo\r')
  return took
}

async function until(isSo: () => boolean | Promise<boolean>): Promise<void> {
  while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, 2))
}

/**
 * Takes the shortest time, as other work on the machine can only add to it: 20 MB in 500 and 400
 * ms give 50 MB/s.
 */
const rate = (bytes: number, times: readonly number[]) => bytes / megabyte / (Math.min(...times) / 1000)
