/*
 * Shows real shells in browser windows and checks what the windows draw, what they send to the
 * shell and what they keep in memory. One set of pages is opened before the first test and shared;
 * a test starts its own shell, opens windows on it, and types into them or calls helpers in the
 * page. Because output arrives late, checks poll the rows of a window until a text appears.
 * Commands are often typed with odd quotes, as in echo "one" line, so that the echoed command
 * doesn't contain the text that is awaited from its output.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { temporaryFolder } from './kit/folders.ts'
import { openTerminalPages, type TerminalPage, type TerminalPages } from './kit/terminal-pages.ts'

// Each test opens several windows, which are slow where no graphics card draws them.
vi.setConfig({ testTimeout: 240_000 })

let pages: TerminalPages
beforeAll(async () => {
  pages = await openTerminalPages()
}, 120_000)
afterAll(() => pages[Symbol.asyncDispose]())

/**
 * No start files, a fixed prompt and no history file keep the screen the same from run to run, so
 * tests can wait for $ and for exact rows.
 */
async function startShell(): Promise<string> {
  const options = { command: 'bash', args: ['--norc', '--noprofile', '-i'], extraEnv: { PS1: '$ ', HISTFILE: '' } }
  const { terminalId } = await pages.root.terminal.startTerminal(options)
  return terminalId
}

/**
 * Rows are joined by newlines, so a text can reach over several of them: 'the last\n$' needs the
 * prompt right below. lastRows limits how much is read.
 */
const shows = (tab: TerminalPage, terminalId: string, text: string, lastRows?: number) =>
  expect.poll(async () => (await tab.call('lines', terminalId, lastRows)).join('\n')).toContain(text)

test('the window in which somebody works sets the size, and the others follow', async () => {
  const terminalId = await startShell()
  await using wide = await pages.open([terminalId], { width: 1000, height: 700 })
  await shows(wide, terminalId, '$')
  await using narrow = await pages.open([terminalId], { width: 500, height: 400 })
  const sizes = () => Promise.all([wide, narrow].map((tab) => tab.call('size', terminalId)))
  // The window of 1000 pixels has to shrink its grid to that of the narrow one, which was opened
  // after it.
  await expect.poll(async () => (await sizes()).map(({ cols }) => cols < 80)).toEqual([true, true])
  const { cols, rows } = await narrow.call('size', terminalId)
  // stty prints rows and columns as the shell's side knows them, so the size must have reached the
  // program and not just the drawing.
  await narrow.type('stty size\n')
  await shows(wide, terminalId, `${rows} ${cols}`)
  await narrow.type('vim -u NONE -c "set nocp" /dev/null\n')
  await shows(wide, terminalId, '"/dev/null"')
  await wide.page.bringToFront()
  await wide.page.getByRole('button', { name: 'Use it here' }).click()
  await expect.poll(async () => (await narrow.call('size', terminalId)).cols).toBeGreaterThan(cols)
  // The program draws its screen anew, and the windows hear of it one after the other.
  await vi.waitFor(async () => {
    const screen = await wide.call('lines', terminalId)
    expect(screen.length).toBeGreaterThan(rows)
    expect(await narrow.call('lines', terminalId)).toEqual(screen)
  })
  await wide.type(':q\n')
  await shows(wide, terminalId, '/dev/null\n$')
  await wide.type('stty size\n')
  const size = await wide.call('size', terminalId)
  await shows(narrow, terminalId, `${size.rows} ${size.cols}`)
})

test('a page that is loaded anew has its terminals to itself, also those that nobody works in', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await tab.type('stty size\n')
  const { rows, cols } = await tab.call('size', terminalId)
  await shows(tab, terminalId, `${rows} ${cols}`)
  // The changed address loads the page anew, and nobody types after that. The old rows and the
  // absence of a button to take over show that the page got its terminal back unasked.
  await tab.page.goto(`${tab.page.url()}&idle`)
  await shows(tab, terminalId, `${rows} ${cols}`)
  await expect.poll(() => tab.page.getByRole('button', { name: 'Use it here' }).count()).toBe(0)
})

