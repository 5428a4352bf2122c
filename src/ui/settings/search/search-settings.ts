/*
 * Finds places in the settings, either by typed words or by the id in a link. `listSearchEntries`
 * turns pages and catalogue into entries whose words are made ready beforehand; `searchSettings`
 * scores these against a query, merges doubles and sorts what is left. `settingDeepLinkResult`
 * goes past the scoring and builds its result straight from the catalogue. Queries and haystacks
 * go through the same `toSearchWords`, because the comparison itself ignores neither case nor
 * accents.
 */
import type { NamedAdapter } from '#contract/settings/catalog.ts'
import { findSetting, settingLabel } from '#contract/settings/catalog.ts'
import type { SettingsCatalogEntry } from '#contract/settings/definitions.ts'
import { translateToEnglish, type Translator } from '#contract/messages/translator.ts'
import type { SettingsPageId } from '#contract/settings/pages.ts'
import type { SettingsPage, SettingsSectionEntry } from '#ui/foundation/settings/settings-registry.ts'

/** A place that the search can find: a page, a section or a single setting. */
export interface SettingsSearchEntry {
  /**
   * Entries with the same key end up as one result. Without one, the page and section ids stand
   * in, so a setting needs its own key to stay apart from its section.
   */
  key?: string
  page: SettingsPageId
  pageTitle: string
  sectionId?: string | undefined
  view?: string | undefined
  settingId?: string
  label: string
  /** Where it lives. */
  breadcrumb?: string
  /**
   * The words must be in the form that `toSearchWords` gives, or a query can miss them.
   */
  haystack: {
    title: readonly string[]
    controls: readonly { label: string; words: readonly string[] }[]
    synonyms: readonly string[]
  }
}

/**
 * What is shown for a match. The label can be that of a control inside the section, and the
 * breadcrumb is empty where the label says enough.
 */
export interface SettingsSearchResult {
  key: string
  page: SettingsPageId
  sectionId: string | undefined
  view?: string
  settingId?: string
  label: string
  breadcrumb: string
}

/** Lower comes first. */
const tiers = { sectionTitle: 0, settingTitle: 1, control: 2, synonym: 3 } as const

const maxResults = 12

/** In lower case and without accents, so that "pagina" finds "Página". */
export const toSearchWords = (text: string): string[] =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? []

/**
 * Only the start of a word counts: 'fon' finds 'font', but 'ont' does not.
 */
const isIn = (words: readonly string[], queryWord: string) => words.some((word) => word.startsWith(queryWord))

/**
 * Each query word has to be found somewhere, or the answer is null. The tier follows the weakest
 * match: it starts at that of the title and can only rise, so a single word found among the
 * synonyms puts the entry at 3 even if the others are in its title.
 */
export function scoreSettingsEntry(
  { settingId, label, haystack }: SettingsSearchEntry,
  queryWords: readonly string[],
): { tier: number; label: string } | null {
  const { title, controls, synonyms } = haystack
  let tier: number = settingId === undefined ? tiers.sectionTitle : tiers.settingTitle
  for (const word of queryWords) {
    if (isIn(title, word)) continue
    if (controls.some(({ words }) => isIn(words, word))) tier = Math.max(tier, tiers.control)
    else if (isIn(synonyms, word)) tier = Math.max(tier, tiers.synonym)
    else return null
  }
  if (tier !== tiers.control) return { tier, label }
  // Counts the query words in each control, and the first with the highest count lends its label.
  // For 'terminal font', the controls 'Line height' and 'Terminal font' get 0 and 2, so the second
  // is shown. This tier is reached only through a control, so the list is not empty here.
  const hits = controls.map(({ words }) => queryWords.filter((word) => isIn(words, word)).length)
  return { tier, label: controls[hits.indexOf(Math.max(...hits))]?.label || label }
}

export function searchSettings(
  entries: readonly SettingsSearchEntry[],
  query: string,
  limit = maxResults,
): SettingsSearchResult[] {
  const queryWords = toSearchWords(query)
  // A query of blanks or punctuation has no words. Without this return it would match each entry,
  // as there would be no word to fail on.
  if (queryWords.length === 0) return []

  const kept = new Map<string, { tier: number; order: number; result: SettingsSearchResult }>()
  for (const [order, entry] of entries.entries()) {
    const score = scoreSettingsEntry(entry, queryWords)
    if (!score) continue
    const { page, sectionId, view, settingId, breadcrumb } = entry
    const key = entry.key ?? `${page}#${sectionId ?? ''}`
    const known = kept.get(key)
    // Only a lower tier replaces what is known under the key; on a tie the earlier entry stays.
    if (known && known.tier <= score.tier) continue
    // The page's title steps in as breadcrumb only when a control's label is shown, which by
    // itself would not tell where it is.
    const result = {
      key,
      page,
      sectionId,
      ...(view && { view }),
      ...(settingId && { settingId }),
      label: score.label,
      breadcrumb: breadcrumb || (score.label === entry.label ? '' : entry.pageTitle),
    }
    kept.set(key, { tier: score.tier, order, result })
  }

  // The label is part of the place, so a section gives way only to a setting that reads the same.
  // That includes a section shown under the label of a control that was found as a setting, too.
  const placeOf = ({ page, sectionId, label }: SettingsSearchResult) => JSON.stringify([page, sectionId, label])
  const settingPlaces = new Set(
    [...kept.values()].filter(({ result }) => result.settingId).map(({ result }) => placeOf(result)),
  )
  // Doubles go before the cut, so that they use up none of the limited places.
  return [...kept.values()]
    .filter(({ result }) => result.settingId || !settingPlaces.has(placeOf(result)))
    .sort((a, b) => a.tier - b.tier || a.order - b.order)
    .slice(0, limit)
    .map(({ result }) => result)
}

