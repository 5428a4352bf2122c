import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import { registerContractChannels } from './contract-channels.ts'
import { unobservedInvokes } from './testing/unobserved.ts'
import { registerInvokeHandler, slowInvokeMs, type InvokeOptions } from './invoke-handler.ts'
import { createTestDesktop, type TestPage } from './testing/test-desktop.ts'

const table = {
  open: { access: 'open' },
  local: { access: 'local-only' },
  'local-list': { access: 'local-only', fallback: [] },
  'sync-theme': { access: 'open', sync: true },
  'sync-secret': { access: 'local-only', sync: true },
} as const
const answers = {
  open: (_page: TestPage, ...args: unknown[]) => args,
  local: () => 'mine',
  'local-list': () => ['mine'],
  'sync-theme': () => 'dark',
  'sync-secret': () => 'mine',
}

test('a page of another computer gets no further than the table lets it', async () => {
  const { channels, openPage, isRemote } = createTestDesktop()
  const dispose = registerContractChannels(channels, [answers], isRemote, table)
  const [local, remote] = [openPage(), openPage({ remote: true })]
  const bytes = new Uint8Array([1])
  expect(await local.invoke('open', undefined, Number.NaN, bytes)).toEqual([undefined, Number.NaN, bytes])
  expect([await local.invoke('local'), await local.invoke('local-list')]).toEqual(['mine', ['mine']])
  expect([local.invokeSync('sync-theme'), local.invokeSync('sync-secret')]).toEqual(['dark', 'mine'])

  expect(await remote.invoke('open', 1)).toEqual([1])
  await expect(remote.invoke('local')).rejects.toThrow("'local' is only for pages of this computer")
  expect(await remote.invoke('local-list')).toEqual([])
  expect([remote.invokeSync('sync-theme'), remote.invokeSync('sync-secret')]).toEqual(['dark', null])

  dispose()
  for (const channel of Object.keys(answers)) await expect(local.invoke(channel)).rejects.toThrow('nothing answers')
})

test('a registration stops at a mistake and keeps what came before it', async () => {
  const { channels, openPage } = createTestDesktop()
  const register = (map: object) => () => registerContractChannels(channels, [map as typeof answers], undefined, table)
  expect(register({ open: () => 1, unknown: () => 2 })).toThrow("'unknown' is not a contract channel")
  expect(register({ toString: () => 2 })).toThrow("'toString' is not a contract channel")
  expect(register({ 'local-list': undefined, local: () => 3 })).toThrow(
    "'local' is local-only and needs an isRemote check",
  )
  expect(await openPage().invoke('open')).toBe(1)
})

function createInvokes(changes: Partial<InvokeOptions<TestPage>> = {}) {
  const desktop = createTestDesktop()
  const options = { channels: desktop.channels, isRemote: desktop.isRemote, ...unobservedInvokes, ...changes }
  const answer = (channel: string, handler: () => unknown) => registerInvokeHandler(options, channel, handler, table)
  return { ...desktop, options, answer }
}

test('a call is refused to pages of another computer and answered empty during shutdown', async () => {
  const callers: number[] = []
  const { options, answer, openPage } = createInvokes({ onInvoke: (id) => void callers.push(id) })
  answer('local', () => 'mine')
  answer('local-list', () => ['mine'])
  const [local, remote, closed] = [openPage(), openPage({ remote: true }), openPage()]
  closed.close()
  expect(await local.invoke('local')).toBe('mine')
  expect(await remote.invoke('local-list')).toEqual([])
  await expect(remote.invoke('local')).rejects.toThrow('only for pages of this computer')
  await expect(closed.invoke('local')).rejects.toThrow('only for pages of this computer')
  expect(callers).toEqual([1, 2, 2, 3])
  options.shuttingDown = true
  expect(await local.invoke('local')).toBeUndefined()
  expect(callers).toHaveLength(4)
})

test('a failure reaches the page with the message that is meant for people', async () => {
  const { answer, openPage } = createInvokes()
  const plain = new TypeError('x is undefined')
  const failures = [plain, new CodedError('gone', 'The folder is gone. Choose another.')]
  answer('open', () => Promise.reject(failures.shift()!))
  await expect(openPage().invoke('open')).rejects.toBe(plain)
  await expect(openPage().invoke('open')).rejects.toThrow(/^The folder is gone\. Choose another\.$/)
})

test('only slow calls are reported, failed ones too', async () => {
  const slow: unknown[][] = []
  const { answer, openPage } = createInvokes({ onSlowInvoke: (...report) => void slow.push(report) })
  answer('open', () => 1)
  answer('local', async () => {
    await sleep(slowInvokeMs + 5)
    throw new Error('late')
  })
  const page = openPage()
  await page.invoke('open', 1)
  await expect(page.invoke('local', 1, 2)).rejects.toThrow('late')
  expect(slow).toEqual([['local', expect.any(Number), page.id, 2]])
})
