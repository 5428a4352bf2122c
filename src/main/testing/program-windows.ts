import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { localOrigin } from '#platform/shell.ts'
import { attendPages } from '#test/kit/browser.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { welcomeProfile } from '#test/kit/welcomed-profile.ts'

/** The first start after a change of the sources builds them. */
const buildMs = 120_000

/** What a person sees of an Orvane that runs in a process of its own. */
export interface ProgramWindows {
  /** The program takes this for its browser, which then lets the test in as well. */
  env: { ORVANE_BROWSER: string }
  /** The first page whose address holds that. */
  find(address: string): Promise<Page>
  /** The page of a main window, once the interface is there. */
  findMain(): Promise<Page>
  /** Lets go of the browser, before that ends without a word, or the program starts anew. */
  forget(): void
}

interface WatchOptions {
  /** The person has never seen Orvane, and is led through the set-up. */
  isNewcomer?: boolean
}

export function watchProgramWindows(
  folder: string,
  dataDir: string,
  { isNewcomer = false }: WatchOptions = {},
): ProgramWindows {
  if (!isNewcomer) welcomeProfile(dataDir)
  const browserFile = join(folder, 'browser')
  writeFileSync(browserFile, `#!/bin/sh\nexec ${findBrowser()} --remote-debugging-port=0 "$@"\n`)
  chmodSync(browserFile, 0o755)
  const portFile = join(dataDir, 'browser/DevToolsActivePort')
  let browser: Browser | undefined

  const windows: ProgramWindows = {
    env: { ORVANE_BROWSER: browserFile },
    find: (address) =>
      waitUntil(
        async () => {
          // One that ended with its last window has made room for another, behind another port.
          if (!browser?.isConnected()) {
            const port = await Promise.try(() => readFileSync(portFile, 'utf8').split('\n')[0]).catch(() => null)
            browser = port
              ? await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined)
              : undefined
            browser?.contexts().forEach(attendPages)
          }
          const pages = browser?.contexts()[0]?.pages() ?? []
          return pages.find((each) => each.url().includes(address))
        },
        { what: address, timeoutMs: buildMs },
      ),
    async findMain() {
      const page = await windows.find(`${localOrigin}/index.html`)
      await page.waitForSelector('[data-slot="boot-fallback"]', { state: 'detached' })
      return page
    },
    forget() {
      rmSync(portFile, { force: true })
      browser = undefined
    },
  }
  return windows
}
