import { isRecord, parseJson } from '#common/json/read.ts'
import { readStartingLine } from '#ui/foundation/start/starting-line.ts'
import { blobFrom, blobPolarity, bootVariables, themeBlobsKey, type BootThemeBlob } from '../apply/boot-blob.ts'
import { chooseAddressTheme, chooseTheme, findBuiltInPolarity } from '../apply/theme-choice.ts'

/**
 * Runs in the head of every page, before anything is painted: hides the loading picture where it must not show, and
 * gives the first frame its theme and language. The page itself applies the theme again, by the same rules, once it has loaded.
 * After a change run `node print-boot-theme.ts > ../../../public/boot-theme.js`.
 */

interface WindowHost {
  getThemeBoot?(): unknown
  getSystemDark?(): unknown
}

const settingKeys = ['themeMode', 'themeDark', 'themeLight'] as const

function paintFirstFrame(): void {
  const root = document.documentElement
  const address = new URLSearchParams(location.search)
  const mode = address.get('mode')
  if (mode === 'launcher') root.classList.add('launcher-mode')
  if (mode === 'devtools') root.classList.add('devtools-mode')
  if (/^#\/(?:settings-window|file-window|changes\/[^/?#]+)(?:[?#]|$)/.test(location.hash)) {
    root.classList.add('overlay-window-mode')
  }

  const host = (window as { __native?: { window?: WindowHost } }).__native?.window
  const hostData = readHostData(host)
  if (hostData) copyToStorage(hostData)

  const read = (key: string) => {
    const value = hostData?.[key]
    return typeof value === 'string' ? value : localStorage.getItem(key)
  }
  const findBlob = (id: string) => {
    const fromHost = hostData?.[themeBlobsKey]
    return (
      (typeof fromHost === 'string' ? blobFrom(fromHost, id) : undefined) ??
      blobFrom(localStorage.getItem(themeBlobsKey), id)
    )
  }
  const findPolarity = (id: string) => blobPolarity(findBlob(id))
  const isSystemDark = () =>
    host?.getSystemDark ? host.getSystemDark() === true : matchMedia('(prefers-color-scheme: dark)').matches

  const { id, polarity } =
    chooseAddressTheme(address, findPolarity) ??
    chooseTheme(Object.fromEntries(settingKeys.map((key) => [key, read(key)])), isSystemDark, findPolarity)
  if (id === 'midnight') return
  const blob = findBuiltInPolarity(id) ? undefined : findBlob(id)
  if (blob) paint(root, blob)
  else root.classList.add(polarity)
}

/** Deferred scripts run after this, and the first of them draws the page. */
function translateStartingLine(): void {
  const line = readStartingLine()
  if (!line) return
  document.documentElement.style.setProperty('--new-task', JSON.stringify(line.newTask))
  const show = () => {
    const element = document.querySelector<HTMLElement>('.boot-line')
    if (element) Object.assign(element, { lang: line.locale, textContent: line.text })
  }
  document.addEventListener('readystatechange', show, { once: true })
}

function readHostData(host: WindowHost | undefined): Record<string, unknown> | undefined {
  try {
    const data = host?.getThemeBoot?.()
    return isRecord(data) ? data : undefined
  } catch {
    return undefined
  }
}

/** For pages that know only their own storage: those of an older server, and windows with storage of their own. */
function copyToStorage(hostData: Record<string, unknown>): void {
  try {
    for (const key of settingKeys) if (typeof hostData[key] === 'string') localStorage.setItem(key, hostData[key])
    const hostBlobs = hostData[themeBlobsKey]
    if (typeof hostBlobs !== 'string') return
    const stored = parseJson(localStorage.getItem(themeBlobsKey) ?? '')
    // Storage may hold a theme of another computer, which this one lacks.
    const blobs = { ...(isRecord(stored) ? stored : {}), ...(JSON.parse(hostBlobs) as object) }
    localStorage.setItem(themeBlobsKey, JSON.stringify(blobs))
  } catch {
    // The host's own answer is at hand, and all that this page needs.
  }
}

function paint(root: HTMLElement, { baseClass, vars, boot }: BootThemeBlob): void {
  if (baseClass) root.classList.add(baseClass)
  for (const [token, value] of Object.entries(vars)) root.style.setProperty(`--${token}`, value)
  for (const key of ['bg', 'fg', 'accent', 'accentHead'] as const) root.style.setProperty(bootVariables[key], boot[key])
}

try {
  paintFirstFrame()
  translateStartingLine()
} catch {
  // Without storage the page keeps the bare root's colours and the English text until its own code runs.
}
