/*
 * Starts a small desktop program as a real child process and checks how its life ends: by handing
 * over to a running instance, by closing, quitting, relaunching or being killed. A test writes
 * commands as lines to the child's stdin and reads its JSON events from stdout, one per call, so
 * events have to be taken in the order they are printed. The first event of a start that is not
 * handed over carries the browser's process id, which later tells whether the browser is gone.
 * Starts that share a folder share the browser's data, and the second of two at once yields to the
 * first.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { waitUntil } from '#test/kit/processes.ts'
import { noWindows, openTestScreen } from './testing/test-screen.ts'

/**
 * Resolved against this module, because the child runs with a temporary folder as its working
 * directory.
 */
const program = fileURLToPath(new URL('testing/test-program.ts', import.meta.url))

describe.skipIf(noWindows)(`a desktop program${noWindows ? ` (skipped: ${noWindows})` : ''}`, () => {
  let closeScreen: () => void
  const folders: string[] = []

  beforeAll(async () => {
    closeScreen = await openTestScreen()
  })
  afterAll(() => {
    closeScreen()
    for (const folder of folders) rmSync(folder, { recursive: true, force: true })
  })

  const createFolder = () => {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-program-'))
    folders.push(folder)
    return folder
  }
  // `ended` listens from the moment of the spawn, so an exit that comes before a test awaits it is
  // not missed. It gives the code and the signal, `[0, null]` for an ordinary end.
  const startProgram = (folder: string, ...args: string[]) => {
    const child = spawn(process.execPath, [program, `--user-data-dir=${folder}`, ...args], {
      stdio: ['pipe', 'pipe', 'inherit'],
      cwd: folder,
    })
    const lines = createInterface(child.stdout)[Symbol.asyncIterator]()
    // Once stdout has ended there is no value, and the event reads as null instead of failing in
    // the parser.
    const next = async () => JSON.parse(((await lines.next()).value as string | undefined) ?? 'null') as unknown
    return { child, next, ended: once(child, 'exit') }
  }
  const isRunning = (pid: number) => {
    try {
      // Signal 0 delivers nothing; it only throws when there is no such process.
      process.kill(pid, 0)
      return true
    } catch {
      return false
    }
  }

  test('a second start hands over its command line, and closing the last window ends everything', async () => {
    const folder = createFolder()
    const first = startProgram(folder)
    const { detail: browser } = (await first.next()) as { detail: number }

    const second = startProgram(folder, 'orvane://task/1')
    expect(await second.next()).toEqual({ event: 'handed over', detail: null })
    expect(await second.ended).toEqual([0, null])
    expect(await first.next()).toEqual({
      event: 'second start',
      detail: { argv: [`--user-data-dir=${folder}`, 'orvane://task/1'], cwd: folder },
    })

    // This closes only the page. The quit follows because the program quits when its last window
    // has closed.
    first.child.stdin.write('close\n')
    expect(await first.next()).toEqual({ event: 'asked to quit', detail: null })
    expect(await first.ended).toEqual([0, null])
    // Checked without waiting: the program may exit only after its browser has.
    expect(isRunning(browser)).toBe(false)
  })

  test('quitting can be refused, and a relaunch waits until the browser has ended', async () => {
    const folder = createFolder()
    const { child, next, ended } = startProgram(folder)
    const { detail: browser } = (await next()) as { detail: number }
    const proof = join(folder, 'relaunched')
    // The relaunched process evaluates this, so it tells whether the browser was already gone when
    // that process ran. Stringifying it again below keeps the whole command on one line, as the
    // line reader needs.
    const isOver = `try { process.kill(${browser}, 0); 'no' } catch { 'yes' }`
    child.stdin.write(`relaunch fs.writeFileSync(${JSON.stringify(proof)}, eval(${JSON.stringify(isOver)}))\n`)
    // A refusal holds for one quit only, so it is sent anew before the second.
    child.stdin.write('refuse\nquit\n')
    expect(await next()).toMatchObject({ event: 'asked to quit' })
    child.stdin.write('refuse\nquit\n')
    expect(await next()).toMatchObject({ event: 'asked to quit' })
    expect([child.exitCode, existsSync(proof)]).toEqual([null, false])

    child.stdin.write('quit\n')
    expect(await ended).toEqual([0, null])
    // A missing file gives false and one that is still empty gives '', so neither passes for an
    // answer.
    const wasOver = await waitUntil(() => existsSync(proof) && readFileSync(proof, 'utf8'), { what: 'the relaunch' })
    expect(wasOver).toBe('yes')
  })

  test('what a page stores at its end is there after quitting', async () => {
    const folder = createFolder()
    const first = startProgram(folder)
    await first.next()
    first.child.stdin.write('quit\n')
    await first.ended

    // The same folder again, since the text was stored by the page's `pagehide` handler in the
    // first run.
    const { child, next, ended } = startProgram(folder)
    await next()
    child.stdin.write('read\n')
    expect(await next()).toEqual({ event: 'read', detail: 'Good night' })
    child.stdin.write('quit\n')
    await ended
  })

  test('a program that is killed leaves no browser, and its folder is free for the next', async () => {
    const folder = createFolder()
    const killed = startProgram(folder)
    const { detail: browser } = (await killed.next()) as { detail: number }
    // SIGKILL cannot be caught, so no cleanup code of the program gets to run.
    killed.child.kill('SIGKILL')
    await killed.ended

    const next = startProgram(folder)
    expect(await next.next()).toMatchObject({ event: 'open' })
    // The new start comes first on purpose: it has to succeed even if the old browser is still
    // ending.
    await waitUntil(() => !isRunning(browser), { what: 'the browser to end' })
    next.child.stdin.write('close\n')
    expect(await next.ended).toEqual([0, null])
  })
})
