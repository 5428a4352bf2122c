import { useQuery } from '@tanstack/react-query'
import {
  createContext,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import { isRecord, parseJson } from '#common/json/read.ts'
import { SlotFontsContext } from '#ui/components/code-blocks/slot-fonts.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import type { ListedTheme, Polarity } from '#common/themes/files/listed-theme.ts'
import { userThemesQuery } from '../list/theme-queries.ts'
import { themesBridge } from '../list/themes-bridge.ts'
import { loadBaseSyntax } from '../syntax/highlight-themes.ts'
import { buildHighlighterTheme, type HighlighterTheme } from '../syntax/highlighter-theme.ts'
import type { SyntaxLayer } from '#common/themes/syntax/syntax-layer.ts'
import { composeSyntaxTable } from '#common/themes/syntax/syntax-table.ts'
import { applyThemeVariables, type AppliedTheme } from './apply-theme.ts'
import { blobFrom, blobPolarity, themeBlobsKey } from './boot-blob.ts'
import { useCodeFontVariables } from './code-font.ts'
import { composeTheme, toBootBlob } from './compose-theme.ts'
import {
  chooseAddressTheme,
  chooseTheme,
  findBuiltInPolarity,
  isShortThemeId,
  type ThemeSettings,
} from './theme-choice.ts'

export interface ThemeOnScreen {
  id: string
  polarity: Polarity
  /** Missing for the built-in themes. */
  own?: ListedTheme
  /** The slants and weights of code; its colours follow the page by themselves. */
  highlighter: HighlighterTheme
}

interface Look {
  theme: ThemeOnScreen
  /** Missing until the page has read its settings: the boot script's theme stays. */
  applied?: AppliedTheme
}

const describeTheme = (id: string, polarity: Polarity, own?: ListedTheme, baseSyntax?: SyntaxLayer): Look => {
  const syntax = own?.syntax && new Map(Object.entries(own.syntax))
  const table = composeSyntaxTable({ polarity, syntax, baseSyntax })
  const theme: ThemeOnScreen = { id, polarity, ...(own && { own }), highlighter: buildHighlighterTheme(id, table) }
  const applied: AppliedTheme = own
    ? composeTheme(own, table)
    : { baseClass: id === 'midnight' ? null : polarity, vars: {} }
  return { theme, applied }
}

const builtIn = { dark: describeTheme('dark', 'dark').theme, light: describeTheme('light', 'light').theme }

const ThemeContext = createContext<ThemeOnScreen>(builtIn.dark)

export const useTheme = (): ThemeOnScreen => useContext(ThemeContext)

/**
 * Keeps the page in the theme of the person's settings. While something of a theme is still to be read, what is on
 * screen stays: at the start that is what the boot script painted.
 */
export function ThemeProvider({ children }: { children: ReactNode }) {
  useCodeFontVariables()
  const settings = useThemeSettings()
  const findTheme = useOwnThemes(settings)
  const isSystemDark = useSystemDark()
  const [shown, setShown] = useState<Look>(() => ({
    theme: builtIn[document.documentElement.classList.contains('light') ? 'light' : 'dark'],
  }))

  const choice = useMemo(() => {
    if (!settings || !findTheme) return undefined
    const findPolarity = (id: string) => findTheme(id)?.polarity
    const { id, polarity } =
      chooseAddressTheme(new URLSearchParams(location.search), findPolarity) ??
      chooseTheme(settings, () => isSystemDark, findPolarity)
    return { id, polarity, own: findBuiltInPolarity(id) ? undefined : findTheme(id) }
  }, [settings, findTheme, isSystemDark])

  const baseSyntax = useBaseSyntax(choice?.own?.syntaxBase)
  const next = useMemo(
    () => (choice && baseSyntax ? describeTheme(choice.id, choice.polarity, choice.own, baseSyntax.layer) : undefined),
    [choice, baseSyntax],
  )
  if (next && next !== shown) setShown(next)
  useLayoutEffect(() => {
    if (!shown.applied) return
    showAtOnce(shown.applied)
    if (shown.theme.own) rememberTheme(shown.theme.own)
  }, [shown])

  return (
    <ThemeContext value={shown.theme}>
      <SlotFontsContext value={shown.theme.highlighter.style.syntax}>{children}</SlotFontsContext>
    </ThemeContext>
  )
}

/** Without the transitions that components have for hovering, each of which would fade on its own. */
function showAtOnce(theme: AppliedTheme): void {
  const root = document.documentElement
  root.classList.add('theme-switching')
  applyThemeVariables(root, theme)
  // Reading a style makes the browser work out the new ones now.
  getComputedStyle(document.body).getPropertyValue('color')
  root.classList.remove('theme-switching')
}

const settingKeys = ['themeMode', 'themeDark', 'themeLight'] as const

/** Nothing while they are read. The storage keeps them for the boot script of the next start. */
export function useThemeSettings(): ThemeSettings | undefined {
  const [mode, dark, light] = [
    useThemeSetting('themeMode'),
    useThemeSetting('themeDark'),
    useThemeSetting('themeLight'),
  ]
  const settings = useMemo(
    () =>
      mode === undefined || dark === undefined || light === undefined
        ? undefined
        : { themeMode: mode, themeDark: dark, themeLight: light },
    [mode, dark, light],
  )
  useEffect(() => {
    if (!settings) return
    writeStorage((storage) => {
      for (const key of settingKeys) {
        if (settings[key] === null) storage.removeItem(key)
        else storage.setItem(key, settings[key])
      }
    })
  }, [settings])
  return settings
}

/** Null while nothing is stored, and undefined until that is known. */
function useThemeSetting(key: (typeof settingKeys)[number]): string | null | undefined {
  const { loaded, value } = useSettingWithLocal(key)
  if (!loaded) return undefined
  return typeof value === 'string' ? value : null
}

/** Nothing while the person's own themes are read, which happens only when the settings name one. */
function useOwnThemes(settings: ThemeSettings | undefined): ((id: string) => ListedTheme | undefined) | undefined {
  const client = useBackendClient()
  const named = [...Object.values(settings ?? {}), new URLSearchParams(location.search).get('theme')]
  const { data, isPending, isEnabled } = useQuery({
    ...userThemesQuery(client),
    enabled:
      // What the boot script took over from this computer stands for the themes that another one lacks.
      (getHostBridge()?.bindingKind !== 'remote' || themesBridge() !== undefined) &&
      named.some((id) => isShortThemeId(id) && id !== 'system' && !findBuiltInPolarity(id)),
  })
  return useMemo(() => {
    if (isEnabled && isPending) return undefined
    const listed = readListing(data)
    // What the boot script painted stays when the folder cannot be read.
    return listed ? (id) => listed.find((theme) => theme.id === id) : findStoredTheme
  }, [data, isPending, isEnabled])
}

function readListing(listing: unknown): ListedTheme[] | undefined {
  if (!isRecord(listing) || !Array.isArray(listing.families)) return undefined
  return listing.families.flatMap((family: { themes: ListedTheme[] }) => family.themes)
}

function findStoredTheme(id: string): ListedTheme | undefined {
  const blob = blobFrom(readStorage(themeBlobsKey), id)
  const polarity = blobPolarity(blob)
  return blob && polarity && { id, name: id, base: blob.baseClass ?? 'midnight', polarity, vars: blob.vars }
}

function rememberTheme(theme: ListedTheme): void {
  writeStorage((storage) => {
    const stored = parseJson(storage.getItem(themeBlobsKey) ?? '')
    const blobs = { ...(isRecord(stored) ? stored : {}), [theme.id]: toBootBlob(theme) }
    storage.setItem(themeBlobsKey, JSON.stringify(blobs))
  })
}

/** A page in a sandbox has no storage. */
function readStorage(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function writeStorage(write: (storage: Storage) => void): void {
  try {
    write(localStorage)
  } catch (err) {
    pageLog('theme', 'the next start will not know the theme', { err }, 'warn')
  }
}

/** Nothing while the highlight theme is loaded. */
export function useBaseSyntax(name: string | undefined): { layer?: SyntaxLayer } | undefined {
  const [loaded, setLoaded] = useState<{ name?: string; layer?: SyntaxLayer }>({})
  useEffect(() => {
    if (name === undefined) return
    let isCurrent = true
    const load = async () => {
      const found = { name }
      try {
        const layer = await loadBaseSyntax(name)
        if (layer) Object.assign(found, { layer })
      } finally {
        if (isCurrent) setLoaded(found)
      }
    }
    logFailure(`loading the code colours of ${name}`, load())
    return () => void (isCurrent = false)
  }, [name])
  return name === undefined ? noBaseSyntax : loaded.name === name ? loaded : undefined
}

const noBaseSyntax = {}

export function useSystemDark(): boolean {
  return useSyncExternalStore(
    (listener) => {
      const query = matchMedia('(prefers-color-scheme: dark)')
      query.addEventListener('change', listener)
      const stopHost = getHostBridge()?.window?.onSystemDarkChanged?.(listener)
      return () => {
        query.removeEventListener('change', listener)
        stopHost?.()
      }
    },
    () => {
      const isHostDark = getHostBridge()?.window?.getSystemDark?.()
      return isHostDark ?? matchMedia('(prefers-color-scheme: dark)').matches
    },
  )
}
