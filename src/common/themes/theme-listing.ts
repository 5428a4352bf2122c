import type { ListedTheme } from './files/listed-theme.ts'
import type { ThemeFileError } from './files/theme-file.ts'
import type { ThemeNotice } from './files/theme-notices.ts'

/** What the themes folder of one computer holds, in the order of the file names. */
export interface ThemeListing {
  families: ListedFamily[]
  errors: ThemeFileError[]
  notices: (ThemeNotice & { file: string })[]
}

export interface ListedFamily {
  name: string
  file: string
  themes: ListedTheme[]
  version?: string
  /** The SHA-256 of the file's text, in hexadecimal. */
  contentHash?: string
}

/** A name that is the same file on every system, lies in the folder itself and is not hidden. */
export const isThemeFileName = (name: unknown): name is string =>
  typeof name === 'string' && /^[^./\\:*?"<>|\p{Cc}][^/\\:*?"<>|\p{Cc}]{0,119}\.json$/iu.test(name)

export const isGallerySlug = (slug: unknown): slug is string =>
  typeof slug === 'string' && /^[a-z0-9][a-z0-9-]{0,63}$/.test(slug)

/** A family of the maker's gallery. */
export interface GalleryEntry {
  slug: string
  name: string
  author?: string
  description?: string
  /** The rank among the featured ones; lower comes first. */
  featured?: number
  needsNewerOrvane?: boolean
  /** The digest of its current file. */
  sha256: string
  /** The hashes of its earlier files, by version. */
  versions: Record<string, string>
  themes: ListedTheme[]
}

/** What became of a file from the gallery or from another computer. `file` is its name in the folder here. */
export type ThemeInstallResult =
  | { status: 'installed' | 'unchanged'; file: string }
  /** A copy with other content is here; `replace` overwrites it. */
  | { status: 'exists'; file: string }
  /** Other families here use some of its ids. */
  | { status: 'clash'; themeIds: string[] }
  | { status: 'invalid'; message: string }
  /** `skipped`: no copy here follows the host. `busy`: another program holds the file, so try again. */
  | { status: 'skipped' | 'busy' | 'full' | 'needs-newer' }
