import { spawn } from 'node:child_process'
import { release } from 'node:os'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

type Opener = (address: string) => Promise<boolean>

export interface OpenBrowserOptions {
  /** The desktop's own opener; rejects when it failed. */
  openExternal: (address: string) => Promise<void>
  logger: ScopedLogger
  platform?: NodeJS.Platform
  isWsl?: boolean
  isSnap?: boolean
  openInterop?: Opener
  openSnapDesktop?: Opener
  openLinuxDesktop?: Opener
}

const openerTimeoutMs = 5_000

/** Answers whether a browser was opened. Only for HTTP and HTTPS; never throws. */
export async function openBrowserUrl(given: string, options: OpenBrowserOptions): Promise<boolean> {
  const { openExternal, logger, platform = process.platform } = options
  const {
    isWsl = platform === 'linux' && /microsoft/i.test(release()),
    isSnap = !!process.env.SNAP,
    openInterop = (address) => succeeds('powershell.exe', interopArguments(address)),
    // A confined program reaches the desktop only through its snap's daemon.
    openSnapDesktop = (address) => succeeds('snapctl', ['user-open', address]),
    openLinuxDesktop = (address) => openExternal(address).then(() => true),
  } = options
  const url = URL.parse(given)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return false

  const attempt = async (name: string, open: Opener) => {
    try {
      const isOpen = await open(url.href)
      if (!isOpen) logger.warn(`${name} did not open a browser`)
      return isOpen
    } catch (error) {
      // An opener's message quotes the address, which may hold a secret.
      logger.warn(`${name} threw`, { error: String(error).replaceAll(url.href, url.origin) })
      return false
    }
  }
  if (isWsl) return attempt('WSL interop', openInterop)
  if (platform !== 'linux') return attempt('system opener', (address) => openExternal(address).then(() => true))
  if (isSnap && (await attempt('snap desktop opener', openSnapDesktop))) return true
  return attempt('linux desktop opener', openLinuxDesktop)
}

/** A normalised address is ASCII, so it holds none of the other quotes that PowerShell knows. */
export const interopArguments = (address: string): string[] => [
  '-NoProfile',
  '-NonInteractive',
  '-Command',
  `try { Start-Process '${address.replaceAll("'", "''")}' -ErrorAction Stop } catch { exit 1 }`,
]

const succeeds = (program: string, args: string[]) =>
  new Promise<boolean>((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', timeout: openerTimeoutMs, killSignal: 'SIGKILL' })
    child.once('error', () => resolve(false))
    child.once('exit', (code) => resolve(code === 0))
  })
