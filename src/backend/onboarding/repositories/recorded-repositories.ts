/*
 * Gathers repository paths from the JSON files of two tools and tags each path with the place that
 * named it. The readers for client profiles and tool folders pick raw values out of differently
 * shaped files, and `tagged` drops those that are no text. The exported function joins their
 * results and removes repeats. Nothing here checks that a path exists.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { recordOf, recordsOf, textOf, textsOf } from '#common/json/read.ts'
import { userDataFolder } from '#backend/agents/adapters/shared/qm-tool.ts'
import { listEntries, readJsonFile } from '../import/external-files.ts'

export interface QuillmereRepoSource {
  /** The path as the tool wrote it down. */
  path: string
  source:
    | 'quillmereRecent'
    | 'quillmereTab'
    | 'quillmereFavorite'
    | 'qmLocalWorkspace'
    | 'qmCloudWorkspace'
    | 'qmCloneMap'
}

interface Places {
  homeDir?: string
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

/** The repositories that the desktop git client and the `qm` tool have noted on this machine. */
export async function readQuillmereRepoSources({
  homeDir = homedir(),
  platform = process.platform,
  env = process.env,
}: Places = {}): Promise<QuillmereRepoSource[]> {
  // `||` rather than `??` makes an empty APPDATA fall back to the home folder too.
  const client = join(
    platform === 'win32' ? env.APPDATA || join(homeDir, 'AppData', 'Roaming') : homeDir,
    '.quillmere',
    'profiles',
  )
  // HOME is overridden so that a `homeDir` passed in also governs this lookup, not the one in
  // `env`.
  const toolData = userDataFolder({ ...env, HOME: homeDir }, platform)
  const found = [
    ...listEntries(client, 'folders').flatMap((profile) => readClientProfile(join(client, profile))),
    ...readToolFolder(join(homeDir, '.qm')),
    ...(toolData ? readToolFolder(join(toolData, 'qm')) : []),
  ]
  // One path under two sources stays as two entries; the same path twice under one source becomes
  // one, at its first position.
  return [...new Map(found.map((entry) => [`${entry.source} ${entry.path}`, entry])).values()]
}

const tagged = (source: QuillmereRepoSource['source'], paths: readonly unknown[]): QuillmereRepoSource[] =>
  paths.flatMap((path) => (textOf(path) ? { path: path as string, source } : []))

/**
 * Falls back to an empty record, so callers can destructure a file without a usable record and get
 * undefined fields.
 */
const readRecord = (folder: string, name: string) => recordOf(readJsonFile(join(folder, name))?.value) ?? {}
const valuesOf = (value: unknown): unknown[] => Object.values(recordOf(value) ?? {})

function readClientProfile(folder: string): QuillmereRepoSource[] {
  // `lastRepository` shares the tag of the recent list, so a path in both is merged later by the
  // caller.
  const { tabs, favorites, lastRepository } = readRecord(folder, 'settings.json')
  const repositoryTabs = recordsOf(tabs).filter(({ type }) => type === 'repository')
  return [
    ...tagged(
      'quillmereRecent',
      recordsOf(readRecord(folder, 'recent-repositories.json').repositories).map(({ path }) => path),
    ),
    ...tagged(
      'quillmereTab',
      repositoryTabs.map(({ path }) => path),
    ),
    ...tagged('quillmereFavorite', textsOf(favorites)),
    ...tagged('quillmereRecent', [lastRepository]),
  ]
}

/**
 * The three files nest paths differently: local workspaces hold a list of records with
 * `localPath`, cloud workspaces a record whose values are the paths, and the clone map a `paths`
 * list per clone.
 */
function readToolFolder(folder: string): QuillmereRepoSource[] {
  const workspaces = (name: string) => valuesOf(readRecord(folder, name).workspaces).map((each) => recordOf(each) ?? {})
  return [
    ...tagged(
      'qmLocalWorkspace',
      workspaces('local-workspaces.json').flatMap(({ repositories }) =>
        recordsOf(repositories).map(({ localPath }) => localPath),
      ),
    ),
    ...tagged(
      'qmCloudWorkspace',
      workspaces('cloud-workspaces.json').flatMap(({ repositories }) => valuesOf(repositories)),
    ),
    ...tagged(
      'qmCloneMap',
      valuesOf(readRecord(folder, 'clones.json')).flatMap((clone) => textsOf(recordOf(clone)?.paths)),
    ),
  ]
}