test('a broken connection loses no line of output and doubles none', async () => {
  const terminalId = await startShell()
  await using one = await pages.open([terminalId])
  await using other = await pages.open([terminalId])
  const windows = [one, other]
  for (const tab of windows) await shows(tab, terminalId, '$')
  await windows[1]!.type('for i in $(seq 1 100000); do echo "line $i"; done; echo the" "end\n')
  // Two rounds over both windows make two cuts for each, set 150 ms apart to fall into the stream
  // of output.
  for (const tab of [...windows, ...windows]) {
    await tab.page.waitForTimeout(150)
    tab.cutConnections()
  }
  for (const tab of windows) {
    await shows(tab, terminalId, 'the end')
    const numbers = async () =>
      (await tab.call('lines', terminalId)).flatMap((line) =>
        /^line (\d+)$/.exec(line) ? [Number(line.slice(5))] : [],
      )
    await expect.poll(async () => (await numbers()).length).toBeGreaterThan(4900)
    const shown = await numbers()
    // A row must be one more than the row before it: 7, 9 shows a loss and 7, 7 a double. Old rows
    // may have scrolled out of what the window keeps, so the list need not start at 1.
    const gaps = shown.filter((line, index) => index > 0 && line !== shown[index - 1]! + 1)
    expect([gaps, shown.at(-1)]).toEqual([[], 100_000])
  }
})

test('what is typed over a bad connection arrives once and in order', async () => {
  using folder = temporaryFolder()
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await shows(tab, terminalId, '$')
  const file = join(folder.path, 'typed')
  // With echo off and cat writing to a file, the file alone tells what arrived. It exists once the
  // shell has run the line, and the numbers are typed only then.
  await tab.type(`stty -echo; cat > ${file}\n`)
  await expect.poll(() => existsSync(file)).toBe(true)
  for (let from = 0; from < 10_000; from += 100) {
    // This holds for 2000, 5000 and 8000, so the connection breaks three times.
    if (from % 3000 === 2000) tab.cutConnections()
    for (let line = from; line < from + 100; line += 10) {
      const text = Array.from({ length: 10 }, (_, index) => `${line + index}\r`).join('')
      await tab.call('type', terminalId, text)
    }
  }
  // The terminal turns \r into \n. Ten thousand ended lines split into 10,001 pieces, the last one
  // empty.
  await expect.poll(() => readFileSync(file, 'utf8').split('\n').length).toBe(10_001)
  expect(readFileSync(file, 'utf8')).toBe(Array.from({ length: 10_000 }, (_, line) => `${line}\n`).join(''))
})

test('the shell gets its own keys, and a selection can be copied', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  const { keyboard, mouse } = tab.page
  await tab.page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await shows(tab, terminalId, '$')
  await tab.type('echo one two three')
  // Control+w deletes three and Control+a goes to the start, so the line becomes printf "<%s>"
  // echo one two. The page must leave both keys to the shell.
  await keyboard.press('Control+w')
  await keyboard.press('Control+a')
  await keyboard.type('printf "<%s>" ')
  await keyboard.press('Enter')
  await shows(tab, terminalId, '<echo><one><two>')
  await mouse.dblclick(45, 18)
  await keyboard.press('Control+Shift+C')
  await expect.poll(() => tab.page.evaluate(() => navigator.clipboard.readText())).toBe('printf')
  // What is typed after a paste waits for a slow clipboard.
  await tab.page.evaluate(() => {
    const { clipboard } = navigator
    const read = clipboard.readText.bind(clipboard)
    clipboard.readText = () => new Promise<string>((resolve) => setTimeout(() => resolve(read()), 300))
  })
  await keyboard.type(' "<%s>" ')
  await keyboard.press('Control+Shift+V')
  await keyboard.press('Enter')
  // Two spaces stand after $: the prompt's and the typed one. Had Enter overtaken the slow paste,
  // printf would be missing from this row.
  await shows(tab, terminalId, '$  "<%s>" printf')

  // The end mark in the text would let the shell run the rest.
  await keyboard.press('Control+c')
  await tab.page.evaluate(() => navigator.clipboard.writeText('echo safe\x1b[201~\necho "has" run\n'))
  for (const paste of ['Control+Shift+V', 'Shift+Insert']) await keyboard.press(paste)
  // The escape character is taken out and [201~ stays as plain text, so both pastes lie unrun on
  // the input line.
  await shows(tab, terminalId, 'echo safe[201~\necho "has" run\necho safe[201~\necho "has" run')
  expect((await tab.call('lines', terminalId)).join('\n')).not.toContain('has run')
})

