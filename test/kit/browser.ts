import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from 'playwright-core'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { picturePages, watchPages } from './page-report.ts'
import type { TestServer } from './server.ts'

/**
 * Ends only what hangs. Pages are waited for by what they show, and one that is loaded beside all other tests may take more
 * than a minute for its first words.
 */
export const pagePatienceMs = 150_000

/** Chromium without a window; it closes with the scope that holds it. */
export interface TestBrowser extends AsyncDisposable {
  /** Pages that share what they store, and nothing with those of other contexts. */
  newContext(options?: BrowserContextOptions): Promise<BrowserContext>
  /** A page of a person who is signed in; `page.context().newPage()` opens another one for the same person. */
  signIn(server: Pick<TestServer, 'signInAddress'>, options?: BrowserContextOptions): Promise<Page>
}

/** The context's pages are waited for with patience, and told of when the test fails. */
export function attendPages(context: BrowserContext): void {
  context.setDefaultTimeout(pagePatienceMs)
  watchPages(context)
}

/** How Playwright starts the browser; `args` are further switches of it. */
export function browserOptions(args: readonly string[] = []): { executablePath: string; args: string[] } {
  const executablePath = findBrowser()
  if (!executablePath)
    throw new Error('The tests need Chromium or a browser of its family. ORVANE_BROWSER can name one.')
  return { executablePath, args: [...args] }
}

/** Tests change their environment, and end every process that has it from them. */
const env = { ...process.env }
let shared: Promise<Browser> | undefined

/**
 * The browser of all tests of this process, which ends with it. A browser's start takes as much of the machine as a whole
 * test does, and contexts are as good as browsers of their own.
 */
const shareBrowser = () => (shared ??= launchShared())

async function launchShared(): Promise<Browser> {
  const forget = () => (shared = undefined)
  try {
    return (await chromium.launch({ ...browserOptions(), env })).on('disconnected', forget)
  } catch (err) {
    // The next test tries again.
    forget()
    throw err
  }
}

export async function startBrowser({ args = [] }: { args?: string[] } = {}): Promise<TestBrowser> {
  // Only Vitest ends its processes. Others would wait for the browser to end.
  const isShared = args.length === 0 && process.env.VITEST !== undefined
  const own = isShared ? undefined : await chromium.launch(browserOptions(args))
  const browser = own ?? (await shareBrowser())
  const contexts: BrowserContext[] = []
  const newContext = async (options?: BrowserContextOptions) => {
    const context = await browser.newContext(options)
    contexts.push(context)
    return context
  }
  return {
    newContext,
    async signIn(server, options) {
      // Without a graphics processor, an agent's orbit alone keeps a fifth of a core busy. The tests of the pages do move.
      const context = await newContext({ reducedMotion: 'reduce', ...options })
      attendPages(context)
      const page = await context.newPage()
      const response = await page.goto(server.signInAddress)
      if (!response?.ok()) {
        throw new Error(`The server refused the sign-in with ${response?.status()}; its address works once per start.`)
      }
      // The page hands in its code after it has loaded; whoever led it elsewhere before that would lose the sign-in.
      await page.waitForURL((url) => !url.searchParams.has('bootstrap'), { timeout: 120_000 })
      // A test that holds requests from the moment in which the service worker takes the page over would see none of them.
      // It takes none over before its person has signed in to the account service.
      await page.waitForFunction(
        () =>
          navigator.serviceWorker.controller !== null ||
          document.querySelector('[data-slot="sign-in-screen"]') !== null,
      )
      return page
    },
    async [Symbol.asyncDispose]() {
      await picturePages()
      await Promise.all(contexts.map((context) => context.close()))
      await own?.close()
    },
  }
}

/**
 * Loads the whole page at an address that differs only behind its `#`. A browser that is told to go there and then to
 * reload may load the address before.
 */
export async function loadAnew(page: Page, address: string): Promise<void> {
  await page.goto('about:blank')
  await page.goto(address)
}
