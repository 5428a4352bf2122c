import type { ThemeBoot } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { blobPolarity, type BootThemeBlob } from '#ui/shell/theme/apply/boot-blob.ts'
import { chooseTheme, findBuiltInPolarity } from '#ui/shell/theme/apply/theme-choice.ts'

export interface ThemeBootOptions {
  readSetting: (key: string) => string | undefined
  /** The first frame's colours of every theme of the person's own. */
  listUserThemes: () => Promise<readonly BootThemeBlob[]>
  /** Themes that every page brings along. */
  shippedThemeIds: readonly string[]
  onSettingsChanged(listener: () => void): () => void
  onUserThemesChanged(listener: () => void): () => void
  /** `current()` knows what a listing found. */
  onListed: () => void
  logger: ScopedLogger
}

/** Knows the theme of the first frame before any page asks for it. */
export interface ThemeBootProvider {
  /** The theme to begin with; undefined until the person's own themes are known. */
  current(): ThemeBoot | undefined
  /** The theme that the settings put on screen while the system is dark, or light. @uncalled */
  onScreen(dark: boolean): { id: string; slot: 'dark' | 'light' }
  /** Settles at once unless a setting names a theme that is still being looked for. */
  ready(timeoutMs: number): Promise<void>
  dispose(): void
}

const themeKeys = ['themeMode', 'themeDark', 'themeLight'] as const
const themeModes: readonly string[] = ['system', 'dark', 'light']

export function themeBootProvider(options: ThemeBootOptions): ThemeBootProvider {
  const { readSetting, listUserThemes, shippedThemeIds, logger } = options
  const firstListing = Promise.withResolvers<void>()
  let userThemes = new Map<string, BootThemeBlob>()
  let record: ThemeBoot | undefined
  let lastListing = 0
  let isReady = false
  let hasFailed = false

  const list = async () => {
    const listing = ++lastListing
    hasFailed = false
    const themes = await listUserThemes().catch((err: unknown) => {
      if (listing === lastListing) logger.warn('themes folder not listed for first paint', { err })
      return null
    })
    // A later listing knows better.
    if (listing !== lastListing) return
    hasFailed = themes === null
    userThemes = new Map(themes?.map((theme) => [theme.id, theme]))
    record = undefined
    isReady = true
    firstListing.resolve()
    options.onListed()
  }
  void list()

  const readSettings = () => Object.fromEntries(themeKeys.map((key) => [key, readSetting(key)]))
  const buildRecord = (): ThemeBoot => {
    const settings = readSettings()
    const blobs = Object.values(settings).flatMap((id) => (id && userThemes.get(id)) || [])
    return { ...settings, themeBlobs: JSON.stringify(Object.fromEntries(blobs.map((blob) => [blob.id, blob]))) }
  }

  const stops = [options.onSettingsChanged(() => (record = undefined)), options.onUserThemesChanged(() => void list())]

  return {
    current() {
      if (!isReady) return undefined
      const known = (record ??= buildRecord())
      if (hasFailed) void list()
      return known
    },
    onScreen(dark) {
      const findPolarity = (id: string) => blobPolarity(userThemes.get(id))
      const { id, polarity: slot } = chooseTheme(readSettings(), () => dark, findPolarity)
      return { id, slot }
    },
    async ready(timeoutMs) {
      const isKnown = (id: string) =>
        themeModes.includes(id) || findBuiltInPolarity(id) !== undefined || shippedThemeIds.includes(id)
      if (isReady || Object.values(readSettings()).every((id) => !id || isKnown(id))) return
      const { promise: isLate, resolve } = Promise.withResolvers<void>()
      const timer = setTimeout(resolve, timeoutMs)
      await Promise.race([firstListing.promise, isLate])
      clearTimeout(timer)
    },
    dispose: () => stops.forEach((stop) => stop()),
  }
}
