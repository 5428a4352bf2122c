/*
 * Names the places on disk where agent programs and Node.js installations may lie, on Windows and
 * on other systems. Two functions build lists of folders to search, and two others look inside
 * desktop applications and return the paths of the program files themselves. A folder or
 * description that can't be read counts as empty, so a machine without some application adds
 * nothing and raises no error. The machine's facts come in as parameters with defaults from the
 * running process, so that another machine can be described.
 */
import { readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join, normalize, posix, win32 } from 'node:path'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { isRecord, parseJson } from '#common/json/read.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { isFile } from './file-identity.ts'

export interface MachinePlaces {
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  home?: string
}

/** Where the installers of agent programs put them, in the order in which they are searched. */
export function knownInstallFolders({
  platform = process.platform,
  env = process.env,
  home = homedir(),
}: MachinePlaces = {}): string[] {
  // The join of the named platform is used here, not that of the host, so the Windows list comes
  // out the same when it is built on Linux.
  if (platform !== 'win32') {
    const inHome = ['.npm-global/bin', '.local/bin', '.grok/bin', '.pi/agent/bin', '.bun/bin', '.volta/bin']
    const homebrew = env.HOMEBREW_PREFIX ? [`${env.HOMEBREW_PREFIX}/bin`] : ['/opt/homebrew/bin', '/usr/local/bin']
    return [...inHome.map((path) => posix.join(home, path)), ...homebrew, posix.join(home, '.fnm/aliases/default/bin')]
  }
  const { appData, localAppData } = windowsFolders(env, home)
  const programData = env.PROGRAMDATA || 'C:\\ProgramData'
  // A base folder appears more than once because the order of the rows is the order of the search;
  // merging the rows of `home` would change which copy is found first.
  const places: [folder: string, ...paths: string[]][] = [
    [home, '.npm-global', '.local\\bin', '.grok\\bin', '.pi\\agent\\bin'],
    [appData, 'npm'],
    [home, '.volta\\bin'],
    [localAppData, 'Volta\\bin'],
    [home, 'scoop\\shims'],
    [programData, 'chocolatey\\bin'],
    [home, '.bun\\bin'],
    [
      localAppData,
      'Microsoft\\WinGet\\Links',
      'GitHubCopilotCLI',
      'Programs\\OpenAI\\Codex\\bin',
      'cursor-agent',
      'agy\\bin',
    ],
  ]
  return places.flatMap(([folder, ...paths]) => paths.map((path) => win32.join(folder, path)))
}

/** One folder for each Node.js that nvm installed. */
export function nvmFolders({
  platform = process.platform,
  env = process.env,
  home = homedir(),
}: MachinePlaces = {}): string[] {
  const isWindows = platform === 'win32'
  const root = isWindows ? join(windowsFolders(env, home).appData, 'nvm') : join(home, '.nvm/versions/node')
  const names = listFolder(root).sort().reverse()
  return names.map((name) => (isWindows ? join(root, name) : join(root, name, 'bin')))
}

/**
 * An empty variable counts as unset, because `||` and not `??` picks the fallback; otherwise the
 * paths below would become relative.
 */
function windowsFolders(env: NodeJS.ProcessEnv, home: string) {
  return {
    appData: env.APPDATA || win32.join(home, 'AppData\\Roaming'),
    localAppData: env.LOCALAPPDATA || win32.join(home, 'AppData\\Local'),
  }
}

/**
 * `version` is the name of the folder that holds the copy, with its leading `v` if it has one. The
 * program itself is not asked.
 */
export interface ApplicationCopy {
  path: string
  version: string
}

/** The copies of Claude Code that desktop applications keep under these folders, newest first. */
export function claudeCodeApplicationCopies(
  roots: readonly string[],
  {
    program,
    isCopy = isFile,
    needsMarker = false,
  }: {
    /** The path of the program in its folder. */
    program: string
    isCopy?: (path: string) => boolean
    /** Whether a folder counts only when the application has marked it as complete. */
    needsMarker?: boolean
  },
): ApplicationCopy[] {
  const copies = roots.flatMap((root) =>
    listFolder(join(root, 'claude-code'))
      .filter((name) => /^v?\d+(\.\d+)+([-+].*)?$/.test(name))
      .flatMap((version) => {
        // A program lies either directly in the version's folder or one level deeper, as in
        // `1.9.1/arm64/claude`. `isCopy` is put to the deeper ones, while the marker matters only
        // for the direct one.
        const folder = join(root, 'claude-code', version)
        const nested = listFolder(folder)
          .sort()
          .map((name) => join(folder, name, program))
          .filter((path) => isFile(path) && isCopy(path))
        const own = join(folder, program)
        const isWhole = !needsMarker || isFile(join(folder, '.verified'))
        return [...nested, ...(isFile(own) && isWhole ? [own] : [])].map((path) => ({ path, version }))
      }),
  )
  // The sort is stable, so copies of the same version keep the order of their roots, with nested
  // ones before the direct one.
  return copies.sort((a, b) => compareVersions(b.version, a.version))
}

/** The copy of Codex that a macOS application brings. */
export function codexInApplication(
  applicationName: string,
  { applications = '/Applications', home = homedir() }: { applications?: string; home?: string } = {},
): string[] {
  return [applications, join(home, 'Applications')].flatMap((folder) => {
    const resources = join(folder, `${applicationName}.app`, 'Contents', 'Resources')
    const declared = readEntryPoint(join(resources, 'codex-cli'))
    return [...declared, join(resources, 'codex-cli/bin/codex'), join(resources, 'codex')].filter(isFile)
  })
}

/**
 * The program that a package's description names. Anybody may have written that file, so it can only name what lies
 * beside it.
 */
function readEntryPoint(packageFolder: string): string[] {
  try {
    const facts = parseJson(readOutsideTextSync(join(packageFolder, 'codex-package.json')))
    const entrypoint = isRecord(facts) ? facts.entrypoint : undefined
    if (typeof entrypoint !== 'string' || entrypoint === '' || isAbsolute(entrypoint)) return []
    // Normalizing first brings a hidden climb to the front: `lib/../../x` becomes `../x` and is
    // refused. Comparing the whole first segment still lets a name such as `..x` pass.
    return normalize(entrypoint).split(/[\\/]/)[0] === '..' ? [] : [join(packageFolder, entrypoint)]
  } catch {
    return []
  }
}

function listFolder(path: string): string[] {
  try {
    return readdirSync(path)
  } catch {
    return []
  }
}
