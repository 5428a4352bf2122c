import type { ComponentType } from 'react'
import { createPageDirectory, type SearchValidator } from './foundation/routes/page-directory.ts'
import type { SettingsPageEntry } from './foundation/settings/settings-registry.ts'

/** Every `NAME.page.tsx`, each loaded when it is first shown, every `NAME.search.ts`, and the sections of the settings. */
export const pages = createPageDirectory({
  pages: import.meta.glob<{ default: ComponentType }>('./**/*.page.tsx'),
  searches: import.meta.glob<{ default: SearchValidator }>('./**/*.search.ts', { eager: true }),
  sections: import.meta.glob<{ default: SettingsPageEntry }>('./**/*.sections.ts', { eager: true }),
})