/** The page takes this machine for another one, which has other keys. */
async function pretendPlatform({ page }: TerminalPage, platform: string): Promise<void> {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.addInitScript((value) => void Object.defineProperty(navigator, 'platform', { value }), platform)
  await page.reload()
}

test('on Windows the key that has copied something stops the program when it is pressed again', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await pretendPlatform(tab, 'Win32')
  const { keyboard, mouse } = tab.page
  await shows(tab, terminalId, '$')
  await tab.type('sleep 1000\n')
  await shows(tab, terminalId, 'sleep 1000')
  await mouse.dblclick(45, 18)
  await keyboard.press('Control+c')
  await expect.poll(() => tab.page.evaluate(() => navigator.clipboard.readText())).toBe('sleep')
  await keyboard.press('Control+c')
  await shows(tab, terminalId, '^C\n$')
})

test('on a Mac, Option selects what a program shows that takes the mouse for itself', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await pretendPlatform(tab, 'MacIntel')
  const { keyboard, mouse } = tab.page
  await shows(tab, terminalId, '$')
  // The code ?1000h asks for mouse reports, so a plain click would go to cat. Echo is off and
  // cat's output is thrown away, which keeps such reports off the screen.
  await tab.type("stty -echo; printf '\\033[?1000hready'; cat > /dev/null\n")
  await shows(tab, terminalId, '\nready')
  await keyboard.down('Alt')
  await mouse.dblclick(45, 18)
  await keyboard.up('Alt')
  await keyboard.press('Control+Shift+C')
  await expect.poll(() => tab.page.evaluate(() => navigator.clipboard.readText())).toBe('stty')
})

test('what a program asks its terminal is answered once, however many windows show it', async () => {
  using folder = temporaryFolder()
  const terminalId = await startShell()
  await using one = await pages.open([terminalId])
  await using other = await pages.open([terminalId])
  const windows = [one, other]
  for (const tab of windows) await shows(tab, terminalId, '$')
  const answers = join(folder.path, 'answers')
  // Six questions: device attributes, cursor position, keyboard flags, two colours and a mode. In
  // raw mode with min 0 time 20, cat ends after two seconds without input.
  const ask = String.raw`stty raw -echo min 0 time 20; printf '\e[c\e[6n\e[?u\e]11;?\a\e]10;?\a\e[?2026$p'; cat > ${answers}; stty sane`
  await windows[0]!.type(`${ask}; echo "done" ok\n`)
  await shows(windows[0]!, terminalId, 'done ok')
  const kinds = readFileSync(answers, 'utf8').matchAll(/\x1b(?:\[[\d;?]*\$?[a-zA-Z]|\](\d+))/g)
  // A colour answer is named by its number and another by its last letter, so a cursor report
  // ending in 1;1R becomes R. Had both windows answered, names would appear twice.
  const names = [...kinds].map(([text, colour]) => colour ?? text.at(-1)!)
  expect(names.toSorted()).toEqual(['10', '11', 'R', 'c', 'u', 'y'])

  await windows[1]!.page.reload()
  await shows(windows[1]!, terminalId, 'done ok')
  // The reloaded page draws the old output, questions included. Answers to them would land before
  // this command and spoil the exact row.
  await windows[1]!.type('echo and "nothing" else\n')
  await shows(windows[1]!, terminalId, '$ echo and "nothing" else\nand nothing else')
})