/**
 * A title that page and section share is said once: 'Agents' alone, but 'Agents › When an agent
 * reaches a usage limit' for another section.
 */
const placeBreadcrumb = (t: Translator, page: SettingsPage, section: SettingsSectionEntry) =>
  section.titleKey === page.titleKey ? t(page.titleKey) : `${t(page.titleKey)} › ${t(section.titleKey)}`

/**
 * `adapters` supplies the names in labels such as 'Codex: Offer this agent'.
 */
interface DeepLinkSources {
  t: Translator
  pages: readonly SettingsPage[]
  adapters: readonly NamedAdapter[]
  entries: readonly SettingsCatalogEntry[]
}

/** The one result for a setting that a link names, or none when no page shows it. */
export function settingDeepLinkResult(
  { t, pages, adapters, entries }: DeepLinkSources,
  settingId: string,
  isShown: (page: SettingsPage, section: SettingsSectionEntry) => boolean = () => true,
): SettingsSearchResult[] {
  const id = settingId.trim()
  // The setting found may have another id than the link, so the result below is built from
  // `entry.id`.
  const entry = id ? findSetting(entries, id) : undefined
  // The catalogue knows a setting's section but not its page, so the first page with that section
  // is taken.
  const page = entry && pages.find(({ sections }) => sections.some((section) => section.id === entry.sectionId))
  const section = page?.sections.find((each) => each.id === entry?.sectionId)
  if (!entry || !page || !section || !isShown(page, section)) return []
  return [
    {
      key: `setting#${entry.id}`,
      page: page.id,
      sectionId: section.id,
      ...(section.view && { view: section.view }),
      settingId: entry.id,
      label: settingLabel(entry, adapters, t),
      breadcrumb: placeBreadcrumb(t, page, section),
    },
  ]
}

/** Everything that this window's pages show, the pages first and then each page's sections with their settings. */
export function listSearchEntries({ t, pages, adapters, entries }: DeepLinkSources): SettingsSearchEntry[] {
  const words = toSearchWords
  /** The guides have only the English names, so these find things in every language. */
  const inEnglish = (say: (english: Translator) => string) => (t.locale === 'en' ? [] : words(say(translateToEnglish)))
  // The order counts: it settles ties between equal tiers in `searchSettings`.
  return [
    ...pages.map((page): SettingsSearchEntry => {
      const pageTitle = t(page.titleKey)
      // A section of the same name is the same place to whoever reads the results.
      const sectionId = page.sections.find(({ titleKey }) => t(titleKey) === pageTitle)?.id
      // With that section's id, the page gets the same key as the section, and the search keeps
      // only one of them.
      return {
        page: page.id,
        pageTitle,
        sectionId,
        label: pageTitle,
        haystack: {
          title: words(pageTitle),
          controls: [],
          synonyms: inEnglish((english) => english(page.titleKey)),
        },
      }
    }),
    ...pages.flatMap((page) =>
      page.sections.flatMap((section): SettingsSearchEntry[] => {
        const { id: sectionId, view } = section
        const place = { page: page.id, pageTitle: t(page.titleKey), sectionId, view }
        const label = t(section.titleKey)
        // A section without `draws` takes in all settings that name it; one with it leaves out
        // those for which it answers false.
        const shown = entries.filter((entry) => entry.sectionId === sectionId && section.draws?.(entry.id) !== false)
        // Runs in step with `shown`, so one index gives a setting and its label below. The labels
        // serve twice: as controls of the section and as titles of the settings.
        const controls = shown.map((entry) => settingLabel(entry, adapters, t))
        return [
          {
            ...place,
            label,
            breadcrumb: label === place.pageTitle ? '' : place.pageTitle,
            haystack: {
              title: words(label),
              controls: controls.map((control) => ({ label: control, words: words(control) })),
              synonyms: inEnglish((english) => english(section.titleKey)),
            },
          },
          ...shown.map((entry, index): SettingsSearchEntry => ({
            ...place,
            key: `setting#${entry.id}`,
            settingId: entry.id,
            label: controls[index]!,
            breadcrumb: placeBreadcrumb(t, page, section),
            haystack: {
              title: words(controls[index]!),
              controls: [],
              synonyms: [
                ...(entry.synonymsKey ? words(t(entry.synonymsKey)) : []),
                ...inEnglish((english) => settingLabel(entry, adapters, english)),
              ],
            },
          })),
        ]
      }),
    ),
  ]
}
