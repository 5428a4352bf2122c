import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { writePrivateFile } from '#backend/foundation/files/replace-file.ts'
import { hasExited, killProcessTree } from '#backend/foundation/processes/kill.ts'
import { parseJson, recordOf } from '#common/json/read.ts'
import { programId } from '../program-id.ts'
import { connectDevtools, type Devtools, type DevtoolsSession } from './devtools.ts'

/** The browser process that shows our windows. It lives and dies with the connection to us. */
export interface Browser {
  session: DevtoolsSession
  attach: (targetId: string) => Promise<DevtoolsSession>
  devtools: Pick<Devtools, 'sessionOf' | 'onEvent'>
  version: string
  /** Opens an application window; its page appears among the browser's targets. */
  openWindow(url: string): void
  /** Why the browser ended; `orderlyEnd` unless it failed or was killed. */
  ended: Promise<string>
  /** Lets the browser save what its pages stored, and ends it. */
  close(): Promise<void>
}

export interface BrowserOptions {
  path: string
  profileFolder: string
  switches: string[]
  /**
   * Opens in an application window of its own while the browser starts, which then ends with its last window. Without it no
   * window opens, and the browser outlives all that do.
   */
  firstPage?: string | undefined
  env?: NodeJS.ProcessEnv
}

export class BrowserStartError extends Error {
  override readonly name = 'BrowserStartError'
}

/** The first version with all that our pages call, such as `Map.getOrInsertComputed`. */
const oldestVersion = 145

const startTimeoutMs = 30_000
const closeTimeoutMs = 5_000
/** A browser that is still saving the same profile swallows our start; the next try finds it gone. */
const startTries = 20
const retryDelayMs = 250
const lastWordsMs = 500
export const orderlyEnd = 'ended with code 0'

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  mkdirSync(options.profileFolder, { recursive: true, mode: 0o700 })
  keepNoPasswords(options.profileFolder)
  for (let tries = 1; ; tries++) {
    const attempt = await tryStart(options)
    if ('browser' in attempt) return attempt.browser
    if (!attempt.mayRetry || tries === startTries) throw new BrowserStartError(attempt.reason)
    await wait(retryDelayMs)
  }
}

/** The browser would cover our window to ask whether it may save each token that is entered there. No switch ends that. */
function keepNoPasswords(profileFolder: string): void {
  const file = join(profileFolder, 'Default/Preferences')
  const preferences = existsSync(file) ? recordOf(parseJson(readFileSync(file, 'utf8'))) : {}
  // One that is damaged is the browser's to mend.
  if (!preferences || preferences.credentials_enable_service === false) return
  writePrivateFile(file, JSON.stringify({ ...preferences, credentials_enable_service: false }))
}

type Attempt = { browser: Browser } | { reason: string; mayRetry: boolean }

