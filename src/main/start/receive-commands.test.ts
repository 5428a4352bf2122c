/*
 * Takes one command line through the three answers that `take` can give: it runs the command,
 * returns an address to open, or says `ending`.
 */
import { expect, test, vi } from 'vitest'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import type { Desktop } from '../desktop.ts'
import { receiveCommands } from './receive-commands.ts'

test('another start is served until this instance ends, and not when its window would vanish at once', async () => {
  let isEnding = false
  const runCommand = vi.fn<Desktop['runCommand']>(async () => {})
  const commands = receiveCommands({ logger: createTestLogger(), dataDir: '/nowhere' })
  const desktop = { runCommand, quitting: { isTearingDown: () => isEnding } } as unknown as Desktop
  let address: string | null = null
  commands.start({ desktop, findAddress: () => address }, commands.read([]))
  // While `findAddress` gives null, the request reaches `runCommand`, with null as its command.
  await commands.take(['node', 'orvane'])
  // No window can open there, so the person reads where to go on.
  address = 'http://here'
  expect(commands.take(['node', 'orvane'])).toEqual({ say: expect.stringContaining(address) as string })
  isEnding = true
  // The list still holds the single call from the first request, so neither the answer with the
  // address nor `ending` ran anything.
  expect([commands.take(['node', 'orvane']), runCommand.mock.calls]).toEqual(['ending', [[null]]])
})
