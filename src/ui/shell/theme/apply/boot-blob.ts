import { isRecord, parseJson } from '#common/json/read.ts'
import { isShortThemeId } from './theme-choice.ts'

/** What is stored of a person's own theme, so that the next start paints it before any page code runs. */
export interface BootThemeBlob {
  v: 1
  id: string
  /** The class that the theme builds on; null stands for the bare root, which is dark. */
  baseClass: 'dark' | 'light' | null
  /** Values by palette token. */
  vars: Record<string, string>
  boot: BootColors
}

/** The colours of the picture that fills the window until the page is there. */
export interface BootColors {
  bg: string
  fg: string
  accent: string
  accentHead: string
}

/** Where the blobs lie in the page's storage: JSON text of a map from theme id to blob. */
export const themeBlobsKey = 'themeBlobs'

export const bootVariables = {
  bg: '--boot-bg',
  fg: '--boot-fg',
  accent: '--boot-accent',
  accentHead: '--boot-accent-head',
} as const satisfies Record<keyof BootColors, string>

const maxVariables = 300
const maxBlobLength = 32_768

const variableName = /^[a-z0-9-]+$/
const variableValue =
  /^(?:(?:\d+(?:\.\d+)?|\.\d+)(?: (?:\d+(?:\.\d+)?|\.\d+)){2}|var\(--[a-z0-9-]+\))(?: \/ (?:\d+(?:\.\d+)?|\.\d+))?$/

const isVariableValue = (value: unknown) => typeof value === 'string' && variableValue.test(value)

/** Storage may hold anything, so nothing of a blob is used before all of it has passed. */
export function isBootThemeBlob(value: unknown): value is BootThemeBlob {
  return (
    isRecord(value) &&
    Object.keys(value).length === 5 &&
    value.v === 1 &&
    isShortThemeId(value.id) &&
    (value.baseClass === null || value.baseClass === 'dark' || value.baseClass === 'light') &&
    isRecord(value.vars) &&
    Object.keys(value.vars).length <= maxVariables &&
    Object.entries(value.vars).every(([name, text]) => variableName.test(name) && isVariableValue(text)) &&
    isRecord(value.boot) &&
    Object.keys(value.boot).length === Object.keys(bootVariables).length &&
    Object.keys(bootVariables).every((key) => isVariableValue((value.boot as Record<string, unknown>)[key])) &&
    JSON.stringify(value).length <= maxBlobLength
  )
}

/** The blob of a theme in a stored map of them. */
export function blobFrom(stored: string | null | undefined, id: string): BootThemeBlob | undefined {
  const blobs = parseJson(stored || 'null')
  const blob = isRecord(blobs) && Object.hasOwn(blobs, id) ? blobs[id] : undefined
  return isBootThemeBlob(blob) && blob.id === id ? blob : undefined
}

export const blobPolarity = (blob: BootThemeBlob | undefined): 'dark' | 'light' | undefined =>
  blob && (blob.baseClass === 'light' ? 'light' : 'dark')
