/*
 * Works out where the other agent tools keep their data on this machine and builds their sources.
 * Places given in the options win over environment variables, and those over the platform's usual
 * folders. Inside a WSL distribution, the homes of the Windows users are added for some tools,
 * along with a mapper that turns stored Windows paths into Linux ones. Building the sources
 * already looks at the disk, so a folder that appears later is taken into account when they are
 * built again.
 */
import { existsSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { parseWslDriveMounts, windowsPathToWsl } from '#backend/foundation/files/wsl-paths.ts'
import { listDatabaseFiles } from './external-database.ts'
import { listEntries } from './external-files.ts'
import type { ImportSource, PathMapper, SourceGit } from './import-source.ts'
import { createConductorSource } from './sources/conductor.ts'
import { createHerdrSource } from './sources/herdr.ts'
import { createOrcaSource } from './sources/orca.ts'
import { createT3CodeSource } from './sources/t3-code.ts'
import { createVibeKanbanSource } from './sources/vibe-kanban.ts'

/** Where the tools keep their data, for those that aren't at their default place. */
export interface ImportSourcePlaces {
  conductorDbPath?: string
  orcaUserDataDirs?: readonly string[]
  t3CodeStateDirs?: readonly string[]
  herdrConfigDir?: string
  herdrCoreDir?: string
  vibeKanbanDbPath?: string
}

export interface ImportSourceOptions extends ImportSourcePlaces {
  platform: NodeJS.Platform
  home: string
  env: NodeJS.ProcessEnv
  git: SourceGit
}

/** How a back end in a WSL distribution reaches what Windows programs stored. */
export interface WslPathContext {
  mapPath: PathMapper
  /**
   * Empty outside WSL. Inside, there is one entry for each folder in Users, whether or not it
   * belongs to a person.
   */
  windowsHomes: readonly string[]
}

/**
 * What is needed to translate stored paths inside a WSL distribution. Undefined elsewhere, where a stored path is right
 * as it stands.
 */
export function readWslPathContext({ platform, env }: Pick<ImportSourceOptions, 'platform' | 'env'>): WslPathContext {
  // WSL reports the platform as plain Linux, so the distribution's name in the environment tells
  // the two apart.
  const distro = platform === 'linux' ? env.WSL_DISTRO_NAME : undefined
  if (!distro) return { mapPath: (path) => path, windowsHomes: [] }
  const drives = parseWslDriveMounts(readOutsideTextSync('/proc/mounts'))
  // Without a mount for drive C, this falls back to /mnt/c/Users.
  const users = join(drives.get('C') ?? '/mnt/c', 'Users')
  return {
    // A path with a leading slash is a Linux path already and must not be translated.
    mapPath: (path) => (path.startsWith('/') ? path : windowsPathToWsl(path, { drives, distro })),
    windowsHomes: listEntries(users, 'folders').map((name) => join(users, name)),
  }
}

/** The other agent tools whose workspaces can be brought over, in the order in which people see them. */
export function createImportSources(options: ImportSourceOptions): ImportSource[] {
  const { platform, home, env, git } = options
  const { mapPath, windowsHomes } = readWslPathContext(options)
  // A blank variable counts as unset, so that the `??` defaults below apply to it.
  const fromEnv = (name: string) => env[name]?.trim() || undefined
  // A relative XDG_DATA_HOME is ignored, as it would otherwise depend on the working directory.
  const absolute = (path: string | undefined) => (path && isAbsolute(path) ? path : undefined)
  const library = join(home, 'Library', 'Application Support')
  const roaming = fromEnv('APPDATA') ?? join(home, 'AppData', 'Roaming')
  const config = fromEnv('XDG_CONFIG_HOME') ?? join(home, '.config')
  const data = absolute(fromEnv('XDG_DATA_HOME')) ?? join(home, '.local', 'share')
  /** A folder for programs' data, which each platform has somewhere else. */
  const place = (mac: string, windows: string, elsewhere: string) =>
    platform === 'darwin' ? join(library, mac) : platform === 'win32' ? join(roaming, windows) : elsewhere
  // Gives one path per Windows home, and so nothing outside WSL: the home /mnt/c/Users/a becomes
  // /mnt/c/Users/a/.t3/userdata.
  const onWindows = (...path: string[]) => windowsHomes.map((windowsHome) => join(windowsHome, ...path))

  const conductorFolders = [join(home, '.conductor'), place('com.conductor.app', 'conductor', join(data, 'conductor'))]
  const orcaFolders = [
    fromEnv('ORCA_USER_DATA_PATH'),
    place('orca', 'orca', join(config, 'orca')),
    ...onWindows('AppData', 'Roaming', 'orca'),
  ].filter((folder) => folder !== undefined)
  const t3CodeFolders = [
    join(home, '.t3', 'userdata'),
    place('t3code', 't3code', join(config, 't3code')),
    ...onWindows('.t3', 'userdata'),
  ]

  // The first folder that holds a database wins. When neither does, the first one still serves, so
  // the source gets a folder in either case.
  const conductorFolder =
    conductorFolders.find((folder) => listDatabaseFiles(folder).length > 0) ?? conductorFolders[0]!
  const visibleFolder = join(home, 'conductor')

  // A list of folders in the options replaces the default list as a whole, even when it is empty.
  // The Set drops an Orca folder that the environment variable names a second time.
  return [
    createConductorSource({
      folder: conductorFolder,
      workspacesBase: existsSync(join(visibleFolder, 'workspaces')) ? visibleFolder : conductorFolder,
      databasePath: options.conductorDbPath,
    }),
    createOrcaSource({ userDataFolders: options.orcaUserDataDirs ?? [...new Set(orcaFolders)], git, mapPath }),
    createT3CodeSource({ stateFolders: options.t3CodeStateDirs ?? t3CodeFolders, mapPath }),
    createHerdrSource({
      configFolder: options.herdrConfigDir ?? (platform === 'win32' ? join(roaming, 'herdr') : join(config, 'herdr')),
      coreFolder: options.herdrCoreDir ?? place('herdr', 'herdr-core', join(data, 'herdr')),
      home,
      git,
    }),
    createVibeKanbanSource({
      folder: place('ai.bloop.vibe-kanban', join('bloop', 'vibe-kanban', 'data'), join(data, 'vibe-kanban')),
      databasePath: options.vibeKanbanDbPath,
    }),
  ]
}
