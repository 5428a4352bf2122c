/*
 * Downloads a list of themes, checks every entry, and installs a chosen family into the user's
 * themes folder. The list and the installer share one cache: an install looks its slug up there,
 * and fetches the list first when the cache is empty or too old. The downloaded text must then
 * match the hash in the list before `userThemes.change` opens the folder and `installThemeCopy`
 * decides what happens to a copy that is already there. Failed requests surface as coded errors,
 * while outcomes such as an existing copy come back as a status.
 */
import { z } from 'zod'
import { parseJson, recordOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { isGallerySlug, type GalleryEntry, type ThemeInstallResult } from '#common/themes/theme-listing.ts'
import { readResponseText } from '#backend/foundation/utilities/response-text.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { hashThemeText, inspectThemeText, maxThemeFileBytes } from './inspect-theme.ts'
import { installThemeCopy } from './install-copy.ts'
import type { UserThemes } from './user-themes.ts'

const maxIndexBytes = 8 * 1024 * 1024
const downloadTimeoutMs = 30_000
const indexLifetimeMs = 10 * 60_000

const sha256 = z.string().regex(/^[0-9a-f]{64}$/)

/** One entry of the gallery's `index.json`, which holds `{ families }`. The family's own file is `themes/SLUG.json`. */
const indexEntry = z.object({
  slug: z.string().refine(isGallerySlug),
  name: z.string(),
  author: z.string().optional(),
  description: z.string().optional(),
  featured: z.number().optional(),
  sha256,
  versions: z.record(z.string(), sha256).default({}),
  /** `schemaVersion` and `themes` are as in the family's own file, for the preview. */
  schemaVersion: z.int().optional(),
  themes: z.array(z.unknown()),
})

/** The maker's ready-made themes. Without its address it lists nothing, and asks nobody. */
export interface ThemeGallery {
  readonly isAvailable: boolean
  getGallery: (options?: { forceRefresh?: boolean }) => Promise<GalleryEntry[]>
  install: (slug: string, options?: { replace?: boolean }) => Promise<ThemeInstallResult>
}

interface ThemeGalleryOptions {
  address: string
  fetch: Fetch
  userThemes: Pick<UserThemes, 'change'>
}

export function createThemeGallery({ address, fetch, userThemes }: ThemeGalleryOptions): ThemeGallery {
  // Set only after a whole list was read, so a failed refresh leaves the earlier entries in place.
  let cached: { entries: GalleryEntry[]; until: number } | undefined

  async function download(path: string, maxBytes: number): Promise<string> {
    const signal = AbortSignal.timeout(downloadTimeoutMs)
    const response = await fetch(`${address}/${path}`, { signal }).catch((cause: unknown) => {
      throw unavailable('The theme gallery cannot be reached. Check your connection and try again.', cause)
    })
    const text = await readResponseText(response, { maxBytes, timeoutMs: downloadTimeoutMs })
    if (!response.ok) throw unavailable(`The theme gallery answered with HTTP ${response.status}. Try again later.`)
    return text
  }

  const getGallery: ThemeGallery['getGallery'] = async ({ forceRefresh = false } = {}) => {
    if (!address) return []
    // `performance.now()` doesn't jump when the system clock is changed. A list stored at 5,000 ms
    // is served until 605,000 ms.
    if (cached && !forceRefresh && performance.now() < cached.until) return cached.entries
    const families = recordOf(parseJson(await download('index.json', maxIndexBytes)))?.families
    if (!Array.isArray(families)) throw unavailable("The theme gallery's list cannot be read. Try again later.")
    // Entries that `readEntry` answers with undefined are dropped, so one malformed family doesn't
    // cost the others.
    const entries = (await Promise.all(families.map(readEntry))).filter((entry) => entry !== undefined)
    cached = { entries, until: performance.now() + indexLifetimeMs }
    return entries
  }

  return {
    isAvailable: address !== '',
    getGallery,
    async install(slug, { replace = false } = {}) {
      const entry = (await getGallery()).find((each) => each.slug === slug)
      if (!entry) throw new CodedError('theme_not_found', `The gallery has no theme ${slug}.`, { kind: 'not-found' })
      // Has to come before the download: such an entry is listed without themes, and its file is
      // of no use here yet.
      if (entry.needsNewerOrvane) return { status: 'needs-newer' }
      const text = await download(`themes/${slug}.json`, maxThemeFileBytes)
      if (hashThemeText(text) !== entry.sha256) {
        // Most likely a new version came out since the list was read.
        cached = undefined
        throw unavailable('The downloaded theme is not the one that the gallery lists. Try again.')
      }
      // The hashes of the published versions tell an old copy from an edited one. A copy whose
      // hash is among them is updated without `replace`; after an edit its hash matches none, and
      // the install ends with `exists` unless `replace` is set. With no versions listed, every
      // copy counts as edited.
      const published = Object.values(entry.versions)
      return userThemes.change((folder) =>
        installThemeCopy(folder, {
          text,
          file: `${slug}.json`,
          replace,
          refreshOnly: false,
          isUntouched: ({ contentHash }) => published.includes(contentHash),
        }),
      )
    },
  }
}

/**
 * Reads one entry of the gallery; nothing for one that makes no sense. Its colours go into style sheets, so they pass
 * the same reader as theme files.
 */
async function readEntry(value: unknown): Promise<GalleryEntry | undefined> {
  const { data } = indexEntry.safeParse(value)
  if (!data) return undefined
  const { schemaVersion, themes, ...entry } = data
  // The entry is turned back into the text of a theme file, so the size limit for files holds here
  // too. The hash of this text is left aside, as it differs from the `sha256` of the published
  // file.
  const { family, notices } = await inspectThemeText('', JSON.stringify({ schemaVersion, name: entry.name, themes }))
  // Checked before the themes are counted, or a family in a newer format could vanish from the
  // list instead of being shown as needing an update.
  if (notices.some(({ kind }) => kind === 'newer-version')) return { ...entry, needsNewerOrvane: true, themes: [] }
  return family?.themes.length ? { ...entry, themes: family.themes } : undefined
}

const unavailable = (message: string, cause?: unknown) =>
  new CodedError('theme_gallery_unavailable', message, { kind: 'unavailable', cause })
