/** The keys whose values are stored as the bare text. Every other setting is JSON text, encoded once. */
const plainTextKeys: ReadonlySet<string> = new Set(['themeMode', 'themeDark', 'themeLight'])

export const isPlainTextSetting = (key: string): boolean => plainTextKeys.has(key)
