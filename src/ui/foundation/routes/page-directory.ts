import { createContext, createElement, use, type ComponentType } from 'react'
import type { JsonRecord } from '#common/json/read.ts'
import { filesByName } from '../slots/found-files.ts'
import { trackLazyResidency, type LazyModule } from '../start/lazy-module.tsx'
import { createSettingsRegistry, type SettingsPageEntry, type SettingsRegistry } from '../settings/settings-registry.ts'
import { pageNames, settingsPageIds, type PageName } from './page-names.ts'

/** Takes from the search of an address what the page knows, and never throws. */
export type SearchValidator = (raw: JsonRecord) => object

/** The search parameters of each page. Each `NAME.search.ts` adds its own, so that links to its page are checked. */
// oxlint-disable-next-line typescript/no-empty-object-type
export interface PageSearches {}
export type SearchOf<Name extends PageName> = Name extends keyof PageSearches ? PageSearches[Name] : object

/** The pages that this build has, and this window can show. Nothing may lead to another one. */
export interface PageDirectory {
  has(name: PageName): boolean
  /** Finds a page. Its code is loaded when it is first shown, or by its `preload`. */
  find(name: PageName): LazyModule<object> | undefined
  /** A page without a validator takes nothing. */
  readSearch<Name extends PageName>(name: Name, raw: JsonRecord): SearchOf<Name>
  settings: SettingsRegistry
}

const settingsPrefix = 'settings-'
const settingsNames = new Map(settingsPageIds.map((id) => [`${settingsPrefix}${id}` as string, id]))

export function createPageDirectory(files: {
  pages: Record<string, () => Promise<{ default: ComponentType }>>
  searches: Record<string, { default: SearchValidator }>
  /** The sections of the settings pages, by file name. */
  sections: Record<string, { default: SettingsPageEntry }>
}): PageDirectory {
  const searches = filesByName(files.searches)
  const sections = filesByName(files.sections)
  const pages = new Map(
    [...filesByName(files.pages)].map(([name, load]) => [name, trackLazyResidency(load, 'default', name)]),
  )
  const named = [...pages.keys(), ...searches.keys(), ...sections.keys()]
  const stray = named.find((name) => !(pageNames as readonly string[]).includes(name))
  if (stray) throw new Error(`No route leads to a page named ${stray}.`)

  const settings = createSettingsRegistry(
    new Map([...sections].map(([name, file]) => [name.slice(settingsPrefix.length), file.default])),
    (id) => pages.has(`${settingsPrefix}${id}`),
  )
  return {
    settings,
    has(name) {
      const id = settingsNames.get(name)
      return id ? settings.isAvailable(id) : pages.has(name)
    },
    find: (name) => pages.get(name),
    readSearch: (name, raw) => (searches.get(name)?.default(raw) ?? {}) as never,
  }
}

export const PageDirectoryContext = createContext<PageDirectory | null>(null)

export function usePages(): PageDirectory {
  const pages = use(PageDirectoryContext)
  if (!pages) throw new Error('usePages needs a PageDirectoryContext around it')
  return pages
}

/** Draws a page outside its route; nothing when the build lacks it. */
export function NamedPage({ name }: { name: PageName }) {
  const page = usePages().find(name)
  return page ? createElement(page) : null
}
