import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { temporaryFolder } from './kit/folders.ts'
import { openTerminalPages, type TerminalPage, type TerminalPages } from './kit/terminal-pages.ts'

let pages: TerminalPages
beforeAll(async () => {
  pages = await openTerminalPages()
}, 120_000)
afterAll(() => pages[Symbol.asyncDispose]())

async function startShell(): Promise<string> {
  const options = { command: 'bash', args: ['--norc', '--noprofile', '-i'], extraEnv: { PS1: '$ ', HISTFILE: '' } }
  const { terminalId } = await pages.root.terminal.startTerminal(options)
  return terminalId
}

const shows = (window: TerminalPage, terminalId: string, text: string) =>
  expect.poll(async () => (await window.call('lines', terminalId)).join('\n')).toContain(text)

test('the window in which somebody works sets the size, and the others follow', async () => {
  const terminalId = await startShell()
  const wide = await pages.open([terminalId], { width: 1000, height: 700 })
  await shows(wide, terminalId, '$')
  const narrow = await pages.open([terminalId], { width: 500, height: 400 })
  const sizes = () => Promise.all([wide, narrow].map((window) => window.call('size', terminalId)))
  await expect.poll(async () => (await sizes()).map(({ cols }) => cols < 80)).toEqual([true, true])
  const { cols, rows } = await narrow.call('size', terminalId)
  await narrow.page.keyboard.type('stty size\n')
  await shows(wide, terminalId, `${rows} ${cols}`)
  await narrow.page.keyboard.type('vim -u NONE -c "set nocp" /dev/null\n')
  await shows(wide, terminalId, '"/dev/null"')
  await wide.page.bringToFront()
  await wide.page.screenshot({ path: '/tmp/t11c/passive.png' })
  await wide.page.getByRole('button', { name: 'Use it here' }).click()
  await expect.poll(async () => (await narrow.call('size', terminalId)).cols).toBeGreaterThan(cols)
  await wide.page.screenshot({ path: '/tmp/t11c/vim-wide.png' })
  await narrow.page.screenshot({ path: '/tmp/t11c/vim-narrow.png' })
  const screen = await wide.call('lines', terminalId)
  expect(await narrow.call('lines', terminalId)).toEqual(screen)
  expect(screen.length).toBeGreaterThan(rows)
  await wide.page.keyboard.type(':q\nstty size\n')
  const size = await wide.call('size', terminalId)
  await shows(narrow, terminalId, `${size.rows} ${size.cols}`)
})

test('a broken connection loses no line of output and doubles none', async () => {
  const terminalId = await startShell()
  const windows = [await pages.open([terminalId]), await pages.open([terminalId])]
  for (const window of windows) await shows(window, terminalId, '$')
  await windows[1]!.page.keyboard.type('for i in $(seq 1 100000); do echo "line $i"; done; echo the" "end\n')
  for (const window of [...windows, ...windows]) {
    await window.page.waitForTimeout(150)
    window.cutConnections()
  }
  for (const window of windows) {
    await shows(window, terminalId, 'the end')
    const numbers = async () =>
      (await window.call('lines', terminalId)).flatMap((line) =>
        /^line (\d+)$/.exec(line) ? [Number(line.slice(5))] : [],
      )
    await expect.poll(async () => (await numbers()).length).toBeGreaterThan(4900)
    const shown = await numbers()
    const gaps = shown.filter((line, index) => index > 0 && line !== shown[index - 1]! + 1)
    expect([gaps, shown.at(-1)]).toEqual([[], 100_000])
  }
})

test('what is typed over a bad connection arrives once and in order', async () => {
  using folder = temporaryFolder()
  const terminalId = await startShell()
  const window = await pages.open([terminalId])
  await shows(window, terminalId, '$')
  const file = join(folder.path, 'typed')
  await window.page.keyboard.type(`stty -echo; cat > ${file}\n`)
  await expect.poll(() => existsSync(file)).toBe(true)
  for (let from = 0; from < 10_000; from += 100) {
    if (from % 3000 === 2000) window.cutConnections()
    for (let line = from; line < from + 100; line += 10) {
      const text = Array.from({ length: 10 }, (_, index) => `${line + index}\r`).join('')
      await window.call('type', terminalId, text)
    }
  }
  await expect.poll(() => readFileSync(file, 'utf8').split('\n').length).toBe(10_001)
  expect(readFileSync(file, 'utf8')).toBe(Array.from({ length: 10_000 }, (_, line) => `${line}\n`).join(''))
})
