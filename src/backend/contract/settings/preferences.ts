import { hotkeyOverridesKey, isHotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import { voiceEngines } from '#contract/voice-models/engines.ts'
import { kokoroVoiceIds } from '#contract/voice-models/kokoro.ts'
import { defaultApp, editorIds } from './choices.ts'
import type { SettingValueType } from './definitions.ts'
import { isHexColor } from './texts.ts'
import { validateSettingValue } from './validate.ts'
import { settings, type SettingId } from './values.ts'
import { isDeviceChoice, stopBehaviors } from './voice-choices.ts'

/** The settings of the catalogue that belong to the device: how things look and sound, and what opens where. */
const localSettings: readonly SettingId[] = [
  'appearance.mode',
  'appearance.dark-theme',
  'appearance.light-theme',
  'appearance.tab-style',
  'appearance.tab-placement',
  'appearance.rail-icon-size',
  'appearance.tab-counts',
  'appearance.mute-quiet-titles',
  'appearance.seasonal-touches',
  'general.language',
  'general.default-editor',
  'notifications.sound',
  'terminal.font-family',
  'terminal.font-size',
  'terminal.line-height',
  'code.font-family',
  'code.font-size',
  'composer.send-key',
  'diff.style',
  'ask-orvane.close-on-outside',
  'tasks.open-target',
  'tasks.preview-auto-open',
]

const onOff = { kind: 'enum', values: ['off', 'on'] } as const

/** Preferences of the device that have no entry in the settings. Pages remember them where the user changes them. */
const rememberedChoices: Readonly<Record<string, SettingValueType>> = {
  'voice.engine': { kind: 'enum', values: voiceEngines },
  'voice.stopBehavior': { kind: 'enum', values: stopBehaviors },
  'readAloud.engine': { kind: 'enum', values: ['system', 'kokoro'] },
  'readAloud.voice': { kind: 'string', maxLength: 256 },
  'readAloud.kokoroVoice': { kind: 'enum', values: kokoroVoiceIds },
  'readAloud.rate': { kind: 'number', min: 0.5, max: 2 },
  'editor.lastUsed': { kind: 'enum', values: [defaultApp, ...editorIds], nullable: true },
  'folders.lastOpenedIn': { kind: 'enum', values: ['file-manager', 'terminal'] },
  'markdown.view': { kind: 'enum', values: ['preview', 'source'] },
  'codeFind.matchCase': onOff,
  'codeFind.wholeWord': onOff,
  'codeFind.regex': onOff,
  'theme.windowColor': { kind: 'string', maxLength: 7, check: isHexColor },
}

type Guard = (value: unknown) => boolean

const guardOf =
  (type: SettingValueType): Guard =>
  (value) =>
    validateSettingValue(type, value) === null

const guards: ReadonlyMap<string, Guard> = new Map([
  ...localSettings.map((id) => [settings[id].key, guardOf(settings[id].type)] as const),
  ...Object.entries(rememberedChoices).map(([key, type]) => [key, guardOf(type)] as const),
  ['voice.microphone', isDeviceChoice],
  ['readAloud.speaker', isDeviceChoice],
  [hotkeyOverridesKey, isHotkeyOverrides],
])

/** The longest JSON text that is read at all. */
const maxValueLength = 4096
const maxValueLengths: Readonly<Record<string, number>> = { [hotkeyOverridesKey]: 16384 }

/** Whether a storage key belongs to the device instead of the back end whose pages are shown. */
export function isLocalPreference(key: string): boolean {
  return guards.has(key)
}

/** The value of a preference that comes as JSON text, or null when the text isn't accepted for the key. */
export function parsePreference(key: string, text: string): { value: unknown } | null {
  if (text.length > (maxValueLengths[key] ?? maxValueLength)) return null
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return null
  }
  return guards.get(key)?.(value) ? { value } : null
}

/** The answer to whoever sent a value that `parsePreference` refused. */
export function invalidPreferenceMessage(key: string, text: string): string {
  return `Invalid value for ${key}: ${text.length > 100 ? `${text.slice(0, 100)}…` : text}`
}
