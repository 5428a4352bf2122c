/*
 * Runs a real server, signs in, and uses its themes and its log package over HTTP. Files are
 * written straight into the server's folders and read back through requests, so the test covers
 * the whole way from disk to answer.
 */
import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import type { ThemeListing } from '#common/themes/theme-listing.ts'
import type { HostCapabilities } from '#contract/requests/host.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { signInAt } from '#test/kit/requests.ts'
import { startServer } from '#test/kit/server.ts'

/**
 * Tests two features that load their libraries late, where a bundle can break. The packer also sends its own code to a
 * worker.
 */
test('the built server reads a theme that is put into its folder, and packs its logs', async () => {
  // The server is disposed of when the test ends, also when an expectation fails.
  await using server = await startServer()
  const request = await signInAt(server.signInAddress)
  const { folder, gallery } = await request<HostCapabilities>('/api/host-capabilities')
  const listFamilies = async () => (await request<ThemeListing>('/api/user-themes')).families
  expect([gallery, await request('/api/theme-gallery'), await listFamilies()]).toEqual([false, [], []])

  // The comment and the trailing comma are deliberate: JSON.parse would refuse both. The polarity
  // expected below follows from "extends".
  const text = '{ "name": "Sea", /* mine */ "themes": [{ "id": "sea", "name": "Sea", "extends": "light" },] }'
  writeFileSync(join(folder, 'sea.json'), text)
  // The server is not told about the file, so the test asks again until the theme is listed.
  await waitUntil(async () => (await listFamilies()).length > 0, { what: 'the new theme' })
  expect(await listFamilies()).toMatchObject([{ file: 'sea.json', themes: [{ id: 'sea', polarity: 'light' }] }])
  expect(await request('/api/user-theme-file?file=sea.json')).toBe(text)

  // Half a million random bytes give a million hex characters, a log with hardly any repetition
  // for the packer to use.
  const rotated = randomBytes(500_000).toString('hex')
  writeFileSync(join(server.dataDir, 'logs', 'server.log.old'), rotated)
  await request('/api/log/renderer', { payload: { message: 'the page fell over' } })
  const { base64 } = await request<{ base64: string }>('/api/log/package', { args: [] })
  const files = unzipSync(Buffer.from(base64, 'base64'))
  expect(strFromU8(files['about.txt']!)).toMatch(
    /^Orvane \S+ \(source\)\nRole: server\nOS: .+\nRuntime: .+\nSaved: .+Z\n$/,
  )
  expect(strFromU8(files['server.log']!)).toContain('the page fell over')
  // Compares to a boolean, so that a failure does not print a million characters.
  expect(strFromU8(files['server.log.old']!) === rotated).toBe(true)
  expect(await request('/agent/orbiter-availability')).toEqual({ available: true })
}, 240_000)
