import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { Polarity } from '#common/themes/files/listed-theme.ts'
import { isThemeFileName, type ThemeListing } from '#common/themes/theme-listing.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { createFolderWatch } from './folder-watch.ts'
import { describeUnusable, inspectThemeText, themeIdsOf, type ThemeInspection } from './inspect-theme.ts'
import { InvalidThemeFileError, ThemeFileRefusal } from './theme-errors.ts'
import {
  discardThemeFile,
  findThemeFile,
  inspectThemeFile,
  maxThemeFiles,
  replaceThemeFile,
  scanThemeFolder,
} from './theme-folder.ts'

/** One file of the folder in short, for agents. */
export interface ThemeFolderEntry {
  file: string
  /** Absent when the file is no valid family. */
  name?: string
  themes: { id: string; polarity: Polarity }[]
  errors: number
  notices: number
}

/**
 * The themes folder while one change of it runs: as it is on the disk now, and with nobody else in this back end
 * writing to it.
 */
export interface OpenThemeFolder {
  files: readonly ThemeInspection[]
  /**
   * Writes a theme file. An existing file of that name goes to the trash first, unless `isExpendable` says that its
   * text can be had again.
   */
  write: (file: string, text: string, options?: { isExpendable?: boolean }) => Promise<void>
}

/** The themes folder of this profile. It is watched from its first use on; `user-themes-changed` tells of changes. */
export interface UserThemes {
  readonly folder: string
  /** Whether the desktop has a trash. Without one, removed files are kept in a hidden folder inside. */
  readonly hasTrash: boolean
  list(): Promise<ThemeListing>
  /** Reads the folder again, for changes that no watcher sees, such as those of a link's target. */
  rescan(): Promise<ThemeListing>
  listEntries(): Promise<ThemeFolderEntry[]>
  /** Answers the path of the folder, and creates it if need be. */
  ensureFolder(): Promise<string>
  inspect(file: string): Promise<ThemeInspection>
  /**
   * Saves a theme. Without `file` it is named after the family. Fails with a `ThemeFileRefusal` for a theme that can't
   * be used.
   */
  save(input: { text: string; file?: string; replace?: boolean }): Promise<ThemeInspection & { replaced: boolean }>
  trashFile: (file: string) => Promise<void>
  change<Result>(job: (folder: OpenThemeFolder) => Promise<Result>): Promise<Result>
  dispose(): void
}

interface UserThemesOptions {
  folder: string
  trash: Trash | undefined
  events: BackendEventEmitter
  logger: ScopedLogger
}

export function createUserThemes({ folder, trash, events, logger }: UserThemesOptions): UserThemes {
  const queue = createKeyedQueue()
  const inTurn = <Result>(job: () => Promise<Result>) => queue.run(folder, job)
  const watch = createFolderWatch(
    folder,
    () => void inTurn(scan).catch((err: unknown) => logger.warn('the themes folder cannot be read', { err })),
    logger,
  )
  let last: { files: ThemeInspection[]; fingerprint: string; isWatched: boolean } | undefined

  async function ensureFolder(): Promise<string> {
    await mkdir(folder, { recursive: true })
    return folder
  }

  async function scan(): Promise<ThemeInspection[]> {
    // While it is missing the data folder is watched instead, where every write to a database would wake us.
    if (!last) await ensureFolder()
    const isWatched = watch.renew()
    const files = await scanThemeFolder(folder)
    const fingerprint = JSON.stringify(files.map(({ file, text, errors }) => [file, text ?? errors]))
    const hasChanged = last !== undefined && last.fingerprint !== fingerprint
    last = { files, fingerprint, isWatched }
    if (hasChanged) events.emit('user-themes-changed', {})
    return files
  }

  const readFiles = () => inTurn(async () => (last?.isWatched ? last.files : scan()))

  const change: UserThemes['change'] = (job) =>
    inTurn(async () => {
      const files = await scan()
      return job({
        files,
        async write(file, text, { isExpendable = false } = {}) {
          const isKept = !isExpendable && findThemeFile(files, file)
          await (isKept ? replaceThemeFile(folder, file, text, trash) : replaceFile(join(folder, file), text))
          await scan()
        },
      })
    })

  return {
    folder,
    hasTrash: trash !== undefined,
    ensureFolder,
    change,
    dispose: () => watch.dispose(),
    list: async () => toListing(await readFiles()),
    rescan: async () => toListing(await inTurn(scan)),
    listEntries: async () => (await inTurn(scan)).map(toEntry),
    inspect: async (file) => inspectThemeFile(folder, checkFileName(file)),

    async save({ text, file: given, replace = false }) {
      const read = await inspectThemeText(checkFileName(given ?? 'theme.json'), text)
      const reason = describeUnusable(read)
      if (reason) throw new InvalidThemeFileError(read.file, reason)
      const wanted = given ?? nameAfterFamily(read.family!.name)
      return change(async ({ files, write }) => {
        const old = findThemeFile(files, wanted)
        if (old && !replace) throw new ThemeFileRefusal('THEME_FILE_EXISTS', `${old.file} already exists`)
        if (!old && files.length >= maxThemeFiles) {
          throw new ThemeFileRefusal('THEME_FOLDER_FULL', `The themes folder already holds ${maxThemeFiles} files`)
        }
        const file = old?.file ?? wanted
        for (const other of files.filter((each) => each !== old)) {
          const taken = themeIdsOf(other).find((id) => themeIdsOf(read).includes(id))
          if (taken) throw new InvalidThemeFileError(file, `Theme id "${taken}" is already used by ${other.file}`)
        }
        if (old?.text !== text) await write(file, text)
        return { ...(await inspectThemeText(file, text)), replaced: old !== undefined }
      })
    },

    trashFile: (file) =>
      change(async ({ files }) => {
        if (!files.some((each) => each.file === file)) throw new InvalidThemeFileError(file, 'not in the themes folder')
        await discardThemeFile(folder, file, trash)
        await scan()
      }),
  }
}

function checkFileName(file: string): string {
  if (!isThemeFileName(file)) throw new InvalidThemeFileError(file, 'not a plain file name that ends in .json')
  return file
}

function nameAfterFamily(name: string): string {
  const words = name.toLowerCase().match(/[\p{L}\p{N}]+/gu)
  if (!words) throw new ThemeFileRefusal('THEME_FILE_NAME_NEEDED', "No file name can be made of the family's name")
  return `${Array.from(words.join('-')).slice(0, 48).join('')}.json`
}

const toListing = (files: readonly ThemeInspection[]): ThemeListing => ({
  families: files.flatMap(({ family }) => (family?.themes.length ? [family] : [])),
  errors: files.flatMap(({ errors }) => errors),
  notices: files.flatMap(({ notices }) => notices),
})

const toEntry = ({ file, family, errors, notices }: ThemeInspection): ThemeFolderEntry => ({
  file,
  ...(family && { name: family.name }),
  themes: family?.themes.map(({ id, polarity }) => ({ id, polarity })) ?? [],
  errors: errors.length,
  notices: notices.length,
})
