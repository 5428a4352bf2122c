/*
 * Offers this computer's themes to pages: listing, reading and trashing files, installing from the
 * gallery, and adopting themes for the host. `installThemes` connects the channels to the backend
 * and tells all windows when themes change. Input from a page is checked here for file names and
 * gallery installs; the calls on `hostThemes` pass theirs on as it came.
 */
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { recordOf } from '#common/json/read.ts'
import { isGallerySlug, isThemeFileName } from '#common/themes/theme-listing.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { Opener } from '#platform/services.ts'
import type { DesktopContext } from '../desktop-context.ts'
import type { NativeChannels } from './channels.ts'

/** The themes folder of this computer, and what else gives it themes. */
export interface ThemeServices extends Pick<
  BackendServices,
  'userThemes' | 'themeGallery' | 'hostThemes' | 'hostCapabilities'
> {
  /** A theme of this computer follows another machine's from now on. */
  onAdopted(): void
}

/**
 * Gives the name back as a string, so a call can only reach the folder with a name that has
 * passed.
 */
function checkFile(file: unknown): string {
  if (!isThemeFileName(file)) throw new Error('Invalid theme file name')
  return file
}

/** Every window uses this computer's themes, also one that shows another machine. */
export function installThemes({ shell, root, offer }: DesktopContext): void {
  // The windows are looked up at each call, so those opened later are told as well.
  const tellPages = () => shell.windows().forEach(({ page }) => page.send(windowEvents.themesChanged))
  const { userThemes, themeGallery, hostThemes, hostCapabilities } = root
  offer(
    createThemeChannels({ userThemes, themeGallery, hostThemes, hostCapabilities, onAdopted: tellPages }, shell.open),
  )
  // Changes in the folder and adoptions end in the same message, so a page needs to listen for one
  // event only.
  root.events.on('user-themes-changed', tellPages)
}

export function createThemeChannels(themes: ThemeServices, opener: Pick<Opener, 'path'>): NativeChannels {
  const { userThemes, themeGallery, hostThemes, hostCapabilities } = themes

  return {
    'native:themes:list': () => userThemes.list(),
    'native:themes:rescan': () => userThemes.rescan(),
    'native:themes:open-folder': async () => {
      // The folder is created first if needed, as the opener can only show one that exists. Its
      // failure is a returned text, not a rejection.
      const failure = await opener.path(await userThemes.ensureFolder())
      if (failure) throw new Error(failure)
    },
    'native:themes:trash': (_page, file) => userThemes.trashFile(checkFile(file)),
    'native:themes:capabilities': () => hostCapabilities,
    'native:themes:gallery': (_page, query) =>
      themeGallery.getGallery({ forceRefresh: recordOf(query)?.forceRefresh === true }),
    'native:themes:install-gallery': (_page, slug, options) => {
      // Missing options, or options without `replace`, mean false. Options that are no object give
      // no boolean, and `{ replace: 1 }` gives 1, so the next line refuses both.
      const replace = options == null ? false : recordOf(options) && (recordOf(options)?.replace ?? false)
      if (!isGallerySlug(slug) || typeof replace !== 'boolean') throw new Error('Invalid gallery install')
      return themeGallery.install(slug, { replace })
    },
    'native:themes:install-from-host': (_page, text, file, options) => hostThemes.install(text, file, options),
    'native:themes:read': async (_page, file) => {
      const { text } = await userThemes.inspect(checkFile(file))
      // Compared with undefined, so an empty file is still returned as an empty text.
      if (text === undefined) throw new Error('The theme file could not be read')
      return text
    },
    'native:themes:host-owned': () => hostThemes.list(),
    'native:themes:adopt-for-host': async (_page, theme) => {
      const isAdopted = await hostThemes.adopt(theme)
      // Pages are told only after the adoption has gone through; a refused one changes nothing for
      // them.
      if (isAdopted) themes.onAdopted()
      return isAdopted
    },
  }
}
