/*
 * Opens a code page on a repository in which 3,000 small files and one long text have changed, and
 * checks that it stays lazy, searchable and exact. The steps share one page, so their order
 * counts: it jumps to the last file, then searches, then copies the long file. The counter
 * readFiles is read after the jump and after the search, and has to stay below 100 both times.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRepository } from './kit/repositories.ts'
import type { codePage } from './kit/code-page/page.tsx'
import { openTerminalPages } from './kit/terminal-pages.ts'

declare global {
  interface Window {
    codePage: typeof codePage
  }
}

const fileCount = 3000
const nameOf = (index: number) => `src/${String(index).padStart(4, '0')}.ts`
const textOf = (index: number, word: string) =>
  Array.from({ length: 40 }, (_, line) => `export const value${line} = ${line === 20 ? `'${word}'` : index}\n`).join('')

test('of a change of 3,000 files few are read, all are searched, and a copy has the bytes of the file', async () => {
  await using pages = await openTerminalPages('code-page')
  const long = Array.from({ length: 6000 }, (_, line) => `line ${line}${line % 7 === 0 ? '\r' : ''}\n`)
  const names = Array.from({ length: fileCount }, (_, index) => nameOf(index))
  using repository = await createRepository({
    'a-long.txt': long.join(''),
    ...Object.fromEntries(names.map((name, index) => [name, textOf(index, 'before')])),
  })
  for (const [index, name] of names.entries()) {
    // Index 2500 alone gets the needle: far from the start, and 499 files before the one that is
    // shown next.
    writeFileSync(join(repository.path, name), textOf(index, index === fileCount - 500 ? 'hidden needle' : 'after'))
  }
  writeFileSync(join(repository.path, 'a-long.txt'), long.with(3000, 'changed 😀\r\n').join(''))
  const { id: repoId } = await pages.requests.app.addRepo({ path: repository.path })
  await pages.requests.app.updateRepo(repoId, { trusted: true })

  await using shown = await pages.open([], { repository: repository.path, width: 1280, height: 800 })
  const { page } = shown
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/code-view-${name}.png` })
  await page.getByText('changed 😀').first().waitFor()
  await screenshot('dark')
  await page.evaluate(() => (document.documentElement.className = 'light'))
  await page.setViewportSize({ width: 420, height: 800 })
  await screenshot('narrow')
  await page.setViewportSize({ width: 1280, height: 800 })

  await page.evaluate(
    (itemId) => {
      const place = { line: 21, column: 0 }
      window.codePage.surface!.revealPosition({ itemId, side: 'new' }, place, { align: 'center', focus: true })
    },
    nameOf(fileCount - 1),
  )
  await page.getByText(nameOf(fileCount - 1).slice(4)).waitFor()
  await page.getByText("'after'").first().waitFor()
  expect(await page.evaluate(() => window.codePage.readFiles)).toBeLessThan(100)

  await page.keyboard.press('Control+f')
  await page.getByRole('textbox', { name: 'Find in this view' }).fill('hidden needle')
  // Either count will do here, because the search may or may not have made the only match its
  // current one yet.
  await page
    .getByText('0 of 1', { exact: true })
    .or(page.getByText('1 of 1', { exact: true }))
    .waitFor()
  await page.keyboard.press('Enter')
  await page.locator('[data-line]', { hasText: 'hidden needle' }).first().waitFor()
  await page.getByText('1 of 1', { exact: true }).waitFor()
  await screenshot('find')
  expect(await page.evaluate(() => window.codePage.readFiles)).toBeLessThan(100)
  await page.keyboard.press('Escape')

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate(() => {
    const doc = { itemId: 'a-long.txt', side: 'new' } as const
    const { selection, surface } = window.codePage
    // The search has left a selection in another file. It is cleared, and the long file gets the
    // focus, so that Control+a applies to that file.
    selection.set(undefined)
    surface!.revealPosition(doc, { line: 3001, column: 0 }, { align: 'center', focus: true })
  })
  await page.getByText('changed 😀').first().waitFor()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // The clipboard is filled some time after the key press, hence the poll. The comparison includes
  // \r and the emoji.
  await expect.poll(copied).toBe(readFileSync(join(repository.path, 'a-long.txt'), 'utf8'))
}, 240_000)
