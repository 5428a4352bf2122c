/*
 * Follows one theme file through its life in a running server: written into the data folder,
 * chosen, edited, broken, mended and removed, with a second theme installed from a local gallery
 * server. The page stays open while the file is rewritten on disk, so the steps wait for the
 * inline value of `--surface-canvas` to follow by itself. They build on each other, as the value
 * noted after the first choice is what later steps compare with.
 */
import { createHash } from 'node:crypto'
import { existsSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { startServer } from './kit/server.ts'

const family = (id: string, name: string, canvas: string) => ({
  schemaVersion: 2,
  name,
  themes: [{ id, name, extends: 'dark', colors: { 'surface-canvas': canvas, 'brand-fill': '#e08a2e' } }],
})

async function startGallery() {
  const moss = family('moss', 'Moss', '#10241a')
  // The digest is taken over the same text that the server sends for the family, since
  // `JSON.stringify` gives the same string for an unchanged object. Another spacing or key order
  // would give another digest.
  const sha256 = createHash('sha256').update(JSON.stringify(moss)).digest('hex')
  const index = { families: [{ ...moss, slug: 'moss', author: 'Ada', description: 'A forest floor.', sha256 }] }
  const server = createServer(({ url }, response) => response.end(JSON.stringify(url === '/index.json' ? index : moss)))
  // Port 0 lets the system pick a free port, which can be read from `address()` only once the
  // server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return server
}

test('a theme file is chosen, edited, broken and mended live, and another comes from the gallery', async () => {
  await using gallery = await startGallery()
  await using server = await startServer({
    env: { ORVANE_THEME_GALLERY_URL: `http://127.0.0.1:${(gallery.address() as AddressInfo).port}` },
  })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const canvas = () => page.evaluate<string>('document.documentElement.style.getPropertyValue("--surface-canvas")')
  const file = join(server.dataDir, 'themes', 'harbor.json')
  const write = (color: string) => writeFileSync(file, JSON.stringify(family('harbor', 'Harbor', color)))

  await page.evaluate('location.hash = "/settings/appearance"')
  await page.getByText('Put a theme file into').waitFor()
  write('#0b2239')
  await button('Use Harbor when dark').first().waitFor()
  await page.getByRole('radio', { name: 'Dark' }).click()
  // Its name chooses it, as its picture does.
  await page.getByText('Harbor', { exact: true }).click()
  await expect.poll(canvas).not.toBe('')
  // Kept as the page gives it, so that later comparisons don't depend on how the page writes a
  // colour.
  const chosen = await canvas()

  write('#2a0b39')
  await expect.poll(canvas).not.toBe(chosen)

  // The JSON breaks off on its second line, which is where the problem must be reported, and the
  // theme's colour must leave the page.
  writeFileSync(file, '{\n  "name": ')
  await button('1 problem in harbor.json').click()
  await page.getByText('Line 2, column').waitFor()
  await expect.poll(canvas).toBe('')
  await page.keyboard.press('Escape')

  write('#0b2239')
  await expect.poll(canvas).toBe(chosen)

  await button('Browse the gallery').click()
  await page.getByRole('button', { name: 'Moss' }).click()
  await button('Install and use').click()
  await page.getByText('moss.json').waitFor()
  await expect.poll(canvas).not.toBe(chosen)
  await page.keyboard.press('Escape')

  await button('Remove harbor.json').click()
  await button('Remove').click()
  // An open dialog hides the tiles behind it from the search for a button.
  await page.getByRole('alertdialog').waitFor({ state: 'detached' })
  expect(existsSync(file)).toBe(false)
  await button('Use Harbor').waitFor({ state: 'detached' })
}, 240_000)