async function tryStart(options: BrowserOptions): Promise<Attempt> {
  const { path, profileFolder, switches, firstPage, env = process.env } = options
  const firstWindow = firstPage ? ['--test-type', `--app=${firstPage}`] : ['--no-startup-window']
  const noSandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const common = [`--user-data-dir=${profileFolder}`, ...noSandbox, ...noRelaunch]
  const child = spawn(path, [...common, ...steadySwitches, ...switches, ...firstWindow], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env,
    // A group of its own: Ctrl+C reaches us alone, and we end the browser in order.
    detached: process.platform !== 'win32',
  })
  let complaint = ''
  child.stderr?.on('data', (chunk: Buffer) => (complaint = `${complaint}${chunk.toString()}`.slice(-2000)))
  const ended = new Promise<string>((resolve) => {
    child.once('error', (err) => resolve(err.message))
    child.once('exit', async (code, signal) => {
      // What it told before may arrive after the news of its end: that its last window was closed, for one.
      if (code === 0) await Promise.race([once(child.stdio[4]!, 'close'), wait(lastWordsMs, undefined, { ref: false })])
      resolve(signal ? `ended by ${signal}` : `ended with code ${code}`)
    })
  })
  const end = () => killProcessTree(child, 'SIGKILL')

  const devtools = connectDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const first = await Promise.race([
    devtools.browser.send<{ product: string }>('Browser.getVersion').catch(() => ended),
    ended,
    wait(startTimeoutMs, 'it did not answer', { ref: false }),
  ])
  if (typeof first === 'string') {
    end()
    // The last words may arrive after the news of the end.
    await Promise.race([once(child, 'close'), wait(lastWordsMs, undefined, { ref: false })])
    return describeFailure(child, profileFolder, first, complaint)
  }
  const version = first.product.split('/').at(-1) ?? ''
  if (Number.parseInt(version) < oldestVersion) {
    end()
    return {
      reason: `The browser ${path} is version ${version}; Orvane needs ${oldestVersion} or newer. Update it.`,
      mayRetry: false,
    }
  }

  const openers = new Set<ChildProcess>()
  void ended.then(() => {
    // What the browser leaves behind: its helpers, and starts that would now become browsers of their own.
    end()
    for (const opener of openers) killProcessTree(opener, 'SIGKILL')
  })
  return {
    browser: {
      session: devtools.browser,
      attach: devtools.attach,
      devtools,
      version,
      ended,
      openWindow(url) {
        // A second start with the same profile hands its command line to the running browser. `--test-type` in it keeps
        // the window free of a bar that complains about the browser's other switches. If that browser has just died, this
        // start becomes one itself: with pipes of its own it ends with us all the same.
        const switches = ['--remote-debugging-pipe', '--no-first-run', '--test-type', `--app=${url}`]
        const opener = spawn(path, [...common, ...switches], {
          stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
          env,
          detached: process.platform !== 'win32',
        })
        for (const pipe of opener.stdio) pipe?.on('error', () => {})
        openers.add(opener)
        opener.once('error', () => openers.delete(opener))
        opener.once('exit', () => openers.delete(opener))
      },
      async close() {
        if (hasExited(child)) return
        devtools.browser.send('Browser.close').catch(() => {})
        await Promise.race([ended, wait(closeTimeoutMs, undefined, { ref: false })])
        end()
        await ended
      },
    },
  }
}

/**
 * On Windows, a browser that an administrator's console starts would start itself once more without those rights, and Edge
 * does so for programs in a compatibility mode. The new process lacks our pipes: its window stays empty, and we see an end.
 */
const noRelaunch = ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch']

const unwantedFeatures = [
  'Translate',
  // A page that a click asks for by HTTP would be announced twice, first by HTTPS.
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  // With it, modules are compiled anew at every start, though the browser keeps their compiled code.
  'BackgroundResourceFetch',
  // An application window has no use for these, and its first page would wait while they start.
  'AutofillServerCommunication',
  'MediaRouter',
  'OptimizationHints',
  'PreloadTopChromeWebUI',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
]

/** Debian's Chromium comes with English alone, and would tell pages that this is what the person reads. */
function systemLanguages(): string {
  const { locale } = new Intl.DateTimeFormat().resolvedOptions()
  return [...new Set([locale, locale.split('-', 1)[0]])].join()
}

/** Switches that keep the browser from updating, asking and showing news. It ends when the connection to us does. */
const steadySwitches = [
  '--remote-debugging-pipe',
  // Older browsers take our extension, which notifies without a window, only with it.
  '--enable-unsafe-extension-debugging',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  // Trial features take time before the first page.
  '--disable-field-trial-config',
  '--disable-search-engine-choice-screen',
  `--disable-features=${unwantedFeatures.join()}`,
  '--hide-crash-restore-bubble',
  // On Linux pages have no voices of the system without it.
  '--enable-speech-dispatcher',
  '--noerrdialogs',
  // We try a failed page again ourselves; the browser's own tries would abort ours.
  '--disable-auto-reload',
  // Docks of Linux desktops know a program's windows by it.
  `--class=${programId}`,
  ...(process.platform === 'linux' ? [`--accept-lang=${systemLanguages()}`] : []),
]

const profileInUseExitCode = 21

function describeFailure(child: ChildProcess, profileFolder: string, reason: string, complaint: string): Attempt {
  if (child.exitCode === profileInUseExitCode) {
    // Left by a browser that died while this machine had another name. The profile is ours alone.
    rmSync(join(profileFolder, 'SingletonLock'), { force: true })
    return { reason: 'The browser says that its profile is in use.', mayRetry: true }
  }
  if (/Missing X server|platform failed to initialize/.test(complaint)) {
    return { reason: 'The browser found no display to show windows on.', mayRetry: false }
  }
  const lastWords = complaint
    .trim()
    .split('\n')
    .at(-1)
    ?.replace(/^\[.*?\] /, '')
  return { reason: `The browser could not be started: ${lastWords || reason}`, mayRetry: child.exitCode === 0 }
}
