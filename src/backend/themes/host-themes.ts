import { recordOf } from '#common/json/read.ts'
import { isThemeFileName, type ThemeInstallResult } from '#common/themes/theme-listing.ts'
import type { SettingsStore } from '#backend/storage/settings.ts'
import { hashThemeText } from './inspect-theme.ts'
import { installThemeCopy } from './install-copy.ts'
import type { OpenThemeFolder, UserThemes } from './user-themes.ts'

/** The setting that holds, by file name, the hash of each theme's text as it came from a host. */
const hostOwnedKey = 'themes.hostOwned'

/**
 * Themes that this computer took from another one. Such a copy follows its host until somebody edits it here. The
 * arguments come straight from a page.
 */
export interface HostThemes {
  /**
   * Copies a theme of a host here. `options` holds `replace`, and `follow`: only refresh a copy that came from a host.
   */
  install(text: unknown, file: unknown, options: unknown): Promise<ThemeInstallResult>
  /** The names of the files that follow a host. */
  list(): Promise<string[]>
  /** Lets the file of `{ file, contentHash }` follow its host from now on. False when its content is another by now. */
  adopt(theme: unknown): Promise<boolean>
}

export function createHostThemes({
  userThemes,
  db,
}: {
  userThemes: Pick<UserThemes, 'change'>
  db: Pick<SettingsStore, 'getSettingParsed' | 'setSetting'>
}): HostThemes {
  function readOwned({ files }: OpenThemeFolder): Map<string, string> {
    const stored = recordOf(db.getSettingParsed(hostOwnedKey)) ?? {}
    return new Map(
      files.flatMap(({ file, family }) =>
        family && stored[file] === family.contentHash ? [[file, family.contentHash] as const] : [],
      ),
    )
  }
  const storeOwned = (owned: Map<string, string>) =>
    db.setSetting(hostOwnedKey, JSON.stringify(Object.fromEntries(owned)))

  return {
    async install(text, file, options) {
      if (typeof text !== 'string' || !isThemeFileName(file)) {
        return { status: 'invalid', message: 'Invalid theme file name' }
      }
      const { follow, replace } = recordOf(options) ?? {}
      return userThemes.change(async (folder) => {
        const owned = readOwned(folder)
        const result = await installThemeCopy(folder, {
          text,
          file,
          replace: replace === true,
          refreshOnly: follow === true,
          isUntouched: (here) => owned.has(here.file),
        })
        if (result.status === 'installed') storeOwned(owned.set(result.file, hashThemeText(text)))
        return result
      })
    },
    list: () => userThemes.change(async (folder) => [...readOwned(folder).keys()]),
    adopt: (theme) =>
      userThemes.change(async (folder) => {
        const { file, contentHash } = recordOf(theme) ?? {}
        const family = folder.files.find((each) => each.file === file)?.family
        if (!family || family.contentHash !== contentHash) return false
        storeOwned(readOwned(folder).set(family.file, family.contentHash))
        return true
      }),
  }
}