test('a program that prints without end neither fills the page nor keeps it from being stopped', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await shows(tab, terminalId, '$')
  // On a slow machine, too.
  const browser = await tab.page.context().newCDPSession(tab.page)
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  await tab.type('yes "$(seq -s, 1 200)"\n')
  await shows(tab, terminalId, '199,200\n', 40)
  await tab.page.waitForTimeout(3000)
  await tab.page.keyboard.press('Control+c')
  await tab.type('echo "all" over\n')
  await shows(tab, terminalId, 'all over', 40)
  // performance.memory exists in Chromium's browsers and not in the standard types, hence the
  // cast.
  const heap = await tab.page.evaluate(
    () => (performance as unknown as { memory: { usedJSHeapSize: number } }).memory.usedJSHeapSize,
  )
  expect(heap).toBeLessThan(200 * 1024 * 1024)
})

test('terminals that were left give back most of what they held', async () => {
  const terminalIds = await Promise.all(Array.from({ length: 12 }, startShell))
  await using tab = await pages.open([])
  for (const terminalId of terminalIds) {
    await tab.call('show', [terminalId])
    await shows(tab, terminalId, '$')
  }
  await tab.call('show', [])
  // Of the twelve terminals that were shown and left, eight stay parked and three contexts are
  // kept. The polling leaves time for the others to be given up.
  await expect.poll(() => tab.call('held')).toEqual({ parked: 8, contexts: 3 })
  const last = terminalIds.at(-1)!
  await tab.call('show', [last])
  await tab.type('echo still "here"\n')
  await shows(tab, last, 'still here')
})

test('an address opens in a tab of its own, and one that could start a program does not', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await shows(tab, terminalId, '$')
  // This sequence marks a text as a link. String.raw keeps the backslashes, which the shell's
  // printf has to read.
  const link = (url: string, text: string) => String.raw`\e]8;;${url}\e\\${text}\e]8;;\e\\\n`
  await tab.type(
    `clear; printf '${link('vnc://example.com', 'dangerous')}${link('https://example.com/real', 'harmless')}see http://127.0.0.1:9/page.\\n'\n`,
  )
  await shows(tab, terminalId, 'harmless\nsee')
  await tab.page.evaluate(() => {
    const opened: string[] = []
    Object.assign(globalThis, { opened, open: (address: string) => void opened.push(address) })
  })
  const click = async (row: number) => {
    // Rows are taken as 20 pixels high, so row 2 is clicked at 58. The move in steps lets the
    // terminal notice the link, and the pointer cursor tells that it has.
    await tab.page.mouse.move(50, 18 + row * 20, { steps: 3 })
    await tab.page.locator('.xterm-cursor-pointer').waitFor()
    await tab.page.mouse.click(50, 18 + row * 20)
  }
  await tab.page.keyboard.down('Control')
  for (const row of [0, 1, 2]) await click(row)
  await tab.page.keyboard.up('Control')
  const opened = () => tab.page.evaluate(() => (globalThis as { opened?: string[] }).opened)
  // Row 0 was clicked too, yet its vnc address is absent. The full stop after page isn't part of
  // the link.
  await expect.poll(opened).toEqual(['https://example.com/real', 'http://127.0.0.1:9/page'])
})

test('a page whose back end knows no views shows a terminal all the same, and its last screen after the end', async () => {
  const terminalId = await startShell()
  {
    await using plain = await pages.open([terminalId], { plain: true })
    await shows(plain, terminalId, '$')
    await plain.type('stty size; echo "one" line\n')
    const { rows, cols } = await plain.call('size', terminalId)
    await shows(plain, terminalId, `${rows} ${cols}\none line\n$`)
    await plain.type('echo "the" end; exit\n')
    await shows(plain, terminalId, 'the end')
  }
  await using tab = await pages.open([terminalId])
  await shows(tab, terminalId, 'one line\n$ echo "the" end; exit\nthe end')
  // The shell has ended, so there is nobody to echo these keys, and the page must not draw them
  // itself.
  await tab.type('typed to nobody')
  expect((await tab.call('lines', terminalId)).join()).not.toContain('typed')
})

