/*
 * Runs a real shell, and vim within it, to check that a view attached late ends up in the same
 * state as one that was there from the start. Input goes through one view, the test waits for its
 * effect on the screen, and then both states are compared. This is done for a followed screen and
 * for one drawn from its output. The order matters: a comparison before the expected text has
 * appeared could pass on an older screen.
 */
import { mkdtempDisposableSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { skipWithout } from '#test/kit/system-programs.ts'
import { openLiveTerminal } from './testing/live-views.ts'
import type { LiveView } from './testing/live-views.ts'

const shows = (view: LiveView, text: string) =>
  vi.waitFor(async () => expect(await view.text()).toContain(text), { timeout: 10_000, interval: 50 })
/** Whether both show the same, once the program has finished drawing. */
const areEqual = (one: LiveView, other: LiveView) =>
  vi.waitFor(async () => expect(await other.state()).toEqual(await one.state()), { timeout: 5000, interval: 100 })

test.for([
  { name: 'whose screen is followed', agentSessionId: 'a' },
  { name: 'that is drawn from its output', agentSessionId: undefined },
])(
  'a second view of a terminal $name equals the first, after megabytes of output and in vim',
  async ({ agentSessionId }, { skip }) => {
    const live = await openLiveTerminal({
      command: 'bash',
      args: ['--norc', '--noprofile'],
      extraEnv: { PS1: '> ' },
      agentSessionId,
    })
    onTestFinished(() => live.close())
    const first = live.attach('first', { claim: { cols: 100, rows: 30 } })
    await shows(first, '>')
    // Prints about two megabytes of numbers, then a coloured word as the end mark.
    live.type(first, 'seq 300000; printf "\\e[1;35mdone\\e[0m\\n"\r')
    // The echoed command contains `done` too, but only the printed one is followed by a line's end
    // and a prompt.
    await shows(first, 'done\n>')
    await areEqual(first, live.attach('at the prompt'))
    // Asked only here, so that the part before it also runs where vim is missing.
    skipWithout('vim', skip)

    using folder = mkdtempDisposableSync(join(tmpdir(), 'orvane-vim-'))
    const file = join(folder.path, 'code.c')
    const lines = Array.from({ length: 400 }, (_, line) => `int main${line}(void) { return ${line}; } /* 漢字 */\n`)
    writeFileSync(file, lines.join(''))
    live.type(first, `vim -u NONE -c 'syntax on' -c 'set number mouse=a ttymouse=sgr nocompatible' ${file}\r`)
    await shows(first, 'main25')
    live.type(first, '50Gzz0wciwlong\x1bA')
    await shows(first, 'INSERT')

    const second = live.attach('second')
    await areEqual(first, second)

    // The second view takes over with a size of its own, and both go on alike.
    live.attach('second', { claim: { cols: 72, rows: 20 } })
    expect(live.terminal).toMatchObject({ cols: 72, rows: 20 })
    live.type(second, ' more\x1b:set nonumber\r')
    await shows(first, 'int long(void) { return 49; } /* 漢字 */ more')
    await areEqual(first, second)
    live.type(second, ':q!\r')
    await shows(second, '> ')
    await areEqual(first, second)
  },
)
