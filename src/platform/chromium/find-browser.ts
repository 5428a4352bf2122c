import { accessSync, constants, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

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
  const places = setting ? [setting] : [...placesOnPath(env, platform), ...usualPlaces(platform, env, home)]
  return places.find(isProgram) ?? null
}

function placesOnPath(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean)
  const ending = platform === 'win32' ? '.exe' : ''
  return browsers.flatMap(({ commands }) =>
    commands.flatMap((command) => folders.map((folder) => join(folder, command + ending))),
  )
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

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
