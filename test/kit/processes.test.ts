import { expect, test } from 'vitest'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from './processes.ts'
import { temporaryFolder } from './folders.ts'

/** Prints its child's pid; both would go on for a minute. */
const parent = (options: object, ...args: string[]) => ({
  command: process.execPath,
  args: [
    '-e',
    `const { spawn } = require('node:child_process')
    const args = ['-e', 'setTimeout(() => {}, 60_000)', ...${JSON.stringify(args)}]
    const child = spawn(process.execPath, args, { stdio: 'ignore', ...${JSON.stringify(options)} })
    console.log('child ' + child.pid + '.')
    setTimeout(() => {}, 60_000)`,
  ],
})

const readChild = async (program: Awaited<ReturnType<typeof startProgram>>) =>
  Number((await program.waitForOutput(/child (\d+)\./))[1])

test('killing a program takes its whole process group along, and a restart gives a new one', async () => {
  await using first = await startProgram(parent({}))
  const child = await readChild(first)
  await using second = await first.restart()
  expect(await first.exited).toEqual({ code: null, signal: 'SIGKILL' })
  expect(await Promise.all([first.pid, child].map(isProcessAlive))).toEqual([false, false])
  expect(await readChild(second)).not.toBe(child)
})

test('a process that left the group is ended by the folder that it was started with', async () => {
  using folder = temporaryFolder()
  await using program = await startProgram(parent({ detached: true }, folder.path))
  const child = await readChild(program)
  await program.kill()
  expect(await isProcessAlive(child)).toBe(true)
  endProcessesNaming(folder.path)
  await waitUntil(async () => !(await isProcessAlive(child)), { what: 'the child to end' })
})

test('a test that is broken off takes along what it started from its folder', async () => {
  const script = `
    import { spawn } from 'node:child_process'
    import { temporaryFolder } from '#test/kit/folders.ts'
    const args = ['-e', 'setTimeout(() => {}, 60_000)', temporaryFolder().path]
    console.log('child ' + spawn(process.execPath, args, { detached: true, stdio: 'ignore' }).pid + '.')
    process.exit()`
  await using program = await startProgram({ command: process.execPath, args: ['--input-type=module', '-e', script] })
  const child = await readChild(program)
  await expect.poll(() => isProcessAlive(child), { timeout: 20_000 }).toBe(false)
})

test('waiting for output fails at once when the program ends, and shows what it said', async () => {
  await using program = await startProgram({ command: process.execPath, args: ['-e', 'throw new Error("broken")'] })
  await expect(program.waitForOutput(/ready/)).rejects.toThrow(/It ended[^]*Error: broken/)
})