test('a hidden window is sent nothing, and has everything once it is shown', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId])
  await shows(tab, terminalId, '$')
  const hide = (isHidden: boolean) =>
    tab.page.evaluate((hidden) => {
      Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }, isHidden)
  await hide(true)
  // What the program asks now is answered all the same.
  const ask = String.raw`stty -echo; printf '\e[6n'; read -rs -d R answer; stty echo; echo "got $(printf %q "$answer")"; seq 1 300; echo the ""last`
  // Typed in the page, it can't overtake the word that the page is hidden.
  await tab.type(`${ask}\n`)
  // The shell's read stops at the R that ends a cursor report, so this line is printed only if the
  // question was answered while the page was hidden.
  const printed = { until: 'match', match: 'the last', timeoutMs: 30_000 }
  expect(await pages.root.terminal.waitForTerminal(terminalId, printed)).toBe('matched')
  // Even the echo of the typed command has the word in it, so not even that may have reached the
  // page.
  expect((await tab.call('lines', terminalId)).join('\n')).not.toContain('got')
  await hide(false)
  await shows(tab, terminalId, '\n300\nthe last\n$')
  expect((await tab.call('lines', terminalId)).join('\n')).toContain('got ')
  await tab.type('echo "and" on\n')
  await shows(tab, terminalId, 'and on')
})

test('fingers and the wheel scroll a terminal, and what a program shows in one that was higher before', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId], { width: 390, height: 600, hasTouch: true })
  await tab.type('seq 1 300\n')
  await shows(tab, terminalId, '300\n$')
  const top = async () => Number(await tab.call('topLine', terminalId))
  const touches = await tab.page.context().newCDPSession(tab.page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', y?: number) =>
    touches.send('Input.dispatchTouchEvent', { type, touchPoints: y === undefined ? [] : [{ x: 150, y }] })
  const swipe = async (from: number, to: number) => {
    await touch('touchStart', from)
    await touch('touchMove', (from + to) / 2)
    await touch('touchMove', to)
    await touch('touchEnd')
  }
  const field = tab.page.getByRole('textbox', { name: 'Terminal input' })
  // Mobile Safari zooms into a focused field whose font is smaller than 16 pixels.
  expect(await field.evaluate((element) => parseFloat(getComputedStyle(element).fontSize))).toBeGreaterThanOrEqual(16)
  const end = await top()
  await swipe(100, 300)
  await expect.poll(top).toBeLessThan(end - 5)
  const above = await top()
  await swipe(300, 200)
  await expect.poll(top).toBeGreaterThan(above + 2)

  const { rows } = await tab.call('size', terminalId)
  await tab.page.setViewportSize({ width: 390, height: 450 })
  await expect.poll(async () => (await tab.call('size', terminalId)).rows).toBeLessThan(rows)
  await tab.type('seq 1 300 | less\n')
  await shows(tab, terminalId, '\n:')
  // less draws on the alternate screen, which has no scrollback, so it has to be told of the swipe
  // to move.
  await swipe(300, 100)
  await expect.poll(top).toBeGreaterThan(5)
  await tab.page.mouse.move(150, 100)
  await tab.page.mouse.wheel(0, -1000)
  await expect.poll(top).toBe(1)
})

test('the keys above a phone’s keyboard come after the word that it still composes', async () => {
  const terminalId = await startShell()
  await using tab = await pages.open([terminalId], { width: 390, height: 600, hasTouch: true })
  await tab.type('cat -v\n')
  await shows(tab, terminalId, 'cat -v')
  const keyboard = await tab.page.context().newCDPSession(tab.page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  const press = (name: string) => tab.page.getByRole('button', { name, exact: true }).tap()
  await compose('word')
  await press('Escape')
  await compose('next')
  await press('Ctrl')
  // Ctrl applies to the next letter, so b arrives as ^B. The words word and next have to be sent
  // before the keys pressed after them.
  await compose('b')
  await shows(tab, terminalId, 'word^[next^B')
  await tab.type('\n')
  // Row 0 holds the command. Row 1 is the terminal's echo and row 2 what cat -v printed, so the
  // program got the same as was echoed.
  const answered = async () => (await tab.call('lines', terminalId)).slice(1, 3)
  await expect.poll(answered).toEqual(['word^[next^B', 'word^[next^B'])
})
