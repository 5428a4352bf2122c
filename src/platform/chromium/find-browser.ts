import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { findProgram, isProgram } from '../find-program.ts'

/** Browsers that can show Orvane's windows, the best first. */
const browsers = [
  {
    commands: ['chromium', 'chromium-browser'],
    macApp: 'Chromium',
    windowsFile: 'Chromium/Application/chrome.exe',
  },
  {
    commands: ['google-chrome', 'google-chrome-stable', 'chrome'],
    macApp: 'Google Chrome',
    windowsFile: 'Google/Chrome/Application/chrome.exe',
  },
  {
    commands: ['microsoft-edge', 'microsoft-edge-stable'],
    macApp: 'Microsoft Edge',
    windowsFile: 'Microsoft/Edge/Application/msedge.exe',
  },
  {
    commands: ['brave-browser', 'brave'],
    macApp: 'Brave Browser',
    windowsFile: 'BraveSoftware/Brave-Browser/Application/brave.exe',
  },
]

/** Where desktops put programs that the path of a program started from an icon may lack. */
const linuxFolders = ['/usr/bin', '/usr/local/bin', '/snap/bin', '/opt/google/chrome']

export interface FindBrowserOptions {
  /** The person's own choice, a path; it wins over everything else. Default: `ORVANE_BROWSER`. */
  setting?: string
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  home?: string
}

/** The path of a browser of this machine, or nothing. A chosen browser that does not exist gives nothing too. */
export function findBrowser({
  platform = process.platform,
  env = process.env,
  setting = env.ORVANE_BROWSER,
  home = homedir(),
}: FindBrowserOptions = {}): string | null {
  if (setting) return isProgram(setting) ? setting : null
  const commands = browsers.flatMap((browser) => browser.commands)
  return findProgram(commands, { env, platform }) ?? usualPlaces(platform, env, home).find(isProgram) ?? null
}

/**
 * Where the browser keeps the profile that belongs to `folder`. A browser from a snap may write to its own folder alone;
 * some distributions hide the snap behind a small script.
 */
export function chooseProfileFolder(browserPath: string, folder: string, home = homedir()): string {
  const snap = /^\/snap\/bin\/([\w-]+)$/.exec(browserPath)?.[1] ?? readSnapScript(browserPath)
  if (!snap) return join(folder, 'browser')
  const id = createHash('sha256').update(folder).digest('hex').slice(0, 12)
  return join(home, 'snap', snap, 'common', `orvane-${id}`)
}

const longestScriptBytes = 10_000

function readSnapScript(path: string): string | null {
  if (statSync(path).size > longestScriptBytes) return null
  return /\/snap\/bin\/([\w-]+)/.exec(readFileSync(path, 'utf8'))?.[1] ?? null
}

/** Known without starting the browser, which on some systems would open a window; '' when it cannot be told. */
export function readBrowserVersion(path: string, platform = process.platform): string {
  const pattern = /\d+(\.\d+){3}/
  try {
    if (platform === 'linux') {
      return pattern.exec(execFileSync(path, ['--version'], { encoding: 'utf8', timeout: 5_000 }))?.[0] ?? ''
    }
    // Elsewhere each version has a folder, and after an update the new one lies beside the old.
    const framework = join(dirname(path), '../Frameworks', `${basename(path)} Framework.framework/Versions`)
    const versions = readdirSync(platform === 'darwin' ? framework : dirname(path)).filter((name) => pattern.test(name))
    return versions.toSorted((one, other) => one.localeCompare(other, 'en', { numeric: true })).at(-1) ?? ''
  } catch {
    return ''
  }
}

function usualPlaces(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): string[] {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(home, 'Applications')]
    return browsers.flatMap(({ macApp }) => folders.map((each) => join(each, `${macApp}.app/Contents/MacOS/${macApp}`)))
  }
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((each) => !!each)
    return browsers.flatMap(({ windowsFile }) => folders.map((each) => join(each!, windowsFile)))
  }
  return browsers.flatMap(({ commands }) => commands.flatMap((name) => linuxFolders.map((each) => join(each, name))))
}
