import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BrowserContext, Page } from 'playwright-core'

/** What a page showed last, and what went wrong in it. */
export interface PageReport {
  address: string
  complaints: string[]
  picture?: Buffer | undefined
}

const folder = '.cache/failed-tests'
/** A page that hangs must not hold up the end of its test. */
const pictureMs = 5_000

const watched = new Map<Page, PageReport>()

/** What the pages of this context show and complain of is told when the test fails. */
export function watchPages(context: BrowserContext): void {
  const watch = (page: Page) => {
    if (watched.has(page)) return
    const complaints: string[] = []
    watched.set(page, { address: page.url(), complaints })
    page.on('pageerror', (err) => void complaints.push(err.stack ?? err.message))
    page.on('console', (line) => line.type() === 'error' && complaints.push(line.text()))
  }
  context.on('page', watch)
  context.pages().forEach(watch)
}

/** Whoever closes pages calls this before, because the test's verdict comes only after it has cleaned up. */
export async function picturePages(): Promise<void> {
  await Promise.all(
    [...watched].map(async ([page, report]) => {
      if (page.isClosed()) return
      report.address = page.url()
      report.picture = await page.screenshot({ timeout: pictureMs }).catch(() => report.picture)
    }),
  )
}

/** Ends the watch of the pages that have closed, and answers what there is to tell of all. */
export function takePageReports(): PageReport[] {
  const reports = [...watched.values()].map((report) => ({ ...report, complaints: report.complaints.splice(0) }))
  for (const page of watched.keys()) if (page.isClosed()) watched.delete(page)
  return reports
}

/** Saves the pictures of a failed test's pages, and prints where they lie and what the pages complained of. */
export function printPageReports(testName: string, reports: PageReport[]): void {
  if (reports.length === 0) return
  mkdirSync(folder, { recursive: true })
  const lines = reports.map(({ address, complaints, picture }, index) => {
    const name = `${testName.replaceAll(/[^\w-]+/g, '-').slice(0, 100)}-${process.pid}-${index + 1}.png`
    if (picture) writeFileSync(join(folder, name), picture)
    return [address, picture ? join(folder, name) : 'without a picture', ...complaints].join('\n    ')
  })
  console.error(`"${testName}" failed. Its pages:\n  ${lines.join('\n  ')}`)
}
