import { mkdirSync, readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { requestMethods } from '#contract/requests/calls.ts'
import { buildRequestCall, requestHeaders } from '#contract/requests/http.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startServer } from '#test/kit/server.ts'
import { createTestWindow } from '../windows/testing/test-window.ts'
import { codexImportConsent, importCodexLogin, parseCodexImportOptions, type ImportTarget } from './codex-import.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test('the login reaches another server, and only if the person agrees', async () => {
  using here = temporaryFolder({ '.codex/auth.json': '{"tokens":"mine"}' })
  using there = temporaryFolder()
  mkdirSync(join(there.path, 'codex'))
  await using server = await startServer({ env: { ORVANE_AGENTS: 'codex', CODEX_HOME: join(there.path, 'codex') } })
  vi.stubEnv('CODEX_HOME', join(here.path, '.codex'))
  const bootstrap = new URL(server.signInAddress).searchParams.get('bootstrap')
  const exchanged = await fetch(`${server.origin}/api/auth/exchange`, {
    method: 'POST',
    body: JSON.stringify({ bootstrap }),
  })
  const { token } = (await exchanged.json()) as { token: string }
  const target: ImportTarget = {
    async request(name, args) {
      const call = buildRequestCall(requestMethods.find((method) => method.name === name)!.entry, args)
      const answer = await fetch(server.origin + call.path, { ...call, headers: requestHeaders(call, token) })
      const text = await answer.text()
      if (!answer.ok) throw new Error(text)
      return text === '' ? undefined : JSON.parse(text)
    },
  }
  const stored = () => readFileSync(join(there.path, 'codex/auth.json'), 'utf8')

  const decline = { confirmImport: async () => 'declined' as const, readFile: (path: string) => readFile(path, 'utf8') }
  await expect(importCodexLogin(target, undefined, decline)).rejects.toMatchObject({ code: 'declined' })
  const grant = { ...decline, confirmImport: async () => 'granted' as const }
  await importCodexLogin(target, undefined, grant)
  expect(JSON.parse(stored())).toEqual({ tokens: 'mine' })
})

test.each(['all', { forceOverwrite: 'yes' }, { accountId: 5 }])('%j are no options of an import', (options) => {
  expect(() => parseCodexImportOptions(options)).toThrow('Invalid Codex login import options')
})

test('who keeps declining is not asked for a while', async () => {
  vi.useFakeTimers()
  const message = vi.fn<() => Promise<number>>().mockResolvedValue(1)
  const ask = codexImportConsent(() => translateToEnglish, { message })
  const { page } = createTestWindow()
  const twice = await Promise.all([ask(page, {}), ask(page, {})])
  expect([twice, message.mock.calls.length]).toEqual([['declined', 'declined'], 1])
  for (let time = 0; time < 2; time++) expect(await ask(page, { name: 'Büro' })).toBe('declined')
  expect([await ask(page, {}), message.mock.calls.length]).toEqual(['cooldown', 3])
  vi.advanceTimersByTime(11 * 60_000)
  message.mockResolvedValue(0)
  expect(await ask(page, {})).toBe('granted')
})
