import type { Opener } from '#platform/services.ts'
import type { NativeChannels } from './channels.ts'

/** The themes folder of this computer, and what else gives it themes. */
export interface ThemeServices {
  userThemes: {
    list(): Promise<unknown>
    rescan(): Promise<unknown>
    /** Answers where the folder is, and makes it first if need be. */
    ensureFolder(): Promise<string>
    trashFile(file: string): Promise<void>
    inspect(file: string): Promise<{ text?: string }>
  }
  themeGallery: {
    getGallery(query: unknown): Promise<unknown>
    install(file: string, options: unknown): Promise<unknown>
    readQuery(query: unknown): unknown
    /** Nothing for options that cannot be read. */
    readOptions(options: unknown): unknown
  }
  /** Themes that this computer took from another machine. */
  hostThemes: {
    install(text: unknown, file: unknown, options: unknown): Promise<{ status: string }>
    list(): Promise<unknown>
    adopt(theme: unknown): Promise<unknown>
  }
  capabilities(): unknown
  isThemeFileName: (name: unknown) => name is string
  /** A theme of another machine became one of this computer. */
  onAdopted(): void
}

export function createThemeChannels(themes: ThemeServices, opener: Pick<Opener, 'path'>): NativeChannels {
  const { userThemes, themeGallery, hostThemes, isThemeFileName } = themes
  const checkFile = (file: unknown) => {
    if (!isThemeFileName(file)) throw new Error('Invalid theme file name')
    return file
  }

  return {
    'native:themes:list': () => userThemes.list(),
    'native:themes:rescan': () => userThemes.rescan(),
    'native:themes:open-folder': async () => {
      const failure = await opener.path(await userThemes.ensureFolder())
      if (failure) throw new Error(failure)
    },
    'native:themes:trash': (_page, file) => userThemes.trashFile(checkFile(file)),
    'native:themes:capabilities': () => themes.capabilities(),
    'native:themes:gallery': (_page, query) => themeGallery.getGallery(themeGallery.readQuery(query)),
    'native:themes:install-gallery': (_page, file, given) => {
      const options = themeGallery.readOptions(given)
      if (!isThemeFileName(file) || options === undefined) throw new Error('Invalid gallery install')
      return themeGallery.install(file, options)
    },
    'native:themes:install-from-host': (_page, text, file, options) => hostThemes.install(text, file, options),
    'native:themes:read': async (_page, file) => {
      const { text } = await userThemes.inspect(checkFile(file))
      if (text === undefined) throw new Error('The theme file could not be read')
      return text
    },
    'native:themes:host-owned': () => hostThemes.list(),
    'native:themes:adopt-for-host': async (_page, theme) => {
      const result = await hostThemes.adopt(theme)
      if (result === true) themes.onAdopted()
      return result
    },
  }
}
