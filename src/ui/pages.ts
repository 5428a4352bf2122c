import type { ComponentType } from 'react'
import { createPageDirectory, type SearchValidator } from './foundation/routes/page-directory.ts'

/** Every `NAME.page.tsx`, each loaded when it is first shown, and every `NAME.search.ts`. */
export const pages = createPageDirectory({
  pages: import.meta.glob<{ default: ComponentType }>('./**/*.page.tsx'),
  searches: import.meta.glob<{ default: SearchValidator }>('./**/*.search.ts', { eager: true }),
})
