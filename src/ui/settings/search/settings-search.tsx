/*
 * Shows a controlled search field whose text lives in a module-level store, with either the hits
 * or the usual children below it. The query read from the store feeds the result hook, and picking
 * a hit becomes a router navigation that carries the page, the view and the anchor. Since the text
 * is held outside the component, other code can fill or clear the field, and the field registers
 * itself in the store so that it can be focused from elsewhere.
 */
import { useNavigate } from '@tanstack/react-router'
import { X } from 'lucide-react'
import { useCallback, useSyncExternalStore, type ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { CommandInput, CommandItem, CommandItems, CommandList } from '#ui/components/surfaces/command-list.tsx'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingAnchorId } from '#ui/foundation/settings/settings-entries.ts'
import { pageIcons } from '../frame/page-icons.ts'
import type { SettingsSearchResult } from './search-settings.ts'
import { settingsSearch } from './search-store.ts'
import styles from './search.module.css'
import { useSearchResults } from './use-search-results.ts'

/** The search field, with what it found in place of its children. */
export function SettingsSearch({ children }: { children: ReactNode }) {
  const t = useTranslation()
  const query = useSyncExternalStore(settingsSearch.subscribe, settingsSearch.getQuery)
  const results = useSearchResults(query)
  const open = useOpenResult()
  // An inline function would be a new one on each render, so React would forget and register the
  // field again with every typed character.
  const register = useCallback(
    (input: HTMLInputElement | null) => (input ? settingsSearch.registerSearchInput(input) : undefined),
    [],
  )
  // Blanks alone aren't a search: for two spaces the children stay. Escape tests the untrimmed
  // query instead, so it still clears those blanks before it may close anything.
  const isSearching = query.trim() !== ''
  return (
    <CommandList filtersItself resetKey={query} className={styles.search}>
      <CommandInput
        ref={register}
        aria-label={t('settings.search.label')}
        aria-expanded={isSearching}
        placeholder={t('settings.search.label')}
        value={query}
        onValueChange={settingsSearch.setQuery}
        wrapperClassName={styles.field!}
        onKeyDown={(event) => {
          if (event.key !== 'Escape' || !query) return
          // The settings themselves close only when there is nothing to clear.
          event.preventDefault()
          event.stopPropagation()
          settingsSearch.clearSearch()
        }}
        trailing={
          isSearching && (
            <IconButton size="xs" label={t('settings.search.clear')} onClick={() => settingsSearch.setQuery('')}>
              <X aria-hidden />
            </IconButton>
          )
        }
      />
      {isSearching ? (
        <CommandItems aria-label={t('settings.search.results')} className={styles.results}>
          {results.map((result) => (
            <ResultItem key={result.key} result={result} onSelect={() => open(result)} />
          ))}
          {results.length === 0 && (
            <p role="status" className={styles.nothing}>
              {t('settings.search.nothing', { query: query.trim() })}
            </p>
          )}
        </CommandItems>
      ) : (
        children
      )}
    </CommandList>
  )
}

function ResultItem({ result, onSelect }: { result: SettingsSearchResult; onSelect: () => void }) {
  const Icon = pageIcons[result.page]
  return (
    <CommandItem onSelect={onSelect} className={styles.result}>
      <Icon aria-hidden />
      <span>{result.label}</span>
      {result.breadcrumb && <small>{result.breadcrumb}</small>}
    </CommandItem>
  )
}

/**
 * Returns the function that opens a hit. It looks the page up by its id among the listed pages and
 * does nothing when that page isn't there.
 */
function useOpenResult() {
  const navigate = useNavigate()
  const pages = usePages().settings.listPages()
  return ({ page: pageId, sectionId, settingId, view }: SettingsSearchResult) => {
    const page = pages.find(({ id }) => id === pageId)
    if (!page) return
    // A setting's own anchor goes before its section; with neither, the address gets no hash.
    const anchor = settingId === undefined ? sectionId : settingAnchorId(settingId)
    // The anchor goes into both the hash and the state: the hash says where to scroll,
    // `locateAnchor` asks useSettingsAnchorScroll to highlight the place the first time.
    void navigate({
      to: page.path as string,
      ...(view && { search: { view } as never }),
      ...(anchor && { hash: anchor, state: { locateAnchor: anchor } }),
    })
  }
}
