import type { PairedDevice } from '#common/remote-access/tunnel.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The first that a user agent names: most name those after it as well. */
const browsers = [
  [/Edg(?:e|A|iOS)?\//, 'Edge'],
  [/OPR\//, 'Opera'],
  [/SamsungBrowser\//, 'Samsung Internet'],
  [/Firefox\/|FxiOS\//, 'Firefox'],
  [/Chrome\/|CriOS\//, 'Chrome'],
  [/Safari\//, 'Safari'],
] as const

const systems = [
  [/iPhone/, 'iPhone'],
  [/iPad/, 'iPad'],
  [/Android/, 'Android'],
  [/Windows/, 'Windows'],
  [/Macintosh/, 'Mac'],
  [/CrOS/, 'ChromeOS'],
  [/Linux/, 'Linux'],
] as const

const findName = (names: readonly (readonly [RegExp, string])[], text: string) =>
  names.find(([pattern]) => pattern.test(text))?.[1]

/** What a person calls a browser that is signed in. */
export function browserName({ label, userAgent }: Pick<PairedDevice, 'label' | 'userAgent'>, t: Translator): string {
  // Pages send their user agent as the label.
  if (label && label !== userAgent && !label.startsWith('Mozilla/')) return label
  const text = userAgent ?? label ?? ''
  const [browser, system] = [findName(browsers, text), findName(systems, text)]
  if (browser && system) return t('remoteAccess.device.name', { browser, system })
  return browser ?? system ?? t('remoteAccess.device.unnamed')
}
