import { hash } from 'node:crypto'
import { mkdir, readdir, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { once } from '#common/collections/once.ts'
import type { GuestBrowser, GuestPage } from '../guest-browser.ts'
import { startBrowser, type Browser } from './browser.ts'
import { chooseProfileFolder } from './find-browser.ts'
import { holdGuestPage, type HeldGuestPage } from './guest-page.ts'

interface Running {
  browser: Browser
  hold(targetId: string): Promise<HeldGuestPage>
}

const switches = ['--headless', '--window-size=1280,900', '--mute-audio', '--deny-permission-prompts']
/** How long the browser stays without pages: it isn't worth its memory for longer. */
const idleMs = 60_000
/** A page whose server is slow exists all the same, and goes on loading. */
const firstAnswerMs = 10_000

interface GuestsOptions {
  browserPath: string
  /** Where Orvane keeps its profiles. */
  folder: string
  /** The scale of the screen on which people see the pages. */
  scaleFactor: () => number
}

/** After so long without a page, a profile is forgotten. */
const forgottenMs = 60 * 24 * 3_600_000

/** The machine's browser once more, without windows, and once for each profile that has pages open. */
export function createChromiumGuests(options: GuestsOptions): GuestBrowser {
  const { browserPath, folder } = options
  const browsers = new Map<string, ProfileBrowser>()
  const marks = join(folder, 'browser-pane', 'profiles')
  const folderOf = (name: string) => chooseProfileFolder(browserPath, join(marks, name))
  // A clock that starts in 1970 forgets nothing.
  const isForgotten = ({ mtimeMs }: { mtimeMs: number }) => Date.now() - mtimeMs > forgottenMs
  const forgetOldProfiles = once(async () => {
    // Until all tasks got their own, they shared one.
    const shared = chooseProfileFolder(browserPath, join(folder, 'browser-pane'))
    const sharedAt = await stat(shared).catch(() => undefined)
    if (sharedAt && isForgotten(sharedAt)) await rm(shared, { recursive: true, force: true })
    for (const name of await readdir(marks).catch(() => [])) {
      const mark = await stat(join(marks, name))
      if (browsers.has(name) || !isForgotten(mark)) continue
      await rm(folderOf(name), { recursive: true, force: true })
      await rm(join(marks, name), { recursive: true, force: true })
    }
  })

  return {
    async openPage(url, profile) {
      const name = hash('sha256', profile).slice(0, 16)
      const browser = browsers.getOrInsertComputed(name, () =>
        createProfileBrowser({ ...options, profileFolder: folderOf(name) }),
      )
      await mkdir(join(marks, name), { recursive: true })
      const now = new Date()
      await utimes(join(marks, name), now, now)
      // What lies there for nobody is no reason to keep anybody waiting.
      forgetOldProfiles().catch(() => {})
      return browser.openPage(url)
    },
    findPage: (contentId) =>
      browsers
        .values()
        .map((browser) => browser.findPage(contentId))
        .find((page) => page !== undefined),
    async close() {
      await Promise.all(browsers.values().map((browser) => browser.close()))
    },
  }
}

interface ProfileBrowser extends Pick<GuestBrowser, 'findPage' | 'close'> {
  openPage(url: string): Promise<GuestPage>
}

function createProfileBrowser({
  browserPath,
  profileFolder,
  scaleFactor,
}: Omit<GuestsOptions, 'folder'> & { profileFolder: string }): ProfileBrowser {
  const pages = new Map<string, HeldGuestPage>()
  let running: Promise<Running> | undefined
  let resting: Promise<void> | undefined
  let idle: NodeJS.Timeout | undefined

  async function close(): Promise<void> {
    const started = await running?.catch(() => undefined)
    await started?.browser.close()
  }

  function restWhenIdle(): void {
    clearTimeout(idle)
    idle = setTimeout(() => {
      if (pages.size === 0) resting = close()
    }, idleMs).unref()
  }

  async function start(): Promise<Running> {
    const browser = await startBrowser({
      path: browserPath,
      profileFolder,
      switches: [...switches, `--force-device-scale-factor=${scaleFactor()}`],
    })
    const { session } = browser
    const forget = (targetId: string, withBrowser = false) => {
      pages.get(targetId)?.markDestroyed(withBrowser)
      pages.delete(targetId)
      restWhenIdle()
    }
    void browser.ended.then(() => {
      running = undefined
      for (const targetId of pages.keys()) forget(targetId, true)
    })
    const { userAgent } = await session.send<{ userAgent: string }>('Browser.getVersion')

    async function hold(targetId: string): Promise<HeldGuestPage> {
      const held = await holdGuestPage(browser, targetId, userAgent)
      pages.set(targetId, held)
      return held
    }

    session.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => forget(targetId))
    session.on<{ targetInfo: { targetId: string } }>('Target.targetInfoChanged', ({ targetInfo }) =>
      pages.get(targetInfo.targetId)?.look(),
    )
    session.on<{ targetInfo: { targetId: string; type: string; openerId?: string } }>(
      'Target.targetCreated',
      ({ targetInfo: { targetId, type, openerId } }) => {
        if (type !== 'page' || !openerId) return
        hold(targetId).then(
          ({ page }) => (pages.has(openerId) ? pages.get(openerId)!.reportOpened(page) : page.close()),
          // It has closed itself already.
          () => {},
        )
      },
    )
    await Promise.all([
      session.send('Target.setDiscoverTargets', { discover: true }),
      // A stranger's page writes nothing to this machine's disk.
      session.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    ])
    return { browser, hold }
  }

  return {
    async openPage(url) {
      clearTimeout(idle)
      await resting
      running ??= start().catch((err: unknown) => {
        running = undefined
        throw err
      })
      const started = await running
      // In a window of its own, since a tab behind another paints nothing.
      const { targetId } = await started.browser.session.send<{ targetId: string }>('Target.createTarget', {
        url: 'about:blank',
        newWindow: true,
      })
      const held = await started.hold(targetId)
      if (url !== 'about:blank') await waitWithTimeout(held.load(url), firstAnswerMs)
      return held.page
    },
    findPage: (contentId) => pages.get(contentId)?.page,
    close,
  }
}
