/*
 * Serves the themes in the user's folder and those of the gallery. Arguments are checked here;
 * reading, trashing and installing are left to userThemes and themeGallery.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { InvalidThemeFileError } from '#backend/themes/theme-errors.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

export const createThemeHandlers = ({
  userThemes,
  themeGallery,
}: Pick<BackendServices, 'userThemes' | 'themeGallery'>) =>
  ({
    listUserThemes: () => userThemes.list(),
    rescanUserThemes: () => userThemes.rescan(),
    readUserThemeFile: checked([id], async (file) => {
      const { text } = await userThemes.inspect(file)
      // Only undefined counts as unreadable. An empty file has the text "" and is returned, which
      // a test for a falsy value would prevent.
      if (text === undefined) throw new InvalidThemeFileError(file, 'not readable')
      return text
    }),
    ensureThemesFolder: () => userThemes.ensureFolder(),
    trashUserThemeFile: checked([id], userThemes.trashFile),
    getThemeGallery: checked([optional(z.object({ forceRefresh: z.boolean().optional() }))], themeGallery.getGallery),
    installGalleryTheme: checked([id, optional(z.object({ replace: z.boolean().optional() }))], themeGallery.install),
  }) satisfies HandlerSet<'app'>
