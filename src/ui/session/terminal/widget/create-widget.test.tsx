/*
 * Runs the real widget in a browser page and checks what it draws, answers and sends when output
 * is written or replayed. Each test opens its own widget and waits for the callback of one write
 * before it goes on, since the widget reads its input asynchronously.
 */
import { expect, test } from 'vitest'
import { createTerminalWidget } from './create-widget.ts'
import { attachTerminalKeyHandler } from './keys.ts'

const font = { family: 'monospace', size: 13, lineHeight: 1.2, isLoaded: true }

function openWidget() {
  const place = document.createElement('div')
  place.style.height = '300px'
  document.body.append(place)
  const widget = createTerminalWidget(font)
  widget.terminal.open(place)
  const draws: string[] = []
  // The second row from the end: output that ends with a line break leaves the cursor on an empty
  // last row.
  const lastLine = () => widget.terminal.buffer.active.getLine(widget.terminal.buffer.active.length - 2)
  widget.terminal.onRender(() => draws.push(lastLine()?.translateToString(true) ?? ''))
  return {
    widget,
    draws,
    // Runs when the `using` scope ends, also after a failed expectation.
    [Symbol.dispose]() {
      widget.dispose()
      place.remove()
    },
  }
}

test('a long replay appears at once when it is read, and the page goes on meanwhile', async () => {
  using opened = openWidget()
  const { widget, draws } = opened
  await expect.poll(() => draws.length).toBeGreaterThan(0)
  // Drops the draws of the still empty terminal, which would otherwise count below.
  draws.length = 0
  let turns = 0
  const timer = setInterval(() => turns++)
  // About 709,000 characters, which `replay` splits into 22 pieces of at most 32,768.
  const lines = Array.from({ length: 60_000 }, (_, number) => `line ${number}\r\n`).join('')
  await new Promise<void>((resolve) => widget.replay(`\x1bc${lines}`, resolve))
  clearInterval(timer)
  // The timer can tick only when the widget gives way to the page between pieces.
  expect(turns).toBeGreaterThan(3)
  await expect.poll(() => draws.length).toBeGreaterThan(0)
  // A single distinct value shows that no draw caught the replay halfway.
  expect(new Set(draws)).toEqual(new Set(['line 59999']))
})

test('whoever hid the cursor, a view that begins anew has one', async () => {
  using opened = openWidget()
  const { widget } = opened
  const answers: string[] = []
  widget.onInput = (text) => answers.push(text)
  // Hides the cursor, then asks for its mode. The answer ends in `2` for hidden and in `1` for
  // shown.
  await new Promise<void>((resolve) => widget.write('\x1b[?25l\x1b[?25$p', resolve))
  await new Promise<void>((resolve) => widget.replay('\x1bc$ \x1b[?25$p', resolve))
  expect(answers).toEqual(['\x1b[?25;2$y', '\x1b[?25;1$y'])
})

test('Shift+Enter is another key than Enter for a program that asks for it, and for no other', async () => {
  using opened = openWidget()
  const { widget } = opened
  const { terminal } = widget
  const options = { appHotkeys: null, windowsShell: false, tabLeavesTerminal: false, swallowCtrlZ: false }
  attachTerminalKeyHandler(terminal, {
    ...options,
    reservePaste: () => () => {},
    // A getter, so that the state is read when it is needed; a copied value would date from before
    // the outputs below.
    get tellsKeysApart() {
      return widget.tellsKeysApart()
    },
  })
  const typed: string[] = []
  widget.onInput = (text) => typed.push(text)
  // The outputs add up in one terminal: nothing asked, a mode pushed, another pushed and popped
  // again, the first one popped, and one pushed but cleared by a reset. Only the second and third
  // leave a mode in force.
  for (const output of ['$ ', '\x1b[>5u', '\x1b[>1u\x1b[<u', '\x1b[<u', '\x1b[>1u\x1bc']) {
    await new Promise<void>((resolve) => widget.write(output, resolve))
    for (const shiftKey of [true, false]) {
      const key = { key: 'Enter', code: 'Enter', keyCode: 13, shiftKey, cancelable: true }
      terminal.textarea!.dispatchEvent(new KeyboardEvent('keydown', key))
    }
  }
  const apart = ['\x1b[13;2u', '\r']
  expect(typed).toEqual(['\r', '\r', ...apart, ...apart, '\r', '\r', '\r', '\r'])
})

test('whoever reads older lines stays there while later ones are made up for, and when all are drawn anew', async () => {
  using opened = openWidget()
  const { widget } = opened
  const lines = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, at) => `\r\nline ${from + at}`).join('')
  const replay = (data: string) => new Promise<void>((resolve) => widget.replay(data, resolve))
  const { active } = widget.terminal.buffer
  const topLine = () => active.getLine(active.viewportY)?.translateToString(true)
  await replay(`\x1bc${lines(0, 200)}`)
  widget.terminal.scrollToLine(100)
  const before = topLine()
  await replay(lines(200, 240))
  expect(topLine()).toBe(before)
  // Begins with a reset, which loses the scroll position. The same 241 rows come back, so the
  // distance from the end leads to row 100 again.
  await replay(`\x1bc${lines(0, 240)}`)
  expect(topLine()).toBe(before)
})
